import {
  type AccountLaunch,
  type AppearanceSettings,
  type AppliedValueSettings,
  type CurrencySettings,
  type DesktopSettings,
  launchFor,
  type PromptsSettings,
  type TimeSettings,
} from '#shared/answers/settings.ts';
import type { AnswerTo } from '#shared/answers/table.ts';
import type { CommandOf, DesktopCommand, DesktopCommandType } from '#shared/commands/types.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { DesktopBridgeUnavailableError } from './bridge.ts';
import { withDeadline } from './deadline.ts';

/** Who asks for the same again and again gives the last answer along, so that it need not be sent. */
export async function invoke<Command extends DesktopCommand>(
  command: Command,
  last?: AnswerTo<Command['type']> | null,
): Promise<AnswerTo<Command['type']>> {
  const bridge = window.trading;
  if (!bridge?.invoke) throw new DesktopBridgeUnavailableError();
  return (await bridge.invoke(command, last)) as AnswerTo<Command['type']>;
}

/** The fields of a command, without its type. */
type FieldsOf<Type extends DesktopCommandType> = Omit<CommandOf<Type>, 'type'>;

const venue = 'csfloat';

/** What the views ask of the desk, one command each. */
export const engine = {
  storeSheet: (accountId: string) => invoke({ type: 'store.sheet', accountId }),
  storeRefresh: (accountId: string) => invoke({ type: 'store.refresh', accountId }),
  storePurchases: (accountId: string, cursor?: string) =>
    invoke({ type: 'store.purchases', accountId, ...(cursor && { cursor }) }),
  storeBuy: ({ commandId, accountId, lines }: FieldsOf<'store.buy'>) =>
    invoke({ type: 'store.buy', commandId, accountId, lines }),
  storeCancel: (accountId: string, purchaseId: string) =>
    invoke({ type: 'store.cancel', accountId, purchaseId }),
  storeContinue: (accountId: string, purchaseId: string) =>
    invoke({ type: 'store.continue', accountId, purchaseId }),

  csfloatOverview: (accountId: string) => invoke({ type: 'csfloat.overview', accountId }),
  csfloatRefresh: (accountId: string, eligibility = false) =>
    invoke({ type: 'csfloat.refresh', accountId, eligibility }),
  csfloatProtection: (enabled: boolean) => invoke({ type: 'csfloat.protection', enabled }),

  releaseStatus: () => invoke({ type: 'release.status' }),
  checkForUpdate: () => invoke({ type: 'release.check' }),
  installUpdate: () => invoke({ type: 'release.install' }),
  openReleaseNotes: () => invoke({ type: 'release.notes' }),

  giveUpStoredSignIns: () => invoke({ type: 'vault.giveUp' }),

  kestrovaStatus: () => invoke({ type: 'kestrova.status' }),
  kestrovaSignIn: () => invoke({ type: 'kestrova.signIn' }),
  kestrovaCancelSignIn: () => invoke({ type: 'kestrova.cancelSignIn' }),
  kestrovaVerify: () => invoke({ type: 'kestrova.verify' }),
  kestrovaSignOut: () => invoke({ type: 'kestrova.signOut' }),

  settings: () => invoke({ type: 'settings.read' }),
  writeAppearance: (appearance: AppearanceSettings) =>
    invoke({ type: 'settings.write', appearance }),
  writeLaunch: (accountId: string, launch: AccountLaunch) =>
    invoke({ type: 'settings.launch', accountId, launch }),
  writePrompts: (prompts: PromptsSettings) => invoke({ type: 'settings.prompts', prompts }),
  writeCurrency: (currency: CurrencySettings) => invoke({ type: 'settings.currency', currency }),
  writeTime: (time: TimeSettings) => invoke({ type: 'settings.time', time }),
  writeAppliedValue: (appliedValue: AppliedValueSettings) =>
    invoke({ type: 'settings.appliedValue', appliedValue }),

  engineStatus: () => invoke({ type: 'engine.status' }),
  connectHost: ({ url, label, token }: FieldsOf<'engine.connect'>) =>
    invoke({ type: 'engine.connect', url, label, token }),
  disconnectHost: () => invoke({ type: 'engine.disconnect' }),
  hostPages: () => invoke({ type: 'engine.pages' }),
  showHostPage: (id: string, bounds: CommandOf<'engine.showPage'>['bounds']) =>
    invoke({ type: 'engine.showPage', id, bounds }),
  hideHostPage: () => invoke({ type: 'engine.hidePage' }),

  readValuation: (accountIds: readonly string[]) =>
    invoke({ type: 'portfolio.valuation', accountIds: [...accountIds] }),
  marketFx: () => invoke({ type: 'market.fx' }),
  itemPage: (name: string, accountIds: readonly string[]) =>
    invoke({ type: 'item.page', name, accountIds: [...accountIds] }),
  itemWatch: (name: string, accountId?: string) =>
    invoke({ type: 'item.watch', name, ...(accountId && { accountId }) }),
  itemHistory: (name: string) => invoke({ type: 'item.history', name }),
  itemCurve: (name: string, market: CommandOf<'item.curve'>['venue'] = 'steam') =>
    invoke({ type: 'item.curve', name, venue: market }),
  itemVariants: (name: string, accountIds: readonly string[]) =>
    invoke({ type: 'item.variants', name, accountIds: [...accountIds] }),
  itemAccessories: (accountId: string, localIds: readonly string[]) =>
    invoke({ type: 'inventory.accessories', accountId, localIds: [...localIds] }),
  itemPrices: (names: readonly string[]) => invoke({ type: 'item.prices', names: [...names] }),
  suggestBrowse: (text: string, accountIds: readonly string[] = []) =>
    invoke({
      type: 'catalogue.suggest',
      text,
      limit: 1,
      browse: true,
      ...(accountIds.length > 0 && { accountIds: [...accountIds] }),
    }),
  catalogueSkins: (chips: CommandOf<'catalogue.skins'>['chips'], offset: number, limit: number) =>
    invoke({ type: 'catalogue.skins', chips: [...chips], offset, limit }),
  catalogueCollections: () => invoke({ type: 'catalogue.collections' }),

  beginQrLogin: (accountId?: string) =>
    withDeadline(invoke({ type: 'auth.beginQr', ...(accountId && { accountId }) })),
  pollQrLogin: (sessionHandle: string) => invoke({ type: 'auth.pollQr', sessionHandle }),
  beginCredentialLogin: (username: string, password: string) =>
    withDeadline(invoke({ type: 'auth.credentials', username, password })),
  submitGuardCode: (sessionHandle: string, code: string) =>
    withDeadline(invoke({ type: 'auth.guard', sessionHandle, code })),
  cancelLogin: (sessionHandle: string) => invoke({ type: 'auth.cancel', sessionHandle }),
  refreshSession: (accountId: string) => withDeadline(invoke({ type: 'auth.refresh', accountId })),

  /** Without a key, with the saved one. */
  connectMarketplace: (accountId: string, apiKey?: string) =>
    invoke({ type: 'marketplace.connect', accountId, venue, ...(apiKey && { apiKey }) }),
  disconnectMarketplace: (accountId: string, mode: CommandOf<'marketplace.disconnect'>['mode']) =>
    invoke({ type: 'marketplace.disconnect', accountId, venue, mode }),
  marketplaceStatus: (accountId: string) =>
    invoke({ type: 'marketplace.status', accountId, venue }),
  refreshMarketplace: (accountId: string) =>
    invoke({ type: 'marketplace.refresh', accountId, venue }),
  updateMarketplaceStall: (
    accountId: string,
    { away, stallPublic }: Pick<CommandOf<'marketplace.stall'>, 'away' | 'stallPublic'>,
  ) => invoke({ type: 'marketplace.stall', accountId, venue, away, stallPublic }),

  listAccounts: () => invoke({ type: 'accounts.list' }),
  accountClearRefusal: async (accountId: string) =>
    (await invoke({ type: 'accounts.clearable', accountId })).refusal,
  removeAccount: (accountId: string) => invoke({ type: 'accounts.remove', accountId }),
  resetAccount: (accountId: string) => invoke({ type: 'accounts.reset', accountId }),
  renameStorageUnit: (accountId: string, casketId: string, name: string) =>
    invoke({ type: 'storage.rename', accountId, casketId, name }),
  readHistoryCoverage: (accountId: string) => invoke({ type: 'history.coverage', accountId }),

  readPortfolio: (accountIds: readonly string[]) =>
    inGroups(accountIds, (group) => invoke({ type: 'portfolio.read', accountIds: group })),
  readBuyOrders: (accountIds: readonly string[]) =>
    inGroups(
      accountIds,
      async (group) => (await invoke({ type: 'buyOrders.read', accountIds: group })).rows,
    ),
  readConnections: (accountIds: readonly string[]) =>
    inGroups(accountIds, (group) => invoke({ type: 'session.status', accountIds: group })),
  readRefreshStatus: (accountIds: readonly string[]) =>
    inGroups(accountIds, (group) => invoke({ type: 'refresh.status', accountIds: group })),
  connectAccount: (accountId: string, options: ConnectOptions = {}) =>
    invoke({ type: 'session.connect', accountId, ...options }),
  signOutAccount: (accountId: string) => invoke({ type: 'session.signOut', accountId }),
  /** Answers the surfaces that were read, by account. */
  refreshNow: async (accountIds: readonly string[]) =>
    Object.fromEntries(
      await inGroups(accountIds, async (group) =>
        Object.entries(await invoke({ type: 'refresh.now', accountIds: group })),
      ),
    ),
  setRefreshScope: (accountId: string | null) =>
    invoke({ type: 'refresh.scope', accountIds: accountId === null ? [] : [accountId] }),

  subscribeToChanges(listener: (notice: ChangeNotification) => void): () => void {
    return window.trading?.subscribe?.(listener) ?? (() => {});
  },
};

