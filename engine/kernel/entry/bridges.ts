import type { CheckoutOutcome, CheckoutRequest } from '#shared/engine-process.ts';
import type { Vault } from '../ports.ts';
import type { ParentChannel } from './parent-channel.ts';

/** Questions on their way to the shell, each under its own number until it is answered. */
class Questions<Answer> {
  private last = 0;
  private readonly asked = new Map<number, (answer: Answer) => void>();

  ask(post: (id: number) => void): Promise<Answer> {
    this.last += 1;
    const id = this.last;
    return new Promise((resolve) => {
      this.asked.set(id, resolve);
      post(id);
    });
  }

  answer(id: number, answer: Answer): void {
    this.asked.get(id)?.(answer);
    this.asked.delete(id);
  }
}

interface VaultAnswer {
  ok: boolean;
  value?: string | null;
  error?: string;
}

/** The credentials vault as the engine sees it: the shell holds it and alone can open it. */
export class VaultBridge implements Vault {
  private readonly questions = new Questions<VaultAnswer>();

  constructor(private readonly channel: ParentChannel) {
    channel.handle('vault-response', ({ id, ...answer }) => this.questions.answer(id, answer));
  }

  async get(key: string): Promise<string | null> {
    return (await this.ask('get', key)) ?? null;
  }

  async set(key: string, value: string): Promise<void> {
    await this.ask('set', key, value);
  }

  async delete(key: string): Promise<void> {
    await this.ask('delete', key);
  }

  private async ask(operation: string, key: string, value?: string) {
    const answer = await this.questions.ask((id) =>
      this.channel.post({ kind: 'vault-request', id, operation, key, value }),
    );
    if (!answer.ok) throw new Error(answer.error);
    return answer.value;
  }
}

interface CheckoutAnswer {
  ok: boolean;
  outcome?: CheckoutOutcome;
  error?: string;
}

/** Lets a person approve a Steam checkout in a window of the shell. */
export class CheckoutBridge {
  private readonly questions = new Questions<CheckoutAnswer>();

  constructor(private readonly channel: ParentChannel) {
    channel.handle('checkout-response', ({ id, ...answer }) => this.questions.answer(id, answer));
  }

  async approve(request: CheckoutRequest): Promise<CheckoutOutcome> {
    const answer = await this.questions.ask((id) =>
      this.channel.post({ kind: 'checkout-request', id, ...request }),
    );
    if (!answer.ok || !answer.outcome) throw new Error(answer.error ?? 'checkout failed');
    return answer.outcome;
  }
}
