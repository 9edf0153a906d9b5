import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Platform } from '#platform/platform.ts';
import { CHANGE_CHANNEL, type ChangeNotification } from '#shared/notices.ts';
import { startCatalogue } from './catalogue.ts';
import { EngineHost } from './engine-host/host.ts';
import { HostPagesView } from './engine-host/hosted-pages.ts';
import { LocalEngine } from './engine-host/local-engine.ts';
import { guardedFetches, type Send } from './fetches/fetches.ts';
import { HoldingsCounts } from './holdings/counts.ts';
import { ImageCache } from './images/cache.ts';
import { startMarket } from './market/start.ts';
import { startMember } from './member/start.ts';
import { Notices } from './notices.ts';
import { type NotificationsStateStore, notificationsStoreFor } from './notifications/watermarks.ts';
import { answerHostPage, answerWindow } from './page-commands.ts';
import { AutoUpdater } from './release/auto-updater.ts';
import { followReleasePolicy } from './release/follow.ts';
import type { Installation } from './release/installation.ts';
import { ReleasePolicy } from './release/policy.ts';
import { Updater } from './release/updater.ts';
import { APP_VERSION } from './release/version.ts';
import { createRouter } from './router/router.ts';
import { ScreenScope } from './screen-scope.ts';
import { SettingsStore } from './settings/store.ts';
import { checkoutQueue } from './store/checkout.ts';
import { coloursOf } from './theme.ts';
import { CredentialsVault } from './vault/vault.ts';
import { WINDOW_ORIGIN, windowFiles } from './window-page.ts';

interface DeskOptions {
  platform: Platform;
  userData: string;
  /** The folder that the build filled with the window's page and the bridge scripts. */
  built: string;
  /** The engine's program. */
  engineEntry: string;
  /** Sends a request to the network. */
  send: Send;
  /** Whether the maker's services can be reached at all. */
  hasMaker: boolean;
  /** None for a development build. */
  installation: Installation | null;
  /** Where a development build finds the window's page, when not among the built files. */
  windowUrl?: string;
  /** Holds another build of the window, to be shown in the place of the desk's own. */
  windowFolder?: string;
}

/** By then the window has been drawn. A search that comes earlier has its index made at once. */
const PREPARE_AFTER_MS = 3000;

type Ending = 'quit' | 'restart';

/**
 * Builds the shell's services in their order, opens the window, and ends when the desk has closed,
 * with whether it is to open again. What opens in the background never holds the window back.
 */
