const FIRST_STEAM_ID64 = 76561197960265728n;
const LAST_ACCOUNT_ID = 0xffffffffn;

/** The SteamID64 behind the 32-bit account id that Steam's trade pages give for a partner. */
export function steamId64FromAccountId(accountId: string): string | null {
  if (!/^\d{1,20}$/.test(accountId)) return null;
  const id = BigInt(accountId);
  return id >= 1n && id <= LAST_ACCOUNT_ID ? String(id + FIRST_STEAM_ID64) : null;
}

/** The account id by which a trade offer names the account with that SteamID64. */
export function accountIdFromSteamId64(steamId64: string): string {
  return String(BigInt(steamId64) - FIRST_STEAM_ID64);
}
