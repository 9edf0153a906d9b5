import type { ItemCatalogue } from '#catalogue/item-catalogue.ts';
import type { AppearanceSettings } from '#shared/answers/settings.ts';
import type { EngineHost } from '../engine-host/host.ts';
import type { HostPagesView } from '../engine-host/hosted-pages.ts';
import type { HoldingsCounts } from '../holdings/counts.ts';
import type { ImageCache } from '../images/cache.ts';
import type { MarketContext } from '../market/context.ts';
import type { Member } from '../member/start.ts';
import type { NotificationsStateStore } from '../notifications/watermarks.ts';
import type { ReleasePolicy } from '../release/policy.ts';
import type { Updater } from '../release/updater.ts';
import type { SettingsStore } from '../settings/store.ts';
import type { CredentialsVault } from '../vault/vault.ts';

/** Whom the router asks. */
export interface ShellServices {
  engineHost: Pick<EngineHost, 'invoke' | 'status' | 'connect' | 'disconnect' | 'restartWithPurge'>;
  hostPages: Pick<HostPagesView, 'pages' | 'show' | 'hide'>;
  member: Member;
  settings: SettingsStore;
  /** Those of the engine in use. */
  readonly notifications: NotificationsStateStore;
  catalogue: Pick<
    ItemCatalogue,
    'catalogue' | 'csfloat' | 'names' | 'prepare' | 'search' | 'status' | 'version'
  >;
  market: MarketContext['market'];
  images: Pick<ImageCache, 'forget'>;
  holdingsCounts: Pick<HoldingsCounts, 'get' | 'known' | 'disagreeWith' | 'forget'>;
  /** Asks the maker and the record, in the background, for what was shown without its name. */
  lookUpMisses(): void;
  releasePolicy: Pick<ReleasePolicy, 'current' | 'lastFetchedAt'>;
  updater: Pick<Updater, 'state' | 'check' | 'install'>;
  packaged: boolean;
  /** Whether the maker's services can be reached at all. */
  hasMaker: boolean;
  vault: Pick<CredentialsVault, 'giveUp'>;
  /** A person has asked for something that needs their keyring, and may be asked to open it. */
  mayAskForKeyring(): void;
  openInBrowser(url: string): void | Promise<void>;
  /** Shows a theme in the window's frame at once. */
  applyTheme(appearance: AppearanceSettings): void;
  /** Told which account is on screen, so that only that one is read often while it is watched. */
  onScope(accountId: string | null): void;
}
