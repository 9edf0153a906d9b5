import type { Clock } from '#engine/kernel/clock.ts';
import { errorText } from '#shared/errors.ts';
import type { CoordinatorItem } from '../libraries/coordinator-client.ts';
import { Pending, within } from '../pending.ts';

/** Something the game says of an account, whether the desk asked for it or not. */
type GameNews =
  | { kind: 'acquired' | 'changed'; item: CoordinatorItem }
  | { kind: 'removed'; itemId: string }
  | { kind: 'notice'; type: number; itemIds: string[] };

/** Answers what the news proves, or nothing when they are about something else. */
export type Recognise<Proof> = (news: GameNews) => Proof | undefined;

interface Wait {
  hear(news: GameNews): boolean;
  end(error: Error): void;
}

/** Who waits for the game to say something. The game answers nobody by name. */
export class Waits {
  private readonly open = new Set<Wait>();

  constructor(private readonly clock: Clock) {}

  /** Asks, and waits for the news that answer it. `ask` may also be answered directly. */
  async until<Proof>(
    recognise: Recognise<Proof>,
    ask: (answer: Pending<Proof>) => void,
    ms: number,
    tooLate: string,
  ): Promise<Proof> {
    const answer = new Pending<Proof>();
    const wait: Wait = {
      hear(news) {
        const proof = recognise(news);
        if (proof !== undefined) answer.resolve(proof);
        return proof !== undefined;
      },
      end: answer.reject,
    };
    this.open.add(wait);
    try {
      const answered = within(this.clock, answer.answer, ms, tooLate);
      try {
        ask(answer);
      } catch (error) {
        answer.reject(new Error(errorText(error)));
      }
      return await answered;
    } finally {
      this.open.delete(wait);
    }
  }

  /** The oldest who waits for the news takes them. */
  hear(news: GameNews): void {
    for (const wait of this.open) {
      if (!wait.hear(news)) continue;
      this.open.delete(wait);
      return;
    }
  }

  /** Nobody will be answered any more. */
  end(error: Error): void {
    for (const wait of this.open) wait.end(error);
  }
}
