import { parseJson } from '#shared/json.ts';
import { asChangeNotification, type ChangeNotification } from '#shared/notices.ts';

/** A notice names an account and some surfaces. */
const LONGEST_EVENT = 100_000;

/** The change notices among a host's server-sent events, wherever the line has cut its bytes. */
export async function* noticesIn(
  bytes: ReadableStream<Uint8Array>,
): AsyncGenerator<ChangeNotification> {
  const decoder = new TextDecoder();
  let unfinished = '';
  for await (const chunk of bytes) {
    const events = (unfinished + decoder.decode(chunk, { stream: true })).split('\n\n');
    unfinished = events.pop() ?? '';
    if (unfinished.length > LONGEST_EVENT) throw new Error('An event of the host has no end.');
    for (const event of events) {
      const notice = noticeOf(event);
      if (notice) yield notice;
    }
  }
}

function noticeOf(event: string): ChangeNotification | undefined {
  const lines = event.split('\n');
  const fields = (name: string) =>
    lines.filter((line) => line.startsWith(name)).map((line) => line.slice(name.length).trim());
  if (fields('event:').at(-1) !== 'changed') return undefined;
  const payload = parseJson(fields('data:').join('\n'));
  const notice = asChangeNotification(payload);
  // A bridge drops the fields that it does not know; from a host they refuse the notice.
  const isExact = notice && Object.keys(payload as object).length === Object.keys(notice).length;
  return isExact ? notice : undefined;
}