export async function startApp(options: DeskOptions): Promise<Ending> {
  const { platform, userData, installation, hasMaker } = options;
  const packaged = installation !== null;
  const fetches = guardedFetches(options.send);
  const now = () => new Date();
  let quitting = false;
  let end: (ending: Ending) => void = () => {};
  const quitRequest = new Promise<Ending>((resolve) => {
    end = resolve;
  });
  platform.onQuitRequest(() => end('quit'));

  const vault = new CredentialsVault(join(userData, 'credentials.enc.json'), platform.encryption);

  const settings = new SettingsStore(join(userData, 'settings.json'), now);
  settings.load();
  /** Those of the engine in use, read when they are first asked for. */
  let notifications: NotificationsStateStore | undefined;

  // The browser takes longest to start, so it is asked as soon as the window's colours are known.
  const opening = platform.openWindow({
    width: 1240,
    height: 820,
    minWidth: 980,
    minHeight: 680,
    colours: coloursOf(settings.current().appearance),
    developerTools: !packaged,
  });
  const tellWindow = (notice: ChangeNotification) =>
    void opening.then((window) => window.send(CHANGE_CHANNEL, notice)).catch(() => {});
  const notices = new Notices(tellWindow);

  const queueCheckout = checkoutQueue(platform);
  const engineHost = new EngineHost({
    desktopVersion: APP_VERSION,
    settings,
    vault,
    fetch: options.send,
    now,
    local: (onNotice) =>
      new LocalEngine({
        userData,
        entry: options.engineEntry,
        vault,
        checkout: queueCheckout,
        onNotice,
        onReady: () => {
          const enabled = settings.current().csfloat.protection;
          background(engineHost.invoke({ type: 'csfloat.protection', enabled }));
        },
        onStatus: () => notices.announce('engineHost'),
        isQuitting: () => quitting,
      }),
  });
  const holdingsCounts = new HoldingsCounts((command) => engineHost.invoke(command));

  // What the build carries of the maker's catalogue, for as long as the maker was not reached.
  const firstCopy = join(options.built, 'catalogue');
  const images = new ImageCache({
    folder: join(userData, 'images'),
    builtIn: join(firstCopy, 'pictures'),
    fetchImage: fetches.fetchImage,
  });
  images.open().then(
    () => console.info('Image cache', images.stats()),
    (error) => console.warn('Image cache unavailable; art will be fetched every time', error),
  );

  const pictures = { 'kv-image://': (url: string) => images.handle(url) };
  const hostPages = new HostPagesView({
    host: () => engineHost.remote,
    window: opening,
    bridgeFile: join(options.built, 'bridge/host-page.js'),
    serves: pictures,
    answer: answerHostPage((command) => routeCommand(command)),
  });

  background(
    engineHost.start({
      onNotice(notice) {
        holdingsCounts.forget(notice.accountId);
        tellWindow(notice);
        hostPages.notify(notice);
        // A venue may just have told what something is called.
        nameAsVenuesDo();
      },
      onHostState: () => notices.announce('engineHost'),
      // A host's page never commands another engine.
      onLeave: () => hostPages.close(),
      onSwapped() {
        notifications = undefined;
        holdingsCounts.forgetAll();
      },
    }),
  );

  const releasePolicy = new ReleasePolicy(
    join(userData, 'release-policy.json'),
    fetches.releasePolicyFetch,
  );
  const updater = new Updater({
    source: installation && hasMaker ? new AutoUpdater(installation, fetches.updateFetch) : null,
    isBuiltHere: !packaged,
    onChange: () => notices.announce('release'),
    restart: () => end('restart'),
  });
  updater.start();

  const announceCatalogue = () => {
    notices.announce('catalogue');
    setTimeout(() => background(catalogue.prepare()), PREPARE_AFTER_MS).unref();
  };
  const catalogue = startCatalogue({
    userData,
    firstCopy,
    fetches,
    hasMaker,
    announce: announceCatalogue,
  });
  const announceIfAny = async (found: Promise<boolean>) => {
    if (await found) announceCatalogue();
  };
  const nameAsVenuesDo = () => {
    // Other engine hosts do not know this command.
    if (engineHost.remote) return;
    const namesOf = (matchKeys: string[]) =>
      engineHost.invoke({ type: 'inventory.marketNames', matchKeys });
    background(announceIfAny(catalogue.nameAsVenuesDo(namesOf)));
  };
  const lookUpMisses = () => {
    if (hasMaker) background(announceIfAny(catalogue.resolvePending()));
    nameAsVenuesDo();
  };

  const member = startMember({
    userData,
    vault,
    fetch: fetches.memberAccountFetch,
    openLink: platform.openLink,
    now,
    onChange() {
      notices.announce('memberAccount');
      market.memberChanged();
    },
  });
  const market = startMarket({
    userData,
    fetches,
    member,
    hasMaker,
    invoke: (command) => engineHost.invoke(command),
    steamTurn: (urgency) => engineHost.steamTurn(urgency),
    announce: () => notices.announceMarket(),
    priceThread: join(options.built, 'price-thread.js'),
  });

  const screenScope = new ScreenScope(engineHost);
  const routeCommand = createRouter({
    engineHost,
    hostPages,
    settings,
    get notifications() {
      notifications ??= notificationsStoreFor(userData, engineHost.connection, now);
      return notifications;
    },
    catalogue,
    member,
    market,
    images,
    holdingsCounts,
    lookUpMisses,
    releasePolicy,
    updater,
    packaged,
    hasMaker,
    vault,
    mayAskForKeyring: () => platform.mayAskForKeyring(),
    openInBrowser: platform.openLink,
    applyTheme: (appearance) =>
      background(opening.then((window) => window.setColours(coloursOf(appearance)))),
    onScope: (accountId) => screenScope.onScope(accountId),
  });

  const show = async () => {
    const [window] = await Promise.all([
      opening,
      followReleasePolicy(releasePolicy, () => notices.announce('release')),
    ]);
    window.onState(({ focused, visible }) => {
      screenScope.look(focused);
      market.host.setVisible(visible);
    });
    platform.onResume(() => screenScope.wake());
    await window.load({
      url: options.windowUrl ?? `${WINDOW_ORIGIN}/index.html`,
      bridge: await readFile(join(options.built, 'bridge/index.js'), 'utf8'),
      serves: {
        [`${WINDOW_ORIGIN}/`]: windowFiles(options.windowFolder ?? join(options.built, 'window')),
        ...pictures,
      },
      answers: { 'trading:command': answerWindow(routeCommand) },
    });
  };
  try {
    // A window that is closed while it still loads is no failure.
    return await Promise.race([quitRequest, show().then(() => quitRequest)]);
  } finally {
    quitting = true;
    background(market.stop());
    // The window goes at once, while the engine puts its record away.
    await Promise.all([platform.close(), engineHost.close()]);
    updater.installOnQuit();
    await member.beforeQuit();
  }
}

/** For work that nothing waits for and whose failure shows elsewhere, or need not show. */
function background(work: Promise<unknown>): void {
  work.catch(() => {});
}
