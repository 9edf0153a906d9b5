import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The text as it stands inside a longer one in base64: three bytes make four characters. */
function insideBase64(text: string): string[] {
  const bytes = Buffer.from(text);
  return [0, 1, 2].map((before) => {
    const written = Buffer.concat([Buffer.alloc(before), bytes]).toString('base64');
    // Those at either end depend on the neighbours too.
    const end = Math.floor(((before + bytes.length) * 8) / 6);
    return written.slice(Math.ceil((before * 8) / 6), end);
  });
}

/** Each way in which a program may write the secret down without hiding it. */
export function formsOf(secret: string): Buffer[] {
  const base64 = insideBase64(secret);
  const base64url = base64.map((text) => text.replaceAll('+', '-').replaceAll('/', '_'));
  const texts = new Set([secret, encodeURIComponent(secret), ...base64, ...base64url]);
  return [...[...texts].map((text) => Buffer.from(text)), Buffer.from(secret, 'utf16le')];
}

/** The desk's files in which one of the secrets can be read; the sandbox's own are not the desk's. */
export function filesTelling(userData: string, secrets: readonly string[]): string[] {
  const forms = secrets.flatMap(formsOf);
  return readdirSync(userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.startsWith('sandbox-'))
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => {
      const content = readFileSync(file);
      return forms.some((form) => content.includes(form));
    });
}
