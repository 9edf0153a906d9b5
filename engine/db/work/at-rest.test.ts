import { expect, test } from 'vitest';
import type { StepKind } from '../schema/alphabets.ts';
import { openTestRecord, putAccount, putItem } from '../testing.ts';
import { setActionState } from './actions.ts';
import { isAtRest } from './at-rest.ts';
import { setStepState } from './steps.ts';
import { putAction, putChain, putTransferDetail, sendAction } from './testing.ts';

const MINUTE_MS = 60_000;

function openRecord(kind: StepKind) {
  const record = openTestRecord();
  for (const accountId of ['anna', 'ben']) putAccount(record, accountId);
  putItem(record, 'anna', 'ak');
  const atRest = () => ['anna', 'ben'].filter((accountId) => isAtRest(record, accountId));
  expect(atRest()).toEqual(['anna', 'ben']);
  const [hop] = putChain(record, 'c1', 'ak', [kind]);
  return { record, hop: hop!, atRest };
}

test('an account rests a minute after its work has ended, and a stopped change that is out has not', () => {
  const { record, hop, atRest } = openRecord('LIST');
  expect(atRest()).toEqual(['ben']);
  const { id } = sendAction(record, putAction(record, hop, 'CREATE_SELL_LISTING'));
  setStepState(record, hop.id, 'STOPPED', record.now());
  record.clock.forward(2 * MINUTE_MS);
  expect(atRest()).toEqual(['ben']);

  setActionState(record, id, 'FAILED', record.now());
  setStepState(record, hop.id, 'FAILED', record.now());
  record.clock.forward(MINUTE_MS);
  expect(atRest()).toEqual(['ben']);
  record.clock.forward(1);
  expect(atRest()).toEqual(['anna', 'ben']);
});

test('an account that is to receive a transfer does not rest', () => {
  const { record, hop, atRest } = openRecord('SEND');
  putTransferDetail(record, hop.id);
  expect(atRest()).toEqual([]);
});
