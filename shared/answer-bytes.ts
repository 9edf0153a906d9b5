/** Nobody whom the desk asks has so much to say at once. */
const MOST_BYTES = 32 * 1024 * 1024;

/** Reads an answer to its end, or to a ceiling: a host may send more than this computer can hold. */
export async function bytesOf(
  { body }: Pick<Response, 'body'>,
  mostBytes = MOST_BYTES,
): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of body ?? []) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > mostBytes) throw new Error(`${length} bytes exceeds the ceiling`);
  }
  return Buffer.concat(chunks);
}

export async function textOfAnswer(response: Pick<Response, 'body'>): Promise<string> {
  return new TextDecoder().decode(await bytesOf(response));
}
