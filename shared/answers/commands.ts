import type { WorkState } from './work.ts';

/** A command as the record has it. */
export interface CommandAnswer {
  id: string;
  kind: string;
  state: string;
  reject_reason: string | null;
  created_at: string;
}

/** A member that was left out of a command, because its item was not free for it. */
export interface RefusedMember {
  accountId: string;
  localId: string;
  /** The units of a stack. An older engine host does not say. */
  quantity?: number;
  reason: string;
}

export interface SubmitAnswer extends CommandAnswer {
  /** Only where it was asked to refuse members one by one. */
  refused?: RefusedMember[];
}

/** How far a command has come. */
export interface CommandProgress {
  commandId: string;
  state: string;
  /** The units of all members that are proven to be done. */
  observedCompleted: number;
  /** Those that it was not taken on for. An older engine host does not say. */
  refused?: RefusedMember[];
  /** The first hundred. */
  members: { accountId: string; memberId: string; state: WorkState; quantity: number }[];
}

/** A promise made of an item, which storing it would break. */
export type StoreClaim = 'csfloat-listed' | 'csfloat-owed' | 'trade-pledged';

/** What stands in the way of storing a selection. */
export interface StorePrecheck {
  asked: number;
  /** These cannot be stored. */
  leaveOut: { accountId: string; localId: string; reason: string }[];
  /** These can, with the person's consent: one line for each claim. */
  decide: { accountId: string; localId: string; reason: string; claim: StoreClaim }[];
  /** When the reads behind the answer ended. */
  asOf: { accountId: string; surface: string; finishedAt: string | null }[];
  room: { accountId: string; casketId: string; label: string | null; room: number }[];
  /** The accounts that are not connected to the game. */
  gcDown: string[];
}
