import { asChangeNotification, CHANGE_CHANNEL, type ChangeNotification } from '#shared/notices.ts';
import { openPort, type PagePort, type Wire } from './port.ts';

/**
 * Gives the page its `trading` object: the only thing through which it reaches the shell. Each
 * operation beyond `subscribe` sends one record on a channel and answers what the shell answers.
 */
export function installTrading(channels: Record<string, string>): void {
  const port = openPort(globalThis as Wire);
  const operations = Object.entries(channels).map(([name, channel]) => [
    name,
    (command: unknown, last?: unknown) => port.invoke(channel, command, last),
  ]);
  const trading = Object.freeze({
    ...Object.fromEntries(operations),
    subscribe: (listener: (notice: ChangeNotification) => void) => subscribe(port, listener),
  });
  Object.defineProperty(globalThis, 'trading', { value: trading, enumerable: true });
}

function subscribe(port: PagePort, listener: (notice: ChangeNotification) => void): () => void {
  return port.listen(CHANGE_CHANNEL, (payload) => {
    const notice = asChangeNotification(payload);
    if (notice) listener(notice);
  });
}
