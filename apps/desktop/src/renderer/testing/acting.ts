import type { StandInAnswers } from './stand-in.ts';

export const admitted = (id: string, kind: string) => ({
  id,
  kind,
  state: 'RUNNING',
  reject_reason: null,
  created_at: new Date().toISOString(),
});

/** An engine that takes every command on holdings; these items are pledged to a trade offer. */
export function engineActing(pledged: readonly string[] = []): StandInAnswers {
  return {
    'command.submit': ({ commandId, kind }) => admitted(commandId, kind),
    'store.precheck': ({ members = [] }) => ({
      asked: members.length,
      leaveOut: [],
      decide: members
        .filter(({ localId }) => pledged.includes(localId))
        .map((member) => ({ ...member, reason: 'in trade offer 7', claim: 'trade-pledged' })),
      asOf: [],
      room: [],
      gcDown: [],
    }),
    'transfer.refresh': () => undefined,
    'transfer.plan': ({ destinationAccountId, members = [] }) => ({
      destinationAccountId,
      groups: [{ accountId: members[0]?.accountId ?? '', quantity: members.length }],
      blocked: [],
      leftOut: [],
      // Those of a frozen selection are not named.
      quantity: members.length || 5000,
      retrievals: members.filter(({ casketId }) => casketId).length,
    }),
    'transfer.submit': ({ commandId }) => admitted(commandId, 'TRANSFER'),
  };
}
