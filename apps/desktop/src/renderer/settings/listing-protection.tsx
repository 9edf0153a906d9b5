import { useEffect, useState } from 'react';
import { Panel } from '../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../kit/task.tsx';
import { Switch } from '../kit/toggles.tsx';
import { engine } from '../lib/engine.ts';

const HINT = 'Refuses to list the same item on Steam and CSFloat at once.';

/** The engine has one policy for all accounts, and tells it with the overview of any. */
async function readProtection(accountId: string): Promise<boolean> {
  return (await engine.csfloatOverview(accountId)).policy.preventDuplicates;
}

export function ListingProtection({ accountId, remote }: { accountId?: string; remote: boolean }) {
  return (
    <Panel className="panel-body">
      {accountId === undefined ? (
        <p className="hint">Add a Steam account to change this.</p>
      ) : (
        <ProtectionSwitch key={accountId} accountId={accountId} remote={remote} />
      )}
    </Panel>
  );
}

function ProtectionSwitch({ accountId, remote }: { accountId: string; remote: boolean }) {
  const [protection, setProtection] = useState<boolean | null>(null);
  const { busy, outcome, say, run } = useTask();

  useEffect(() => {
    readProtection(accountId).then(setProtection, (error) => say(failure(error)));
  }, [accountId, say]);

  async function change(enabled: boolean) {
    await engine.csfloatProtection(enabled);
    const isOn = await readProtection(accountId);
    setProtection(isOn);
    const text = isOn
      ? 'Double-listing protection is on for every account'
      : 'Double-listing protection is off: the same item may be advertised on two venues';
    say({ tone: 'success', text });
  }

  return (
    <>
      <Switch
        label="Protect against double listing"
        hint={remote ? `Set on the engine host. ${HINT}` : HINT}
        checked={protection === true}
        disabled={busy || protection === null || remote}
        onChange={(enabled) => run(() => change(enabled))}
      />
      <OutcomeNotice outcome={outcome} />
    </>
  );
}
