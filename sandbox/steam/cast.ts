import { createHash } from 'node:crypto';
import { type SteamAccount, steamAccount } from './accounts.ts';

/** The three accounts of the sandbox, one for each way to sign in. */
export function threeAccounts(): SteamAccount[] {
  return [
    steamAccount('cora', 101, { personaName: 'Cora types codes', guard: ['device-code'] }),
    steamAccount('finn', 102, {
      personaName: 'Finn taps his phone',
      guard: ['device-confirmation'],
    }),
    steamAccount('quinn', 103, { personaName: 'Quinn scans', guard: ['device-confirmation'] }),
  ].map((account) => ({
    ...account,
    avatarHash: createHash('sha1').update(account.accountName).digest('hex'),
  }));
}

/** Who scans the QR codes that the sandbox shows. */
export const SCANS_CODES = 'quinn';
