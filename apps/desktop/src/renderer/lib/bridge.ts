import type { ChangeNotification } from '#shared/notices.ts';

/** What the bridge script gives this page; its only way to the shell. */
export interface TradingBridge {
  /** As long as nothing has changed, this is `last`, which was answered before. */
  invoke(command: { type: string }, last?: unknown): Promise<unknown>;
  subscribe(listener: (notice: ChangeNotification) => void): () => void;
}

declare global {
  interface Window {
    readonly trading?: Partial<TradingBridge>;
  }
}

export const NO_DESKTOP = 'The desktop connection is unavailable';

export class DesktopBridgeUnavailableError extends Error {
  override readonly name = 'DesktopBridgeUnavailableError';

  constructor() {
    super(`${NO_DESKTOP}. Restart the Kestrova desktop app; no Steam request was made.`);
  }
}
