import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { ENGINE_HOST_SURFACE, type EngineHostStatus } from '#shared/answers/engine-host.ts';
import { type AccountLaunch, DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import type { PurgeRequest } from '#shared/engine-process.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { type AccountCard, cardOf, ownerName } from '../accounts/account-card.ts';
import { forgetDismissedSuspension } from '../accounts/csfloat/dismissal.ts';
import type { BackTarget } from '../items/items-view.tsx';
import { ResponseDeadlineError, withDeadline } from '../lib/deadline.ts';
import { engine, listAccountsWhenReady } from '../lib/engine.ts';
import type { VenueId } from '../lib/marketplaces.ts';
import { merged, REST_MS } from '../lib/merged.ts';
import { refreshCurrency } from '../lib/money/currency.ts';
import { noteWalletSteps } from '../lib/money/fee-terms.ts';
import {
  findSection,
  type NavigationRoute,
  type SectionEntry,
  type SectionId,
} from '../lib/sections.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { Turns } from '../lib/turns.ts';
import type { ListingRow } from '../markets/listings/listing.ts';
import { keepStagedBut } from '../markets/workspace/staged.ts';
import { forgetHanded } from '../markets/workspace/unsent.ts';
import { turnToSettingsPage } from '../settings/remembered-page.ts';
import type { Outbox } from '../work/outbox.ts';
import { Connections, NotConnected } from './connections.ts';
import {
  accountIdsOf,
  type DeskState,
  DeskStore,
  type ItemView,
  isRemote,
  withRead,
} from './desk-state.ts';
import { EngineWatch } from './engine-watch.ts';
import { chosenExtension } from './extension-pages.ts';
import { shownSection } from './host-pages.ts';
import { describeUnread } from './unread.ts';

const POLL_MS = 10_000;
/** A busy engine may take a while; one that hangs never answers. */
const SILENT_AFTER_MS = 15_000;
const PERSONA_SURFACE = 'steam-persona';

/** Keeps what the whole window shares, and keeps it current while the window is open. */
export class Desk extends DeskStore {
  readonly connections = new Connections(this);
  readonly #engineWatch = new EngineWatch(this);
  readonly #accountTurns = new Turns();
  readonly #portfolioTurns = new Turns();
  readonly #holdTurns = new Turns();
  readonly #engineTurns = new Turns();
  /** The accounts of which something may have changed since they were last read. */
  readonly #changed = new Set<string>();
  readonly #readChanged = merged(async () => {
    const accountIds = [...this.#changed];
    this.#changed.clear();
    try {
      await this.refreshPortfolio(accountIds);
    } catch (error) {
      // The next notice, whoever it is about, has them read as well.
      for (const accountId of accountIds) this.#changed.add(accountId);
      this.#tellUnread(error);
    }
  }, REST_MS);
  /** The last account that was on screen. */
  #lastAccount: string | null = null;
  #poll: ReturnType<typeof setInterval> | undefined;

  /** It then runs for as long as the window has its page. */
  start(): void {
    engine.subscribeToChanges((notice) => this.#hear(notice));
    void this.#readSettings();
    void this.#readEngineStatus();
    void this.#readAccounts();
  }

  async #readSettings(): Promise<void> {
    this.change({ settings: await engine.settings().catch(() => DEFAULT_SETTINGS) });
    void this.connections.sweep();
  }

  async #readEngineStatus(): Promise<void> {
    const turn = this.#engineTurns.next();
    const engineStatus = await engine.engineStatus().catch(() => null);
    if (!engineStatus || !this.#engineTurns.take(turn)) return;
    const before = this.state.engineStatus;
    const wasLocal = before?.kind === 'local';
    // The engine was started anew over a record that had to be saved, and has no account connected.
    if (newsOf(engineStatus) > newsOf(before)) this.connections.forgetSweep();
    this.change({ engineStatus });
    const opening = openingOf(engineStatus);
    if (opening) {
      const isOver = (state: DeskState) => !isOpening(state) && state.engine.kind !== 'starting';
      this.say({ tone: 'busy', message: opening }, isOver);
    }
    this.#tellScope();
    void this.connections.sweep();
    if (engineStatus.kind === 'local') {
      this.change({ hostPages: [] });
      // Of an engine that is still this machine's own, all that there is to tell is its end.
      if (wasLocal && this.state.accounts.length > 0) void this.#pollConnections(true);
    } else if (engineStatus.state === 'connected') this.#readHost().catch(() => {});
  }

  /** A host that was out of reach may hold other accounts by now, or was never heard at all. */
  async #readHost(): Promise<void> {
    if (this.state.engine.kind !== 'starting') void this.#readAccounts();
    this.change({ hostPages: await engine.hostPages() });
  }

  #readAccounts(): Promise<void> {
    return this.reloadAccounts().catch((error) => this.#engineWatch.lost(error));
  }

  async reloadAccounts(): Promise<void> {
    const turn = this.#accountTurns.next();
    const entries = await listAccountsWhenReady();
    if (!this.#accountTurns.take(turn)) return;
    this.change({ accounts: entries.map(cardOf) });
    this.#engineWatch.answered();
    this.#restartPoll();
    if (entries.length > 0) this.#followChanges(accountIdsOf(this.state));
    void this.connections.sweep();
  }

  #followChanges(accountIds: readonly string[]): void {
    for (const accountId of accountIds) this.#changed.add(accountId);
    this.#readChanged();
  }

  /** Reads money, connections and CSFloat standing of accounts; a failure changes nothing. */
  async refreshPortfolio(accountIds = accountIdsOf(this.state)): Promise<void> {
    const turn = this.#portfolioTurns.next();
    const [rows, takeConnections, statuses] = await Promise.all([
      engine.readPortfolio(accountIds),
      this.connections.read(accountIds),
      readVenues(accountIds),
    ]);
    const newest = accountIds.filter((accountId) => this.#portfolioTurns.take(turn, accountId));
    const holdings = withRead(this.state, this.state.holdings, newest, rows);
    const venues = new Map(this.state.venues);
    for (const accountId of newest) {
      const status = statuses.get(accountId);
      if (status) venues.set(accountId, status);
      else venues.delete(accountId);
    }
    noteWalletSteps(holdings);
    this.follow({ holdings, venues });
    takeConnections();
    void refreshCurrency();
  }

  /** Old figures say for themselves how old they are. Where there never were any, none would be missed. */
  readonly #tellUnread = (error: unknown) => {
    if (this.state.holdings.length > 0) return;
    this.say({ tone: 'error', message: sentenceOf(error) }, ({ holdings }) => holdings.length > 0);
  };

  /** The one way a task that a person started reports on the status line. */
  async run(label: string, work: () => Promise<string | undefined>): Promise<void> {
    const isElsewhere = isNotOn(this.state.scope);
    this.change({ busy: true });
    this.say({ tone: 'busy', message: label });
    let isDone = false;
    try {
      const outcome = await work();
      isDone = true;
      await this.refreshPortfolio();
      this.say({ tone: 'idle', message: outcome ?? `${label}: done` }, isElsewhere);
    } catch (error) {
      const { holdings } = this.state;
      const isMended = (state: DeskState) =>
        // Only the figures could not be read, and they have been since.
        isDone
          ? state.holdings !== holdings
          : error instanceof NotConnected && error.isMended(state);
      // Who has turned to another account hears of it all the same, and of what it is.
      const isLate = isElsewhere(this.state);
      const message = isLate ? `${label}: ${sentenceOf(error)}` : sentenceOf(error);
      this.say(
        { tone: 'error', message },
        (state) => (!isLate && isElsewhere(state)) || isMended(state),
      );
      void this.#pollConnections();
    } finally {
      this.change({ busy: false });
    }
  }

  /** Follows a sign-in that a person has finished. */
  async signedIn({
    accountId,
    accountName,
  }: Pick<AccountCard, 'accountId' | 'accountName'>): Promise<void> {
    this.change({ signingIn: null });
    this.choose(accountId);
    this.say({ tone: 'idle', message: `Connected as ${accountName}` }, isNotOn(accountId));
    this.connections.leaveOut(accountId);
    await this.reloadAccounts().catch(() => {});
    await this.connections.connect(accountId);
  }

  /** Has the engine read now what it would read in time. */
  async refreshNow(): Promise<string | undefined> {
    const { scope } = this.state;
    const accountIds = scope === null ? accountIdsOf(this.state) : [scope];
    this.change({ refreshing: true });
    try {
      const read = await engine.refreshNow(accountIds);
      const hasRead = Object.values(read).some((surfaces) => surfaces.length > 0);
      const status = await engine.readRefreshStatus(accountIds).catch(() => []);
      const unread = describeUnread(status);
      await this.reloadAccounts();
      if (unread) throw new Error(hasRead ? `Refreshed, but ${unread}` : unread);
      const away = status.filter(({ running }) => !running);
      if (hasRead) {
        const names = away.map((account) => ownerName(account, this.state.accounts)).join(', ');
        return names ? `Refreshed. Not connected, so not read: ${names}` : undefined;
      }
      return status.length > 0 && away.length === status.length
        ? 'Not connected: nothing was read.'
        : 'Nothing new to read. Everything is current or still loading.';
    } finally {
      this.change({ refreshing: false });
    }
  }

  async writeLaunch(accountId: string, launch: AccountLaunch): Promise<void> {
    this.change({ settings: await engine.writeLaunch(accountId, launch) });
  }

  /** Takes the CSFloat status that a command answered. */
  venueChanged(accountId: string, status: MarketplaceStatus): void {
    this.change({ venues: new Map(this.state.venues).set(accountId, status) });
  }

  /** Restarts the engine without the account's rows, and loads the window anew. */
  async clearAccount({ accountId, mode }: PurgeRequest, outbox: Outbox): Promise<void> {
    // What was not sent yet would be lost with this engine and this window.
    await outbox.drained();
    const result = await (mode === 'remove' ? engine.removeAccount : engine.resetAccount)(
      accountId,
    );
    if (!result.ok) {
      this.connections.forgetSweep();
      await this.reloadAccounts().catch(() => {});
      throw new Error(result.error);
    }
    forgetDismissedSuspension(accountId);
    await keepStagedBut(accountId);
    await forgetHanded(accountId);
    location.reload();
  }

  /** A route to a section that the window does not have changes nothing. */
  navigate({ section, settings, tab, accountId }: NavigationRoute): void {
    const entry = findSection(section);
    if (!entry) return;
    if (settings) turnToSettingsPage(settings);
    this.pickSection(entry);
    if (tab) this.change({ recordTab: tab });
    if (accountId !== undefined) this.choose(accountId);
  }

  pickSection(entry: Pick<SectionEntry, 'id' | 'perAccount'>): void {
    if (entry.id === 'items') this.changeItemView({ from: null });
    const isNew = entry.id !== this.state.section;
    this.change({ section: entry.id, ...(isNew && { inventoryChips: [] }) });
    if (!entry.perAccount || this.state.scope !== null) return;
    const listed = accountIdsOf(this.state);
    const accountId = listed.find((id) => id === this.#lastAccount) ?? listed[0];
    if (accountId) this.choose(accountId);
  }

  addVenue(accountId: string, venue: VenueId): void {
    this.navigate({ section: 'settings', settings: venue, accountId });
  }

  changeItemView(changes: Partial<ItemView>): void {
    this.change({ itemView: { ...this.state.itemView, ...changes } });
  }

  openItem(name: string, from: SectionId): void {
    this.change({ itemView: { name, from, chips: [] }, section: 'items' });
  }

  /** A workspace stands over every section; over the items themselves, their way back stays. */
  openItemFromWorkspace(name: string): void {
    const { id } = shownSection(this.state);
    if (id === 'items') this.changeItemView({ name });
    else this.openItem(name, id);
  }

  backFromItems(): BackTarget | null {
    const { from } = this.state.itemView;
    if (from === null) return null;
    return {
      label:
        (from === 'extension' ? chosenExtension(this.state) : findSection(from))?.label ??
        'the last page',
      onBack: () =>
        this.change({ itemView: { ...this.state.itemView, from: null }, section: from }),
    };
  }

  openListing(listing: ListingRow): void {
    const { scope } = this.state;
    if (scope !== null && scope !== listing.accountId) this.choose(listing.accountId);
    this.change({ listingFocus: listing, section: 'listings' });
  }

  /** Puts an account on screen, or all of them. */
  choose(scope: string | null): void {
    this.#lastAccount = scope ?? this.#lastAccount;
    const hasNoAccount = scope === null && shownSection(this.state).perAccount;
    this.change({
      scope,
      ...(scope !== this.state.scope && { inventoryChips: [] }),
      ...(hasNoAccount && { section: 'portfolio' }),
    });
    this.#tellScope();
    void this.connections.connectShown();
  }

  /** The engine spends its reads on the account on screen first. */
  #tellScope(): void {
    if (this.state.engineStatus === null || isRemote(this.state)) return;
    engine.setRefreshScope(this.state.scope).catch(() => {});
  }

  #hear({ accountId, surfaces }: ChangeNotification): void {
    if (surfaces.includes(ENGINE_HOST_SURFACE)) void this.#readEngineStatus();
    if (!accountIdsOf(this.state).includes(accountId)) return;
    if (surfaces.includes(PERSONA_SURFACE)) this.reloadAccounts().catch(() => {});
    this.#followChanges([accountId]);
  }

  #restartPoll(): void {
    clearInterval(this.#poll);
    if (this.state.accounts.length === 0) return;
    this.#poll = setInterval(() => {
      void this.#pollConnections();
      void this.#pollRefreshHolds();
    }, POLL_MS);
  }

  async #pollConnections(hasEnded = false): Promise<void> {
    const { answers } = this.#engineWatch;
    const wasOpening = isOpening(this.state);
    try {
      const reading = this.connections.read(accountIdsOf(this.state));
      const takeConnections = await withDeadline(reading, SILENT_AFTER_MS);
      takeConnections();
      this.#engineWatch.answered();
    } catch (error) {
      const isSilent = error instanceof ResponseDeadlineError;
      // Questions wait while the engine is opened anew.
      if (isSilent && (wasOpening || isOpening(this.state))) return;
      // It may have answered a later question meanwhile.
      if (isSilent && this.#engineWatch.answers > answers) return;
      if (hasEnded || isSilent) this.#engineWatch.lost(error);
      else this.#engineWatch.missed(error);
    }
  }

  async #pollRefreshHolds(): Promise<void> {
    const turn = this.#holdTurns.next();
    try {
      const refreshHolds = await engine.readRefreshStatus(accountIdsOf(this.state));
      if (this.#holdTurns.take(turn)) this.follow({ refreshHolds });
    } catch {
      // The next poll asks again.
    }
  }
}

/** What keeps this machine's own engine from answering, when something does. */
function openingOf(status: EngineHostStatus | null): string | undefined {
  return status?.kind === 'local' ? status.opening : undefined;
}

const isOpening = ({ engineStatus }: DeskState) => openingOf(engineStatus) !== undefined;

function newsOf(status: EngineHostStatus | null): number {
  return status?.kind === 'local' ? (status.news?.length ?? 0) : 0;
}

/** Whether the window has turned to another account than the one that something is about. */
const isNotOn =
  (accountId: string | null) =>
  ({ scope }: DeskState) =>
    accountId !== null && scope !== null && scope !== accountId;

/** An account whose CSFloat status cannot be read has none in the window. */
async function readVenues(accountIds: string[]): Promise<Map<string, MarketplaceStatus>> {
  const answers = await Promise.allSettled(accountIds.map((id) => engine.marketplaceStatus(id)));
  const venues = new Map<string, MarketplaceStatus>();
  answers.forEach((answer, index) => {
    const accountId = accountIds[index];
    if (answer.status === 'fulfilled' && accountId) venues.set(accountId, answer.value);
  });
  return venues;
}
