import { expect, test } from 'vitest';
import { bytesOf, textOfAnswer } from './answer-bytes.ts';

test('an answer without an end is read to a ceiling, and its sender is left', async () => {
  let sent = 0;
  let isLeft = false;
  const endless = new ReadableStream<Uint8Array>({
    pull(controller) {
      sent += 1;
      controller.enqueue(new Uint8Array(1000));
    },
    cancel() {
      isLeft = true;
    },
  });
  await expect(bytesOf(new Response(endless), 5000)).rejects.toThrow('6000 bytes exceeds');
  expect([isLeft, sent < 10]).toEqual([true, true]);
  expect(await textOfAnswer(new Response('{"a":"ü"}'))).toBe('{"a":"ü"}');
  expect(await textOfAnswer(new Response(null))).toBe('');
});
