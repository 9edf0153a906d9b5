import type { Clock } from '#engine/kernel/clock.ts';

const HOUR_MS = 3_600_000;
const MOST_IN_AN_HOUR = 100;
const REST_MS = HOUR_MS / 2;

interface Logon {
  accountName: string;
  atMs: number;
}

/** The logons from the desk's address. After too many Steam takes none, and each try begins the time anew. */
export class Logons {
  readonly tries: Logon[] = [];
  private restUntilMs = 0;

  constructor(private readonly clock: Clock) {}

  /** Steam has had enough of the address. */
  rest(): void {
    this.restUntilMs = this.clock.now().getTime() + REST_MS;
  }

  /** Whether Steam takes this one. */
  take(accountName: string): boolean {
    const atMs = this.clock.now().getTime();
    this.tries.push({ accountName, atMs });
    const lately = this.tries.filter((logon) => logon.atMs > atMs - HOUR_MS);
    const isFree = atMs >= this.restUntilMs && lately.length <= MOST_IN_AN_HOUR;
    if (!isFree) this.rest();
    return isFree;
  }

  of(accountName: string): Logon[] {
    return this.tries.filter((logon) => logon.accountName === accountName);
  }
}
