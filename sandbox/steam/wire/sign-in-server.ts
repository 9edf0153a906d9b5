import { constants, generateKeyPairSync, privateDecrypt, randomInt, randomUUID } from 'node:crypto';
import { GUARD_METHODS } from '#engine/steam/libraries/login-client.ts';
import { RESULT } from '../results.ts';
import { SignInRequest } from '../sign-in-request.ts';
import { accessToken, refreshToken } from '../tokens.ts';
import type { SteamWorld } from '../world.ts';
import { read, write } from './messages.ts';

const POLL_SECONDS = 2;
const NO_GUARD = 1;
const DEVICE_CONFIRMATION = 4;
const RENEWAL_ALLOWED = 1;

interface Answer {
  eresult: number;
  body: Buffer;
}

const answer = (name: string, fields: object): Answer => ({
  eresult: RESULT.ok,
  body: write(`CAuthentication_${name}_Response`, fields),
});
const refuse = (eresult: number): Answer => ({ eresult, body: Buffer.alloc(0) });

/** Gives out tokens: for a password, a scanned code or an older token. It may keep silent, too. */
export async function serveSignIn(
  world: SteamWorld,
  method: string,
  body: Buffer,
): Promise<Answer | undefined> {
  const name = method.split(/[.#]/)[1] ?? '';
  const serve = SERVICES[name];
  if (!serve) return undefined;
  const operation = name === 'GenerateAccessTokenForApp' ? 'web-logon' : 'sign-in';
  let served: Answer | undefined;
  const isTold = await world.behaviour.perform(operation, () => {
    served = serve(world, body);
  });
  return isTold ? served : undefined;
}

const SERVICES: Record<string, (world: SteamWorld, body: Buffer) => Answer> = {
  GenerateAccessTokenForApp(world, body) {
    const { refresh_token: token, renewal_type } = read<{
      refresh_token: string;
      renewal_type?: number;
    }>('CAuthentication_AccessToken_GenerateForApp_Request', body);
    const account = world.judgeToken(token);
    if (typeof account === 'number') return refuse(account);
    const renewed = renewal_type === RENEWAL_ALLOWED ? world.renewToken(token) : undefined;
    return answer('AccessToken_GenerateForApp', {
      access_token: accessToken(account.steamId64, world.clock.now().getTime()),
      ...(renewed && { refresh_token: renewed }),
    });
  },

  GetPasswordRSAPublicKey() {
    const { n = '', e = '' } = passwordKeys().publicKey.export({ format: 'jwk' });
    const hex = (part: string) => Buffer.from(part, 'base64url').toString('hex');
    const key = { publickey_mod: hex(n), publickey_exp: hex(e), timestamp: '1' };
    return answer('GetPasswordRSAPublicKey', key);
  },

  BeginAuthSessionViaCredentials(world, body) {
    const { account_name, encrypted_password } = read<{
      account_name: string;
      encrypted_password: string;
    }>('CAuthentication_BeginAuthSessionViaCredentials_Request', body);
    const account = world.accounts.get(account_name.toLowerCase());
    if (account?.password !== decrypt(encrypted_password)) return refuse(RESULT.invalidPassword);
    const request = new SignInRequest(newId(), account);
    world.ask(request);
    if (account.guard.length === 0) request.approve(account);
    const types = new Map([...GUARD_METHODS].map(([type, guard]) => [guard, type]));
    const wanted = account.guard.map((guard) => types.get(guard));
    return answer('BeginAuthSessionViaCredentials', {
      ...begun(request, wanted.length > 0 ? wanted : [NO_GUARD]),
      steamid: account.steamId64,
    });
  },

  BeginAuthSessionViaQR(world) {
    const challengeUrl = `https://s.team/q/1/${randomUUID()}`;
    const request = new SignInRequest(newId(), undefined, challengeUrl);
    world.ask(request);
    return answer('BeginAuthSessionViaQR', {
      ...begun(request, [DEVICE_CONFIRMATION]),
      challenge_url: challengeUrl,
    });
  },

  UpdateAuthSessionWithSteamGuardCode(world, body) {
    const { client_id, code } = read<{ client_id: string; code: string }>(
      'CAuthentication_UpdateAuthSessionWithSteamGuardCode_Request',
      body,
    );
    const eresult = world.request(client_id)?.enterCode(code) ?? RESULT.expired;
    return eresult === RESULT.ok
      ? answer('UpdateAuthSessionWithSteamGuardCode', {})
      : refuse(eresult);
  },

  PollAuthSessionStatus(world, body) {
    const { request_id } = read<{ request_id: Buffer }>(
      'CAuthentication_PollAuthSessionStatus_Request',
      body,
    );
    const request = world.request(request_id.toString());
    if (!request) return refuse(RESULT.fileNotFound);
    const { seen, approvedBy: account } = request;
    const nowMs = world.clock.now().getTime();
    return answer('PollAuthSessionStatus', {
      had_remote_interaction: seen,
      ...(account && {
        refresh_token: refreshToken(account.steamId64, nowMs),
        access_token: accessToken(account.steamId64, nowMs),
        account_name: account.accountName,
      }),
    });
  },
};

const newId = () => String(randomInt(1, 2 ** 40));

function begun({ id }: SignInRequest, confirmations: (number | undefined)[]): object {
  return {
    client_id: id,
    request_id: Buffer.from(id),
    interval: POLL_SECONDS,
    allowed_confirmations: confirmations.map((confirmation_type) => ({ confirmation_type })),
  };
}

let keys: ReturnType<typeof generateKeyPairSync> | undefined;

function passwordKeys() {
  keys ??= generateKeyPairSync('rsa', { modulusLength: 1024 });
  return keys;
}

/** Node.js itself no longer reads this way of hiding a password, so its padding is taken off here. */
function decrypt(password: string): string {
  const { privateKey: key } = passwordKeys();
  const hidden = Buffer.from(password, 'base64');
  const padded = privateDecrypt({ key, padding: constants.RSA_NO_PADDING }, hidden);
  return padded.subarray(padded.indexOf(0, 2) + 1).toString();
}
