/*
 * Table tests for both directions of the vocabulary: the exact sentence a command gets back, or
 * null when it is accepted, and the cutting down of an answer. Neither needs a running host.
 */
import { expect, test } from 'vitest';
import { complaintAbout, inVocabulary } from './vocabulary.ts';

const accountIds = ['finn'];
const item = { accountId: 'finn', localId: 'knife' };
/**
 * Accepted as it stands, since `members` may be left out, so in the cases that spread it only the
 * added fields decide.
 */
const list = { type: 'command.submit', commandId: 'one', kind: 'LIST' };

test.each<[string | null, object]>([
  [
    null,
    { ...list, members: [{ ...item, priceReceiveCents: 100 }], destinations: { finn: 'unit' } },
  ],
  [
    'command.submit.members.currency is unknown',
    { ...list, members: [item, { ...item, currency: 1 }] },
  ],
  ['command.submit.kind is missing', { type: 'command.submit', commandId: 'one' }],
  ['ledger.page.direction is unknown', { type: 'ledger.page', accountIds, direction: 'desc' }],
  ['inventory.page.pageSize is above 250', { type: 'inventory.page', accountIds, pageSize: 251 }],
  [
    'inventory.groups.filter.wearBands is above 64',
    {
      type: 'inventory.groups',
      accountIds,
      filter: { wearBands: Array(65).fill({ matchKeys: ['7:282:4:'], minWear: 0, maxWear: 1 }) },
    },
  ],
  ['vault.giveUp is no command', { type: 'vault.giveUp' }],
])('the host says %s', (complaint, command) => {
  expect(complaintAbout(command)).toBe(complaint);
});

test('an answer keeps only the fields that every host has, at any depth', () => {
  // `fee` survives because anything below `flags` is let through, while `since` is dropped from
  // `stall`, whose names are written out.
  const flags = { away: true, fee: { percent: 2 } };
  const stall = { away: true, public: null };
  const answer = { status: 'CONNECTED', openSales: [], flags, stall: { ...stall, since: 'noon' } };
  expect(inVocabulary('marketplace.status', answer)).toEqual({ status: 'CONNECTED', flags, stall });
});
