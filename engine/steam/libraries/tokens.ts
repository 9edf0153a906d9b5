/** Steam's result codes for a token that it will not take again. */
const REFUSED_TOKEN = new Map([
  [5, 'it is not valid'],
  [15, 'access was denied'],
  [26, 'it was revoked'],
  [27, 'it has expired'],
]);

/** Why Steam will not take the client's token again. Any other failure may be over by itself. */
export function tokenRefusal({ eresult }: { eresult?: number }): string | undefined {
  return eresult === undefined ? undefined : REFUSED_TOKEN.get(eresult);
}

/** Steam's result codes for an account that nobody may use. */
const SHUT_ACCOUNT = new Map([
  [17, 'it is banned'],
  [43, 'it is disabled'],
  [51, 'it is suspended'],
  [73, 'it is locked'],
]);

/** Why Steam lets nobody into the account, which only its support can change. */
export function accountRefusal({ eresult }: { eresult?: number }): string | undefined {
  return eresult === undefined ? undefined : SHUT_ACCOUNT.get(eresult);
}

/** Whether a client can log on with the token: Steam issues others for browsers and phones. */
export function isClientToken(token: string): boolean {
  try {
    const claims = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
    const isWhole = token.split('.').length === 3 && /^\d{17}$/.test(claims.sub);
    return isWhole && claims.iss === 'steam' && claims.aud.includes('client');
  } catch {
    return false;
  }
}
