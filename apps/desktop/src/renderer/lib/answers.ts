import type { AccessoryFields } from '#shared/answers/accessories.ts';
import type {
  AccountEntry,
  AccountLoginState,
  GuardPrompt,
  QrLoginChallenge,
  SignedInAccount,
  SteamConnection,
} from '#shared/answers/accounts.ts';
import type { CatalogueStatusAnswer, Named, Suggestions } from '#shared/answers/catalogue.ts';
import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import type { EngineHostStatus } from '#shared/answers/engine-host.ts';
import type {
  InventoryGroupRow,
  InventoryRow,
  RenameAnswer,
  StorageUnitRow,
} from '#shared/answers/inventory.ts';
import type { NeedsFilter, Page, StalePage } from '#shared/answers/page.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import type { RefreshStatus } from '#shared/answers/refresh.ts';
import type { SelectionStatus } from '#shared/answers/selection.ts';
import type { DesktopSettings } from '#shared/answers/settings.ts';
import type { FxRates } from '#shared/money/amounts.ts';

/** What the shell answers to each command. A view that sends a new command adds its line. */
interface Answers {
  'accounts.clearable': { refusal: string | null };
  'accounts.list': AccountEntry[];
  'auth.beginQr': QrLoginChallenge;
  'auth.pollQr': AccountLoginState;
  'auth.credentials': SignedInAccount | GuardPrompt;
  'auth.refresh': SignedInAccount;
  'auth.guard': SignedInAccount;
  'catalogue.status': CatalogueStatusAnswer;
  'catalogue.suggest': Suggestions;
  'engine.status': EngineHostStatus;
  /** Every column that the record holds of the item. */
  'inventory.detail': Record<string, unknown> | null;
  'inventory.groups': Page<Named<InventoryGroupRow>> | StalePage | NeedsFilter;
  'inventory.page': Page<Named<InventoryRow> & AccessoryFields> | StalePage;
  'market.fx': FxRates | null;
  'marketplace.status': MarketplaceStatus;
  'portfolio.read': AccountHoldings[];
  /** The surfaces that were read, by account. */
  'refresh.now': Record<string, string[]>;
  'refresh.status': RefreshStatus[];
  'selection.matching': SelectionStatus;
  'session.connect': SteamConnection;
  'session.signOut': SteamConnection;
  'session.status': SteamConnection[];
  'settings.currency': DesktopSettings;
  'settings.launch': DesktopSettings;
  'settings.read': DesktopSettings;
  'settings.time': DesktopSettings;
  'settings.write': DesktopSettings;
  'storage.page': Page<StorageUnitRow> | StalePage;
  'storage.rename': RenameAnswer;
}

export type AnswerTo<Type extends string> = Type extends keyof Answers ? Answers[Type] : unknown;
