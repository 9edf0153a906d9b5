/*
 * Turns each old selection manifest into a command of kind SELECTION, with its members as draft
 * rows of `command_member`. The manifest's token becomes the command's id, which is how members
 * find their command. Manifests are read in order of creation, and both old tables are dropped
 * once all are converted.
 */
import { parseJson } from '#shared/json.ts';
import { tableExists } from '../tables.ts';
import type { WorkConversion } from './hops.ts';

interface Manifest {
  token: string;
  state: string;
  account_ids_json: string | null;
  filter_json: string | null;
  revision: number;
  created_at: string;
}

interface Selected {
  account_id: string;
  member_id: string;
  stack_key: string | null;
  quantity: number;
  location: string | null;
  casket_id: string | null;
}

/**
 * Members are kept per revision. Only those of the manifest's current revision are carried over,
 * and earlier ones go with the table.
 */
const SELECTED = `
  SELECT * FROM selection_member WHERE token = ? AND revision = ? ORDER BY account_id, member_id
`;

const ADD_MEMBER = `
  INSERT OR IGNORE INTO command_member (
    command_id, account_id, local_id, stack_key, quantity, state, input_json
  )
  VALUES (?, ?, ?, ?, ?, 'DRAFT', ?)
`;

/** Makes each captured selection a draft command. */
export function convertSelectionManifests(work: WorkConversion): void {
  const { raw } = work;
  if (!tableExists(raw, 'selection_manifest')) return;
  const manifests = raw
    .prepare<[], Manifest>('SELECT * FROM selection_manifest ORDER BY created_at, token')
    .all();
  const selected = raw.prepare<[string, number], Selected>(SELECTED);
  const addMember = raw.prepare(ADD_MEMBER);
  for (const manifest of manifests) {
    const { token, state, revision } = manifest;
    // A released selection becomes STOPPED with a reason, and every other state becomes DRAFT. The
    // old state DRAFT lives on as `preparing` = 1, so a selection in any other state is a draft
    // command with `preparing` = 0.
    const isReleased = state === 'RELEASED';
    work.addCommand({
      id: token,
      kind: 'SELECTION',
      createdAt: manifest.created_at,
      state: isReleased ? 'STOPPED' : 'DRAFT',
      ...(isReleased && { rejectReason: 'Selection released' }),
      preparing: state === 'DRAFT' ? 1 : 0,
      revision,
      filter: JSON.stringify({
        accountIds: parseJson(manifest.account_ids_json) ?? [],
        filter: parseJson(manifest.filter_json) ?? {},
      }),
    });
    for (const member of selected.all(token, revision)) {
      const { account_id, member_id, stack_key, quantity, location, casket_id } = member;
      // The input names a member by its stack key if it has one, and otherwise by its own id. The
      // `local_id` column gets the member id in both cases.
      const named = stack_key === null ? { localId: member_id } : { stackKey: stack_key };
      const input = { accountId: account_id, ...named, quantity, location, casketId: casket_id };
      addMember.run(token, account_id, member_id, stack_key, quantity, JSON.stringify(input));
    }
  }
  raw.exec('DROP TABLE selection_member');
  raw.exec('DROP TABLE selection_manifest');
}
