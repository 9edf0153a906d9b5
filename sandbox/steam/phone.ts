import type { ConfirmationPort } from '#engine/kernel/ports.ts';
import type { ConfirmationTarget } from '#shared/venues/confirmations.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { SandboxWorld } from '../world.ts';

/** A hand on the simulated phone, for tests of an engine that confirms by itself. */
export class PhonePresser implements ConfirmationPort {
  readonly presses: { atMs: number; targets: ConfirmationTarget[] }[] = [];
  /** Ids that Steam says yes to and leaves waiting all the same. */
  readonly ignored = new Set<string>();
  /** What becomes of the next presses: Steam asks for a wait of so many milliseconds, or the line fails. */
  readonly troubles: (number | Error)[] = [];

  constructor(private readonly world: SandboxWorld) {}

  async confirm(accountId: string, targets: ConfirmationTarget[]) {
    const { clock, web } = this.world;
    this.presses.push({ atMs: clock.now().getTime(), targets });
    await clock.sleep(web.latencyMs);
    const trouble = this.troubles.shift();
    if (trouble instanceof Error) throw trouble;
    if (trouble !== undefined) return { kind: 'throttled', retryAfterMs: trouble } as const;
    const outcomes = new Map(targets.map((target) => [target.id, this.press(accountId, target)]));
    return { kind: 'pressed', outcomes } as const;
  }

  private press(accountName: string, { kind, id }: ConfirmationTarget): MutationAnswer {
    const { market, trades } = this.world;
    const isOffer = kind === 'TRADE_OFFER';
    const waiting = isOffer ? trades.confirmations(accountName) : market.waiting(accountName);
    if (!waiting.some((one) => one.id === id)) {
      return { kind: 'DEFINITIVELY_REJECTED', reason: 'no-such-confirmation', raw: null };
    }
    if (!this.ignored.has(id)) {
      if (isOffer) trades.confirm(id);
      else market.confirm(accountName, id);
    }
    return { kind: 'SUBMITTED', evidence: 'pressed', raw: null };
  }
}