/**
 * Follows the notices that name one of the surfaces, of these accounts or of any. Answers the
 * operation that stops it.
 */
export function onChange(
  surfaces: readonly string[],
  listener: () => void,
  accountIds?: readonly string[],
): () => void {
  return engine.subscribeToChanges((notice) => {
    const isAbout = notice.surfaces.some((surface) => surfaces.includes(surface));
    if (isAbout && (accountIds?.includes(notice.accountId) ?? true)) listener();
  });
}

/** Left out, `cs2` means yes: Steam and the game coordinator. */
export interface ConnectOptions {
  cs2?: boolean;
  /** A person has pressed Connect, and may be asked to open their keyring. */
  asked?: boolean;
}

// The most accounts that one command may name.
const GROUP_SIZE = 32;

/** Asks for any number of accounts, where one command names only so many. */
export async function inGroups<Row>(
  accountIds: readonly string[],
  read: (group: string[]) => Promise<Row[]>,
): Promise<Row[]> {
  const groups: Promise<Row[]>[] = [];
  for (let start = 0; start < accountIds.length; start += GROUP_SIZE) {
    groups.push(read(accountIds.slice(start, start + GROUP_SIZE)));
  }
  return (await Promise.all(groups)).flat();
}

/** How an account connects when the window opens, or null when the trader wants it left alone. */
export function launchConnect(
  settings: Pick<DesktopSettings, 'accounts'>,
  accountId: string,
): ConnectOptions | null {
  const { signIn, cs2 } = launchFor(settings, accountId);
  if (!signIn) return null;
  return cs2 ? {} : { cs2: false };
}

/** The engine may still be starting when the window asks for its accounts. */
export async function listAccountsWhenReady(
  attempts = 40,
  intervalMs = 250,
  stillWanted: () => boolean = () => true,
): Promise<AnswerTo<'accounts.list'>> {
  let failure = new Error('The Engine Runtime was never asked for the account list');
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    if (!stillWanted()) return [];
    try {
      return await engine.listAccounts();
    } catch (error) {
      failure = error instanceof Error ? error : new Error(String(error));
      await new Promise((resolve) => setTimeout(resolve, intervalMs));
    }
  }
  throw failure;
}
