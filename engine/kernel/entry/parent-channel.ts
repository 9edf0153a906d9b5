import {
  type MessageToEngine,
  type MessageToShell,
  readMessageToEngine,
} from '#shared/engine-process.ts';

type Kind = MessageToEngine['kind'];
type MessageOf<Wanted extends Kind> = Extract<MessageToEngine, { kind: Wanted }>;

/** The process that talks to its parent: this one, or a test's. */
export type ChildProcess = Pick<NodeJS.Process, 'send' | 'on' | 'connected'>;

/**
 * The engine's line to its shell. It listens from the first moment; a message nobody handles yet
 * waits for its handler, so that a request sent while the record still opens is not lost.
 */
export class ParentChannel {
  private readonly send: NonNullable<NodeJS.Process['send']>;
  private readonly handlers = new Map<Kind, (message: MessageToEngine) => void>();
  private waiting: MessageToEngine[] = [];

  constructor(self: ChildProcess) {
    if (!self.send) {
      throw new Error(
        'The Engine Runtime is a part of the Kestrova desk and cannot be started by itself. Start the desk.',
      );
    }
    this.send = self.send.bind(self);
    self.on('message', (raw) => {
      const message = readMessageToEngine(raw);
      if (message) this.receive(message);
    });
    // A shell that crashed cannot ask for anything any more, least of all for an orderly end.
    // It may have gone while this program was still being loaded.
    const shellGone = () => this.receive({ kind: 'shutdown' });
    if (self.connected) self.on('disconnect', shellGone);
    else shellGone();
  }

  handle<Wanted extends Kind>(kind: Wanted, handler: (message: MessageOf<Wanted>) => void): void {
    this.handlers.set(kind, handler as (message: MessageToEngine) => void);
    const early = this.waiting.filter((message) => message.kind === kind);
    this.waiting = this.waiting.filter((message) => message.kind !== kind);
    for (const message of early) handler(message as MessageOf<Wanted>);
  }

  /** Fails for a message that cannot be copied; one that finds no shell is dropped. */
  post(message: MessageToShell): void {
    this.send(message, undefined, undefined, () => {});
  }

  private receive(message: MessageToEngine): void {
    const handler = this.handlers.get(message.kind);
    if (handler) handler(message);
    else this.waiting.push(message);
  }
}
