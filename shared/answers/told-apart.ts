// Failures reach the window as sentences. These parts of them tell one from another there, so whoever
// says them and whoever looks for them does so by the same name.

export const SIGN_IN_GONE = 'is no longer active';
export const SIGN_IN_TIMED_OUT = 'Steam login timed out';
/** Sealed secrets stand in the vault's file, and the keyring holds no key for them. */
export const VAULT_KEY_MISSING =
  'The keyring of this computer holds no key for the sign-ins that are stored here';
export const NO_SAVED_SIGN_IN = 'No refresh token stored';
export const SAVED_SIGN_IN_REJECTED = 'Steam rejected the stored client refresh token';
/** Why a change did not leave, or came to nothing, that is sent again by itself. */
export const NO_SESSION =
  'This account had no connection to Steam. Once it has one, this goes out by itself.';
export const SESSION_BACK =
  'This account had no connection to Steam. It has one again, and this goes out by itself.';
export const SESSION_ENDED =
  "Steam had ended the account's web session. This goes out again with a new one.";
/** Steam lets nobody into the account, and says why behind this. */
export const ACCOUNT_SHUT = 'Steam has shut this account';
/** Why an account's game never answers. */
export const CS2_MISSING =
  "Add CS2 to this account's library on Steam: it is free at store.steampowered.com/app/730.";
/** Why an account's Community pages stay shut while those of others open. */
export const FAMILY_VIEW_ON =
  'Family View is on for this account. Turn it off, or unlock the Community in Steam.';
/** Steam says that there is no wallet to read. */
export const NO_WALLET = 'has no Steam wallet';
/** A price would go out in whatever money the wallet turns out to be in. */
export const NO_WALLET_TO_SELL = `Steam says that this account ${NO_WALLET} yet, so nobody can tell what a price there is in. Add funds to it on Steam, then refresh here.`;
/** What the engine's process is called, wherever it is away. */
export const ENGINE = 'Engine Runtime';
