import { hostUrlSchema } from '#shared/answers/settings-schemas.ts';

const LONGEST_LABEL = 64;

/** The form in which a host's address is stored and compared. */
export function normaliseHostUrl(text: string): string {
  if (!hostUrlSchema.safeParse(text).success) {
    throw new Error('An engine host URL starts with http:// or https://');
  }
  const { href, username, password } = new URL(text);
  if (/[?#]/.test(href)) {
    throw new Error('An engine host URL names a host and a port, nothing after them');
  }
  // The address is stored and shown in the clear.
  if (username || password) {
    throw new Error('An engine host URL carries no name or password. Enter its token instead.');
  }
  return href.replace(/\/+$/, '');
}

export function hostLabel(typed: string, url: string): string {
  return typed.trim() || new URL(url).host.slice(0, LONGEST_LABEL);
}

/** Where a host's token rests in the vault. */
export function hostTokenKey(url: string): string {
  return `engine-host:${url}`;
}
