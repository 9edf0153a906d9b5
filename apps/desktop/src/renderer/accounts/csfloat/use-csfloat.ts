import type { MarketplaceStatus } from '#shared/answers/csfloat.ts';
import { describeSpent } from '../../app/refresh-holds.ts';
import { useTask } from '../../kit/task.tsx';
import { engine } from '../../lib/engine.ts';

export type CsfloatActions = ReturnType<typeof useCsfloat>;

/** The engine answers once it has tried; only its overview tells whether CSFloat did. */
async function readEligibility(accountId: string): Promise<void> {
  const { observations } = await engine.csfloatRefresh(accountId, true);
  const read = observations.find(({ surface }) => surface === 'csfloat-inventory');
  const [status] = await engine.readRefreshStatus([accountId]);
  const spent = status?.scopes.map(describeSpent).find((words) => words !== null);
  if (read?.complete && !spent) return;
  const why = spent ?? read?.reason ?? 'CSFloat was not asked';
  throw new Error(`Eligibility was not refreshed: ${why}.`);
}

/** What a trader can ask of an account's CSFloat side, one thing at a time. */
export function useCsfloat(accountId: string, onChanged: (status: MarketplaceStatus) => void) {
  const task = useTask();

  function run(mark: string, send: () => Promise<void>, success?: string) {
    return task.run(
      async () => {
        try {
          await send();
        } catch (error) {
          // A change that got no answer may have been made all the same.
          await engine.marketplaceStatus(accountId).then(onChanged, () => {});
          throw error;
        }
        if (success) task.say({ tone: 'success', text: success });
      },
      { mark },
    );
  }
  const stall = (change: Parameters<typeof engine.updateMarketplaceStall>[1]) => () =>
    engine.updateMarketplaceStall(accountId, change).then(onChanged);

  return {
    task,
    setAway: (away: boolean) => run('away', stall({ away })),
    setPublic: (stallPublic: boolean) => run('public', stall({ stallPublic })),
    bringStallBack: () => run('away', stall({ away: false }), 'Stall is back'),
    check: () => run('check', () => engine.refreshMarketplace(accountId).then(onChanged)),
    refreshEligibility: () =>
      run(
        'eligibility',
        () => readEligibility(accountId),
        'Eligibility refreshed from CSFloat and Steam',
      ),
  };
}
