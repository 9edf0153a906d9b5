import { useState } from 'react';
import type { TransferBlock, TransferPlan } from '#shared/answers/transfers.ts';
import { ownerName } from '../../accounts/account-card.ts';
import { Button } from '../../kit/button.tsx';
import { Field, Select } from '../../kit/fields.tsx';
import { Caption } from '../../kit/marks.tsx';
import { grouped } from '../../lib/grouped.ts';
import { withTimesInZone } from '../../lib/time/format.ts';
import { listed, plural } from '../../lib/words/text.ts';
import type { HoldingRow } from '../holding.ts';
import { SubmitButton, type TabProps } from './controls.tsx';
import {
  barredItems,
  checkTransfer,
  readyPlan,
  submitTransfer,
  type TransferCheck,
  transferRequest,
} from './transfer-check.ts';
import { useCheck } from './use-check.ts';

/** Sends the pick to another of the trader's accounts, once the engine has planned it dry. */
export function TransferDetail({ acting }: TabProps) {
  const { pick, accounts, askMemo } = acting;
  const [round, setRound] = useState(0);
  const sources = pick.accountIds;
  const others = accounts.filter(({ accountId }) => !sources.includes(accountId));
  // The choice outlives the pick, and its account may be among those that send this one.
  const isOffered = others.some(({ accountId }) => accountId === acting.destinationAccount);
  const destinationAccount = isOffered ? acting.destinationAccount : '';
  const transfer = { sources, request: transferRequest(pick.selection, destinationAccount) };
  const check = useCheck(isOffered ? { ...transfer, round } : null, (asked) =>
    checkTransfer(asked, askMemo),
  );
  const answer = check.kind === 'answered' ? check.answer : null;
  const plan = answer && readyPlan(answer);

  function checkAgain(): void {
    askMemo.current = null;
    setRound(round + 1);
  }

  return (
    <>
      <Field label="To account">
        <Select
          label="Destination account"
          value={destinationAccount}
          onChange={acting.onDestinationAccount}
        >
          <option value="">Choose an account…</option>
          {others.map(({ accountId, accountName }) => (
            <option key={accountId} value={accountId}>
              {accountName}
            </option>
          ))}
        </Select>
      </Field>
      {others.length === 0 && (
        <Caption icon="info">
          This selection spans every account. Select again without the one that is to receive it.
        </Caption>
      )}
      {check.kind === 'asking' && (
        <Caption icon="hourglass">
          {sources.length === 1
            ? 'Checking both accounts with Steam…'
            : `Checking ${sources.length + 1} accounts with Steam, one after another…`}
        </Caption>
      )}
      {answer && <Obstacles acting={acting} check={answer} />}
      {plan && plan.leftOut.length > 0 && (
        <Caption icon="info">{leftOutLine(plan, pick.rows)}</Caption>
      )}
      {plan && (
        <Caption icon="check-circle" tone="positive">
          {readyLine(plan)}
        </Caption>
      )}
      {answer && !plan && (
        <Button size="sm" variant="ghost" icon="refresh" onClick={checkAgain}>
          Check again
        </Button>
      )}
      <SubmitButton
        acting={acting}
        tab="TRANSFER"
        count={plan?.quantity}
        blocked={!plan}
        send={() => submitTransfer(transfer, askMemo)}
      />
    </>
  );
}

function readyLine({ quantity, groups, retrievals }: TransferPlan): string {
  const first = retrievals > 0 ? `; ${retrievals} retrieved from storage first` : '';
  return `Ready: ${plural(quantity, 'item')} in ${plural(groups.length, 'offer')}${first}. Each offer is confirmed by the sending account, on its phone or by e-mail. What arrives can't be sold or traded for 7 days.`;
}

/** By name, as far as the names are at hand: a frozen selection has none. */
function leftOutLine({ leftOut }: TransferPlan, rows: readonly HoldingRow[]): string {
  const names = leftOut.flatMap(
    ({ memberId }) => rows.find(({ localId }) => localId === memberId)?.name ?? [],
  );
  const what = names.length > 0 ? names.join(', ') : plural(leftOut.length, 'item');
  return `No longer on the account, and left out: ${what}.`;
}

interface ObstaclesProps extends TabProps {
  check: TransferCheck;
}

/** The items that a reason is about, of several whose names are at hand. */
function itemsNamed(lines: readonly TransferBlock[], rows: readonly HoldingRow[]): string {
  const ids = new Set(lines.map(({ memberId }) => memberId));
  const [first, ...others] = rows.filter(({ localId }) => ids.has(localId));
  if (first === undefined || rows.length === 1) return '';
  return ` (${first.name}${others.length > 0 ? ` and ${others.length} more` : ''})`;
}

function Obstacles({ acting, check: { signedOut, problem, preview } }: ObstaclesProps) {
  const { accounts, pick, leaveOutItems } = acting;
  const barred = preview ? barredItems(preview) : [];
  const names = signedOut.map((accountId) => ownerName({ accountId }, accounts));
  const reasons = grouped(
    preview?.blocked ?? [],
    (line) => `${ownerName(line, accounts)}: ${withTimesInZone(line.reason)}`,
  );
  return (
    <>
      {names.length > 0 && (
        <Caption icon="log-in" tone="warn">
          Sign in to {listed(names)} so Steam can be asked about this transfer.
        </Caption>
      )}
      {problem !== null && (
        <Caption icon="alert-triangle" tone="warn">
          Steam could not be asked: {problem}
        </Caption>
      )}
      {barred.length > 0 && (
        <Caption icon="ban">
          {plural(barred.length, 'item')} can't be transferred.{' '}
          <button type="button" onClick={() => void leaveOutItems(barred)}>
            Leave {barred.length === 1 ? 'it' : 'them'} out
          </button>
        </Caption>
      )}
      {reasons.length > 0 && (
        <ul aria-label="Why this transfer cannot be sent">
          {reasons.map(([reason, lines]) => (
            <li key={reason}>
              <Caption icon="ban">{reason + itemsNamed(lines, pick.rows)}</Caption>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
