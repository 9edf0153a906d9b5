import { useState } from 'react';
import { ownerName } from '../../accounts/account-card.ts';
import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { invoke } from '../../lib/engine.ts';
import { plural } from '../../lib/words/text.ts';
import { reasonAgainst } from '../actions.ts';
import { EMPTY_SELECTION, type InventorySelection } from '../selection.ts';
import { buildCommand } from '../submit.ts';
import { type TabProps, UnitPickers } from './controls.tsx';
import {
  claimLines,
  excludeFrom,
  leftOutTitle,
  type Member,
  memberKey,
  type StoreWay,
  storeWay,
} from './store-plan.ts';
import type { Acting } from './use-acting.ts';
import { useCheck } from './use-check.ts';

/** Stores what can be stored, once the engine has said what that would break. */
export function StoreDetail({ acting }: TabProps) {
  const { pick, judged, accounts, destinations, unitMissing, submitting } = acting;
  const { manifest } = pick.selection;
  const [busy, ...othersBusy] = acting.storeBusy;
  const [pressed, setPressed] = useState<'leave' | 'anyway' | null>(null);
  const [round, setRound] = useState(0);
  const members = judged
    .filter(({ verdict }) => verdict.allowed.includes('STORE'))
    .map(({ row: { accountId, localId } }) => ({ accountId, localId }));
  const named = manifest ? { manifestToken: manifest.token } : { members };
  // Whoever is told to connect CS2, and does, is not left with the old answer.
  const inGame = pick.accountIds.filter((id) =>
    acting.connections.some(({ accountId, gc }) => accountId === id && gc.state === 'CONNECTED'),
  );
  const request = { ...named, destinations };
  const question = { request, revision: manifest?.revision, inGame, round };
  const check = useCheck(unitMissing ? null : question, () =>
    invoke({ type: 'store.precheck', ...request }),
  );
  const answer = check.kind === 'answered' ? check.answer : null;
  const ways = answer && {
    leave: storeWay(answer, manifest ? null : members, 'leave'),
    anyway: storeWay(answer, manifest ? null : members, 'anyway'),
  };
  const leftOut = [
    ...judged.flatMap(({ verdict }) => reasonAgainst(verdict, 'STORE') ?? []),
    ...(answer?.leaveOut.map(({ reason }) => reason) ?? []),
  ];
  const gcDown = answer?.gcDown.map((accountId) => ownerName({ accountId }, accounts)) ?? [];
  const base = ways?.anyway.count ?? manifest?.counts.handles ?? members.length;
  const flagged = base - (ways?.leave.count ?? base);

  function sending(choice: 'leave' | 'anyway') {
    const way = ways?.[choice];
    const isOff = busy !== undefined || submitting !== null;
    return {
      icon: 'archive' as const,
      loading: submitting === 'STORE' && pressed === choice,
      disabled: isOff || !way || way.count === 0 || way.roomProblems.length > 0,
      onClick() {
        if (!way) return;
        setPressed(choice);
        void acting.submit('STORE', way.count, () => store(acting, members, way));
      },
    };
  }

  const some = `${plural(flagged, 'item')} of ${base}`;
  return (
    <>
      <UnitPickers acting={acting} />
      {leftOut.length > 0 && (
        <Caption icon="info" title={leftOutTitle(leftOut)}>
          {plural(leftOut.length, 'item')} will be left out
        </Caption>
      )}
      {busy && acting.storeBusy.length < judged.length && (
        <div className="action-blockers">
          <Caption icon="hourglass">
            {`Busy: ${busy.name}${othersBusy.length > 0 ? ` and ${othersBusy.length} more` : ''}. `}
            <button type="button" onClick={acting.leaveOutStoreBusy}>
              Leave {othersBusy.length > 0 ? 'them' : 'it'} out
            </button>
          </Caption>
        </div>
      )}
      {[
        ...(gcDown.length > 0
          ? [`CS2 is not connected for ${gcDown.join(', ')}. Connect it to store its items.`]
          : []),
        ...(ways?.leave.roomProblems ?? []),
        ...(check.kind === 'failed' ? [`Could not check this selection: ${check.reason}`] : []),
      ].map((warning) => (
        <Caption key={warning} icon="alert-triangle" tone="warn">
          {warning}
        </Caption>
      ))}
      {check.kind === 'failed' && (
        <Button size="sm" variant="ghost" icon="refresh" onClick={() => setRound(round + 1)}>
          Check again
        </Button>
      )}
      {check.kind === 'asking' && <Caption icon="hourglass">Checking the selection…</Caption>}
      {answer && flagged > 0 ? (
        <fieldset aria-label={`${some} need a decision`}>
          <Caption icon="alert-triangle" tone="warn">
            {some} {flagged === 1 ? 'needs' : 'need'} a decision
          </Caption>
          {claimLines(answer).map(({ text, title }) => (
            <Caption key={text} icon="info" title={title}>
              {text}
            </Caption>
          ))}
          <div className="choices">
            <Button variant="primary" {...sending('leave')}>
              Leave them out and store {plural(base - flagged, 'item')}
            </Button>
            <Button {...sending('anyway')}>Store all {plural(base, 'item')} anyway</Button>
          </div>
        </fieldset>
      ) : (
        <Button variant="primary" {...sending('leave')}>
          Store {plural(base, 'item')}
        </Button>
      )}
    </>
  );
}

async function store(acting: Acting, members: readonly Member[], way: StoreWay) {
  const { pick, destinations } = acting;
  const send = (selection: InventorySelection) =>
    invoke(
      buildCommand('STORE', selection, { destinations, priceCents: null, consent: way.consent }),
    );
  const { rows, manifest } = pick.selection;
  if (!manifest) {
    const stored = new Set(members.map(memberKey));
    for (const member of way.dropped) stored.delete(memberKey(member));
    return send({ rows: new Map([...rows].filter(([, { row }]) => stored.has(memberKey(row)))) });
  }
  let current = manifest;
  try {
    await excludeFrom(manifest, way.dropped, (revised) => {
      current = revised;
    });
    return await send({ ...EMPTY_SELECTION, manifest: current });
  } catch (error) {
    // Under its old revision the set could never be sent again.
    if (current !== manifest) acting.onNarrowed({ ...EMPTY_SELECTION, manifest: current });
    throw error;
  }
}
