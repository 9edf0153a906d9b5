/*
 * Puts the member session together from its issuer, account file and browser opener, and runs it
 * for the life of the desk. `startMember` reads the saved sign-in first, then verifies at once and
 * every hour. The object it returns narrows the session to what callers ask: whether somebody is
 * signed in, and a bearer token or null.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { MEMBER_ORIGIN } from '#shared/hosts.ts';
import type { Send } from '../fetches/fetches.ts';
import type { MemberAccount } from '../market/start.ts';
import type { CredentialsVault } from '../vault/vault.ts';
import { MemberAccountFile } from './account-file.ts';
import { AUTHORIZE_PATH, MemberIssuer } from './issuer.ts';
import { MemberSession } from './session.ts';

const VERIFY_EVERY_MS = 60 * 60_000;
/**
 * The longest that quitting waits for a rotation to reach the vault.
 */
const QUIT_PATIENCE_MS = 3000;

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'Windows',
  darwin: 'macOS',
  linux: 'Linux',
};

/**
 * A platform outside the table, such as `freebsd`, gives a label that ends in "on a computer".
 */
function deviceLabelFor(platform: NodeJS.Platform): string {
  return `Kestrova Desktop on ${SYSTEMS[platform] ?? 'a computer'}`;
}

/**
 * Judges the parsed address, not its text. The `#` is looked for in `href` because a bare trailing
 * one leaves `hash` empty.
 */
function isAuthorizePage(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { origin, username, password, pathname, href } = new URL(address);
  return (
    origin === MEMBER_ORIGIN &&
    !username &&
    !password &&
    pathname === AUTHORIZE_PATH &&
    !href.includes('#')
  );
}

interface MemberStart {
  userData: string;
  vault: Pick<CredentialsVault, 'get' | 'set' | 'delete'>;
  fetch: Send;
  openLink(url: string): Promise<void>;
  now(): Date;
  onChange(): void;
}

export function createMemberAccount({
  userData,
  fetch,
  openLink,
  ...rest
}: MemberStart): MemberSession {
  return new MemberSession({
    ...rest,
    issuer: new MemberIssuer(MEMBER_ORIGIN, fetch),
    file: new MemberAccountFile(join(userData, 'kestrova-account.json')),
    deviceLabel: deviceLabelFor(process.platform),
    // A throw here reaches `signIn` as a rejected promise, which ends the attempt with the problem
    // `browser`.
    async openBrowser(url) {
      if (!isAuthorizePage(url)) throw new Error('kestrova account: refused to open that page');
      await openLink(url);
    },
  });
}

export interface Member extends MemberAccount {
  session: MemberSession;
  /** A desk that ended in the middle of a rotation would start again with a void token. */
  beforeQuit(): Promise<void>;
}

/** Takes up the saved sign-in, and has the website confirm it now and every hour. */
export function startMember(start: MemberStart): Member {
  const session = createMemberAccount(start);
  const verify = () => void session.verify();
  const started = session.start().catch(() => {});
  void started.then(() => {
    verify();
    setInterval(verify, VERIFY_EVERY_MS).unref();
  });
  return {
    session,
    started,
    verify,
    beforeQuit: () => Promise.race([session.rotated(), sleep(QUIT_PATIENCE_MS)]),
    // An unconfirmed sign-in counts too, so an unreachable website does not make the member look
    // signed out.
    isSignedIn: () => ['signedIn', 'unconfirmed'].includes(session.status().state),
    async bearer(fresh) {
      const bearer = await session.bearer({ fresh });
      return bearer.kind === 'ok' ? bearer.token : null;
    },
  };
}
