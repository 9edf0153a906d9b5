import { guardedFetches, type Send } from '#main/fetches/fetches.ts';
import { type Market, type MemberAccount, startMarket } from '#main/market/start.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { SandboxWorld } from '../world.ts';
import { sandboxMember } from './member.ts';

interface Shell {
  userData: string;
  member?: MemberAccount;
  invoke?: AskEngine;
  announce?(): void;
}

/** The shell's market data as it ships, in the process and on the clock of the simulated world. */
export function startMarketIn({ web, clock }: SandboxWorld, shell: Shell): Market {
  const send: Send = async (url, { headers, signal } = {}) => {
    const ended = signal ?? new AbortController().signal;
    const request = {
      method: 'GET',
      url,
      headers: Object.fromEntries(new Headers(headers)),
    } as const;
    const { body, ...rest } = await Promise.race([
      web.wire(request, ended),
      new Promise<never>((_, reject) =>
        ended.addEventListener('abort', () => reject(ended.reason)),
      ),
    ]);
    return new Response(body || null, rest);
  };
  return startMarket({
    member: sandboxMember,
    invoke: () => Promise.reject(new Error('Engine Runtime is not running')),
    announce: () => {},
    ...shell,
    fetches: guardedFetches(send),
    clock,
  });
}
