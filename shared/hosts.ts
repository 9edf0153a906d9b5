/**
 * Every host the desk speaks to on its own account. The maker's services have no address yet:
 * ".example" can never be registered, so until one is set here no stranger can answer for them.
 */
export const CATALOGUE_HOST = 'api.kestrova.example';
export const DOWNLOAD_HOST = 'download.kestrova.example';
export const MEMBER_ORIGIN = 'https://www.kestrova.example';

/** Until they have one, nothing may offer what needs them. */
export const MAKER_HAS_ADDRESS = !new URL(MEMBER_ORIGIN).host.endsWith('.example');

export const RELEASE_POLICY_URL = `https://${DOWNLOAD_HOST}/desktop-policy.json`;

const CSFLOAT_HOST = 'csfloat.com';
export const CSFLOAT_API_ROOT = `https://${CSFLOAT_HOST}/api/v1`;
export const CSFLOAT_SCHEMA_URL = `${CSFLOAT_API_ROOT}/schema`;

export const STEAM_MARKET_HOST = 'steamcommunity.com';
export const STEAM_API_HOST = 'api.steampowered.com';
export const STEAM_STORE_DOMAIN = 'steampowered.com';
export const STEAM_STORE_HOST = `store.${STEAM_STORE_DOMAIN}`;
export const STEAM_CHECKOUT_HOST = `checkout.${STEAM_STORE_DOMAIN}`;
/** Where Steam leads a browser whose cookies have ended, to be given new ones. */
export const STEAM_LOGIN_HOST = `login.${STEAM_STORE_DOMAIN}`;
export const STEAM_HELP_HOST = `help.${STEAM_STORE_DOMAIN}`;
