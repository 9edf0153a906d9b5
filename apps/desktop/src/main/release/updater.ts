import type { UpdatePhase } from '#shared/answers/release.ts';
import { errorText } from '#shared/errors.ts';

const FIRST_CHECK_MS = 10_000;
const CHECK_EVERY_MS = 240 * 60_000;

export type UpdateEvent =
  | { type: 'checking' }
  | { type: 'available'; version: string }
  | { type: 'not-available'; at: string }
  | { type: 'progress'; percent: number }
  | { type: 'downloaded'; version: string }
  | { type: 'error'; message: string; at: string };

export function nextUpdatePhase(phase: UpdatePhase, event: UpdateEvent): UpdatePhase {
  if (phase.phase === 'disabled') return phase;
  if (phase.phase === 'ready' && event.type !== 'downloaded') return phase;
  switch (event.type) {
    case 'checking':
      return { phase: 'checking' };
    case 'available':
      return { phase: 'downloading', version: event.version, percent: 0 };
    case 'not-available':
      return { phase: 'current', checkedAt: event.at };
    case 'progress':
      return phase.phase === 'downloading'
        ? { ...phase, percent: Math.min(100, Math.max(0, Math.round(event.percent))) }
        : phase;
    case 'downloaded':
      return { phase: 'ready', version: event.version };
    case 'error':
      return { phase: 'error', message: event.message, at: event.at };
  }
}

/** Where newer versions come from. */
export interface UpdateSource {
  /** Ends when it is known whether there is one. Its download goes on, and a failure is an event. */
  check(tell: (event: UpdateEvent) => void): Promise<void>;
  /** Makes a downloaded version the one that starts next. */
  install(version: string): void;
}

interface UpdaterOptions {
  source: UpdateSource | null;
  /** Whoever built it also renews it. */
  isBuiltHere: boolean;
  onChange(): void;
  /** Closes the desk, and opens it again. */
  restart(): void;
}

/** Keeps the application current. */
export class Updater {
  readonly #options: UpdaterOptions;
  #phase: UpdatePhase;
  #started = false;

  constructor(options: UpdaterOptions) {
    this.#options = options;
    const reason = options.isBuiltHere
      ? 'Development builds do not update themselves.'
      : 'Not available in this build';
    this.#phase = options.source ? { phase: 'idle' } : { phase: 'disabled', reason };
  }

  state(): UpdatePhase {
    return this.#phase;
  }

  start(): void {
    if (!this.#options.source || this.#started) return;
    this.#started = true;
    setTimeout(() => void this.check(), FIRST_CHECK_MS).unref();
    setInterval(() => void this.check(), CHECK_EVERY_MS).unref();
  }

  async check(): Promise<void> {
    await this.#options.source?.check((event) => this.#hear(event));
  }

  /** Installs before it closes the desk: a failure still finds a window to be told in. */
  install(): void {
    if (this.#phase.phase !== 'ready') throw new Error('No update has been downloaded yet.');
    const { version } = this.#phase;
    try {
      this.#options.source?.install(version);
    } catch (error) {
      throw new Error(`Kestrova ${version} could not be installed. ${errorText(error)}`);
    }
    this.#options.restart();
  }

  /** The desk has closed, its engine too. */
  installOnQuit(): void {
    if (this.#phase.phase !== 'ready') return;
    try {
      this.#options.source?.install(this.#phase.version);
    } catch (error) {
      console.warn('The update could not be installed; this version stays', error);
    }
  }

  #hear(event: UpdateEvent): void {
    const next = nextUpdatePhase(this.#phase, event);
    if (JSON.stringify(next) === JSON.stringify(this.#phase)) return;
    this.#phase = next;
    this.#options.onChange();
  }
}
