import { useState } from 'react';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import type { ViewAccount } from '../accounts/account-card.ts';
import { useStorageUnits } from '../inventory/use-page-facts.ts';
import { Drawer } from '../kit/overlays.tsx';
import { Empty } from '../kit/panels.tsx';
import { Segmented } from '../kit/toggles.tsx';
import { invoke } from '../lib/engine.ts';
import { grouped } from '../lib/grouped.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { useStableList } from '../lib/stable-list.ts';
import { CommandSection } from './command-section.tsx';
import type { PolledWork, WorkPanelTab } from './provider.tsx';
import type { WorkRow } from './row.ts';
import { openUnits } from './tally.ts';
import { Alert, Unanswered } from './unanswered.tsx';
import { type OpenListings, WaitingList } from './waiting/list.tsx';
import type { WaitingState } from './waiting/use-waiting.ts';

interface CommandsProps {
  work: PolledWork;
  accountIds: readonly string[];
  accounts: readonly ViewAccount[];
  /** The engine runs on a host, which stops a command on all of its accounts. */
  isRemote?: boolean;
  /** Until then Steam wants to hear of no account. */
  steamRestsUntil?: string;
}

interface WorkPanelProps extends CommandsProps {
  open: boolean;
  tab: WorkPanelTab;
  onTab: (tab: WorkPanelTab) => void;
  onClose: () => void;
  waiting: WaitingState;
  connections: readonly SteamConnection[];
  onOpenListings?: OpenListings;
}

export function WorkPanel(props: WorkPanelProps) {
  const { open, tab, onTab, onClose, work, waiting, accountIds, accounts, isRemote } = props;
  const { connections, steamRestsUntil, onOpenListings } = props;
  const isWaiting = tab === 'waiting';
  const stops = useStops(work.refresh, accountIds);
  const openListings: OpenListings = (route) => {
    onClose();
    onOpenListings?.(route);
  };
  return (
    <Drawer
      open={open}
      wide
      icon={isWaiting ? 'smartphone' : 'activity'}
      title={isWaiting ? 'Waiting on you' : 'Work in progress'}
      onClose={onClose}
    >
      <div className="work-panel">
        <Segmented
          label="What is happening"
          value={tab}
          onChange={onTab}
          options={[
            {
              id: 'work',
              label: 'In progress',
              icon: 'activity',
              count: openUnits(work.rows, work.tallies),
            },
            {
              id: 'waiting',
              label: 'Waiting on you',
              icon: 'smartphone',
              count: waiting.total,
            },
          ]}
        />
        {isWaiting ? (
          <WaitingList
            waiting={waiting}
            accounts={accounts}
            connections={connections}
            onOpenListings={onOpenListings && openListings}
          />
        ) : (
          <Commands
            work={work}
            stops={stops}
            accountIds={accountIds}
            accounts={accounts}
            isRemote={isRemote}
            steamRestsUntil={steamRestsUntil}
          />
        )}
      </div>
    </Drawer>
  );
}

interface Stops {
  /** The command whose stop was pressed last, until its rows tell of it. */
  stopping: string | null;
  error: string | null;
  /** Answers the command that ended: the part of the accounts in view is one of its own from then on. */
  stop(commandId: string): Promise<string>;
}

/** Outlives the tab and the drawer: a stop that failed behind the trader's back is still told. */
function useStops(refresh: PolledWork['refresh'], accountIds: readonly string[]): Stops {
  const [stopping, setStopping] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);

  async function stop(commandId: string) {
    setStopping(commandId);
    setError(null);
    try {
      const answer = await invoke({
        type: 'command.stop',
        commandId,
        accountIds: [...accountIds],
      });
      void refresh().then(() => setStopping(null));
      return answer.id;
    } catch (failure) {
      setError(sentenceOf(failure));
      setStopping(null);
      return commandId;
    }
  }

  return { stopping, error, stop };
}

function Commands(props: CommandsProps & { stops: Stops }) {
  const { work, stops, accountIds, accounts, isRemote = false, steamRestsUntil } = props;
  const { rows, tallies, reading, outbox } = work;
  const { stopping, error, stop } = stops;
  const [units] = useStorageUnits(useStableList(accountIds));
  const [places, setPlaces] = useState<readonly string[]>([]);
  const commands = byCommand(rows, places);
  const newer = commands.flatMap(([commandId]) => (places.includes(commandId) ? [] : commandId));
  if (newer.length > 0) setPlaces([...newer, ...places]);

  async function stopInPlace(commandId: string) {
    const ended = await stop(commandId);
    setPlaces((ids) => ids.flatMap((id) => (id === commandId ? [id, ended] : id)));
  }

  return (
    <>
      {error && <Alert>{error}</Alert>}
      {commands.map(([commandId, members]) => (
        <CommandSection
          key={commandId}
          members={members}
          told={tallies.get(commandId)}
          accounts={accounts}
          units={units}
          namesAccount={accountIds.length > 1}
          stopping={stopping === commandId}
          stopReachesOthers={isRemote && accounts.some((account) => account.isOutOfView)}
          steamRestsUntil={steamRestsUntil}
          onStop={() => stopInPlace(commandId)}
          onDismiss={() => outbox.dismiss(commandId, accountIds)}
        />
      ))}
      <Unanswered reading={reading} loading="Reading open work…" />
      {rows.length === 0 && reading.kind === 'answered' && (
        <Empty icon="check-circle" title="Nothing in progress" />
      )}
    </>
  );
}

/**
 * The command that changed last comes first. What already has its place keeps it behind newer commands, or a
 * press would stop what has just moved there.
 */
function byCommand(
  rows: readonly WorkRow[],
  places: readonly string[],
): [commandId: string, members: WorkRow[]][] {
  const changedAt = ([lead]: WorkRow[]) => lead?.updatedAt ?? '';
  return grouped(rows, (row) => row.commandId).sort(
    ([one, left], [other, right]) =>
      places.indexOf(one) - places.indexOf(other) ||
      changedAt(right).localeCompare(changedAt(left)),
  );
}
