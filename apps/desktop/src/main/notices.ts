import type { ChangeNotification } from '#shared/notices.ts';

/** The shell's own areas, by the account they go under in a notice. */
const AREAS = {
  engineHost: { accountId: 'engine-host', surfaces: ['engine-host'] },
  release: { accountId: 'release', surfaces: ['release'] },
  memberAccount: { accountId: 'kestrova', surfaces: ['kestrova-account'] },
  catalogue: { accountId: 'catalogue', surfaces: ['catalogue'] },
  market: { accountId: 'market', surfaces: ['market'] },
} as const;

const MARKET_REST_MS = 1500;

/** Tells the window what changed in the shell's own areas. */
export class Notices {
  readonly #send: (notice: ChangeNotification) => void;
  #marketTimer: NodeJS.Timeout | undefined;

  constructor(send: (notice: ChangeNotification) => void) {
    this.#send = send;
  }

  announce(area: Exclude<keyof typeof AREAS, 'market'>): void {
    this.#post(area);
  }

  /** Prices change many times a second while a book is read; the window hears of it now and then. */
  announceMarket(): void {
    this.#marketTimer ??= setTimeout(() => {
      this.#marketTimer = undefined;
      this.#post('market');
    }, MARKET_REST_MS);
  }

  #post(area: keyof typeof AREAS): void {
    const { accountId, surfaces } = AREAS[area];
    const at = new Date().toISOString();
    this.#send({ kind: 'changed', accountId, surfaces: [...surfaces], at });
  }
}
