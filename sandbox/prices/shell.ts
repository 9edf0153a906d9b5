import { guardedFetches } from '#main/fetches/fetches.ts';
import { type Market, type MemberAccount, startMarket } from '#main/market/start.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { SandboxWorld } from '../world.ts';
import { sandboxMember } from './member.ts';

interface Shell {
  userData: string;
  member?: MemberAccount;
  hasMaker?: boolean;
  invoke?: AskEngine;
  announce?(): void;
  priceThread?: string;
}

/** The shell's market data as it ships, in the process and on the clock of the simulated world. */
export function startMarketIn(
  { web, website, clock }: Pick<SandboxWorld, 'web' | 'website' | 'clock'>,
  shell: Shell,
): Market {
  return startMarket({
    member: sandboxMember(website),
    hasMaker: true,
    invoke: () => Promise.reject(new Error('Engine Runtime is not running')),
    announce: () => {},
    ...shell,
    fetches: guardedFetches(web.send),
    clock,
  });
}
