import type { AnswerTo } from '#shared/answers/table.ts';
import type { CommandOf, DesktopCommandType } from '#shared/commands/types.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import type { TradingBridge } from '../lib/bridge.ts';

/** What the shell would answer: a function of the command, for any command a test is about. */
export type StandInAnswers = {
  [Type in DesktopCommandType]?: (
    command: CommandOf<Type>,
  ) => AnswerTo<Type> | Promise<AnswerTo<Type>>;
};

interface Fault {
  type: string;
  /** Fails the answer with this sentence; without one the answer only comes late. */
  sentence?: string;
  delayMs?: number;
  /** How many answers it befalls; without a number, every one until `mend`. */
  times?: number;
}

/**
 * Plays the shell for a window: answers commands, fails and delays them on request, and sends
 * change notices. It remembers every command, so a test can ask what the window sent.
 */
export class StandIn implements TradingBridge {
  readonly commands: { type: string }[] = [];
  readonly #answers: StandInAnswers;
  readonly #listeners = new Set<(notice: ChangeNotification) => void>();
  #faults: Fault[] = [];

  constructor(answers: StandInAnswers = {}) {
    this.#answers = { ...answers };
  }

  async invoke(command: { type: string }): Promise<unknown> {
    this.commands.push(command);
    const fault = this.#takeFault(command.type);
    if (fault?.delayMs) await new Promise((resolve) => setTimeout(resolve, fault.delayMs));
    try {
      if (fault?.sentence) throw new Error(fault.sentence);
      const answer = this.#answers[command.type as DesktopCommandType] as
        | ((command: { type: string }) => unknown)
        | undefined;
      if (!answer) throw new Error(`The stand-in has no answer to "${command.type}".`);
      return await answer(command);
    } catch (error) {
      // The real channel wraps every sentence in the same way.
      throw new Error(`Error invoking remote method 'trading:command': ${error}`);
    }
  }

  subscribe(listener: (notice: ChangeNotification) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Replaces or adds answers while the window is open. */
  answer(answers: StandInAnswers): void {
    Object.assign(this.#answers, answers);
  }

  fail(type: DesktopCommandType, sentence: string, times?: number): void {
    this.#faults.push({ type, sentence, times });
  }

  delay(type: DesktopCommandType, delayMs: number, times?: number): void {
    this.#faults.push({ type, delayMs, times });
  }

  /** Ends all failures and delays of a command. */
  mend(type: DesktopCommandType): void {
    this.#faults = this.#faults.filter((fault) => fault.type !== type);
  }

  notify(accountId: string, ...surfaces: string[]): void {
    const notice = { kind: 'changed' as const, accountId, surfaces, at: new Date().toISOString() };
    for (const listener of [...this.#listeners]) listener(notice);
  }

  sent<Type extends DesktopCommandType>(type: Type): CommandOf<Type>[] {
    return this.commands.filter((command) => command.type === type) as CommandOf<Type>[];
  }

  #takeFault(type: string): Fault | undefined {
    const fault = this.#faults.find((candidate) => candidate.type === type);
    if (fault?.times !== undefined) {
      fault.times -= 1;
      if (fault.times <= 0) this.#faults = this.#faults.filter((other) => other !== fault);
    }
    return fault;
  }
}
