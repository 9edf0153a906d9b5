import { type KeyLike, sign, verify } from 'node:crypto';
import { z } from 'zod';
import { isVersion } from './version.ts';

/** What a package runs on: its bindings are compiled. */
export const THIS_SYSTEM = `${process.platform}-${process.arch}`;

const releaseSchema = z.object({
  version: z.string().refine(isVersion),
  system: z.string(),
  /** The oldest Node.js that it runs on. */
  node: z.string().refine(isVersion),
  /** Of the archive. */
  size: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});
export type Release = z.infer<typeof releaseSchema>;

/** The release travels as text, so that exactly the bytes that were signed are checked. */
const feedSchema = z.object({ release: z.string(), signature: z.base64() });

/** Where the download host keeps the newest release of a system. */
export function feedPath(system: string): string {
  return `desktop/${system}/feed.json`;
}

export function archivePath({ system, version }: Pick<Release, 'system' | 'version'>): string {
  return `desktop/${system}/kestrova-${version}.tgz`;
}

export function signFeed(release: Release, privateKey: KeyLike): string {
  const text = JSON.stringify(release);
  const signature = sign(null, Buffer.from(text), privateKey).toString('base64');
  return `${JSON.stringify({ release: text, signature }, null, 2)}\n`;
}

/** Answers what the maker has signed for this system. Anything else is refused. */
export function readFeed(text: string, publicKey: KeyLike): Release {
  const feed = parsed(feedSchema, text);
  if (!verify(null, Buffer.from(feed.release), publicKey, Buffer.from(feed.signature, 'base64'))) {
    throw new Error("The update feed does not carry the maker's signature.");
  }
  const release = parsed(releaseSchema, feed.release);
  if (release.system !== THIS_SYSTEM) {
    throw new Error(`The update feed is for ${release.system}, and this is ${THIS_SYSTEM}.`);
  }
  return release;
}

function parsed<Value>(schema: z.ZodType<Value>, text: string): Value {
  try {
    return schema.parse(JSON.parse(text));
  } catch {
    throw new Error('The update feed could not be read.');
  }
}
