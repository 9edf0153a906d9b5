// Answers and failures of venues are kept for later questions. What opens an account is no part of
// them: cookies, tokens, keys and the headers that carry them stay out of every record and log.

const SECRET_MEMBER = /(cookies?|headers?|authorization|token|session_?id|api_?key|password)$/i;

// Whole bodies of venues pass through these, so none may look at a long run from each place in it.
// The first group is what stays.
const SECRET_TEXTS: readonly RegExp[] = [
  // As a cookie or in an address.
  /(=)(?<=\b(?:steam\w*|session_?id|\w*token|\w*key|password)=)[^\s"'&;,]+/gi,
  /\b((?:authorization|cookie):\s*)[^\s"][^\r\n"]*/gi,
  // As a member of an object that was printed.
  /(["'])(?<=\b(?:\w*token|api_?key|password|session_?id)["']?:\s*["'])[^"']+/gi,
];

/** A signed token, wherever it stands. What only begins like one is passed over whole. */
const SIGNED_TOKEN = /\bey[\w-]{10,}(\.[\w-]+\.[\w-]+)?/g;

export function maskSecrets(text: string): string {
  return SECRET_TEXTS.reduce((masked, secret) => masked.replace(secret, '$1…'), text).replace(
    SIGNED_TOKEN,
    (word, signed) => (signed ? '…' : word),
  );
}

/** A copy of a JSON value without what opens an account. */
export function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return maskSecrets(value);
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !SECRET_MEMBER.test(name))
      .map(([name, member]) => [name, withoutSecrets(member)]),
  );
}
