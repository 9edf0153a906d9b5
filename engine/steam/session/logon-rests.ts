import type { Clock } from '#engine/kernel/clock.ts';
import type { Vault } from '#engine/kernel/ports.ts';
import { isTimeYet } from '#shared/instants.ts';
import { isObject } from '#shared/json.ts';

/** Steam's result codes after too many logons: from the internet address, or on the account. */
const ADDRESS_LIMITED = 84;
const ACCOUNT_LIMITED = 87;

const MINUTE_MS = 60_000;
/** Steam wants half an hour or more, and a try that comes too early begins the time anew. */
const FIRST_REST_MS = 31 * MINUTE_MS;
const LONGEST_REST_MS = 4 * 60 * MINUTE_MS;
/** A refusal so soon after a rest shows that the rest was too short. */
const SOON_MS = 30 * MINUTE_MS;

const KEY = 'steam-logon-rests';
const EVERY_ACCOUNT = '*';

interface Rest {
  untilMs: number;
  lastsMs: number;
}

/** Steam must not be asked for a logon now. Nobody asked it. */
class LogonsRest extends Error {}

/** Until when Steam takes no logons, also over a restart of the desk. It is loaded before it is asked. */
export class LogonRests {
  private rests = new Map<string, Rest>();
  private loaded: Promise<void> | undefined;

  constructor(
    private readonly vault: Vault,
    private readonly clock: Clock,
  ) {}

  load(): Promise<void> {
    const keep = (stored: string | null) => {
      this.rests = new Map([...readRests(stored), ...this.rests]);
    };
    // A keyring that is closed now may be open by the next time.
    const forget = () => {
      this.loaded = undefined;
    };
    this.loaded ??= this.vault.get(KEY).then(keep, forget);
    return this.loaded;
  }

  /** Steam has refused a logon. Answers the rest that it wants, if it is that. */
  refused(accountId: string, eresult: number | undefined): LogonsRest | undefined {
    if (eresult !== ADDRESS_LIMITED && eresult !== ACCOUNT_LIMITED) return undefined;
    const name = eresult === ADDRESS_LIMITED ? EVERY_ACCOUNT : accountId;
    const nowMs = this.nowMs();
    const last = this.rests.get(name);
    let lastsMs = FIRST_REST_MS;
    if (last && nowMs < last.untilMs + SOON_MS) {
      const wasTooShort = nowMs >= last.untilMs;
      lastsMs = wasTooShort ? Math.min(2 * last.lastsMs, LONGEST_REST_MS) : last.lastsMs;
    }
    this.rests.set(name, { untilMs: nowMs + lastsMs, lastsMs });
    this.save();
    return this.refusal(accountId);
  }

  /** Steam takes logons again, unless this one had slipped through before it asked for a rest. */
  succeeded(accountId: string): void {
    if (this.until(accountId) !== null) return;
    const ended = [EVERY_ACCOUNT, accountId].filter((name) => this.rests.delete(name));
    if (ended.length > 0) this.save();
  }

  /** Why the account must not be logged on now. Without an account only the address counts. */
  refusal(accountId = EVERY_ACCOUNT): LogonsRest | undefined {
    const until = this.until(accountId);
    return until === null
      ? undefined
      : new LogonsRest(
          `Steam has had too many sign-ins and takes none before ${until}. ` +
            'Each try would begin that time anew, so the desk waits and then connects by itself.',
        );
  }

  until(accountId: string): string | null {
    const ends = [EVERY_ACCOUNT, accountId].flatMap((name) => {
      const { untilMs = 0, lastsMs = 0 } = this.rests.get(name) ?? {};
      return isTimeYet(untilMs - lastsMs, lastsMs, this.nowMs()) ? [] : [untilMs];
    });
    return ends.length > 0 ? new Date(Math.max(...ends)).toISOString() : null;
  }

  private save(): void {
    // Without a keyring it holds until the desk closes.
    this.vault.set(KEY, JSON.stringify([...this.rests])).catch(() => {});
  }

  private nowMs(): number {
    return this.clock.now().getTime();
  }
}

function readRests(stored: string | null): Map<string, Rest> {
  try {
    const rows: [string, Rest][] = JSON.parse(stored ?? '[]');
    return new Map(rows.filter(([, rest]) => isObject(rest) && Number.isFinite(rest.untilMs)));
  } catch {
    return new Map();
  }
}
