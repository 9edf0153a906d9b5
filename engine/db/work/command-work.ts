import { on, RecordStore } from '#engine/db/store.ts';
import { actionOfHop } from './actions.ts';
import { endBySale, followAction, soldUnder, stopCommand } from './chain-ends.ts';
import { draftAccounts, endCapture } from './drafts.ts';
import {
  endPreparedMembers,
  finishCommand,
  memberProgress,
  preparedMembers,
  refusedMembers,
  rejectMember,
} from './members.ts';
import {
  absentActionsOfStage,
  advanceableCommands,
  hasMoveHop,
  laggingHops,
  membersOfStage,
  openStage,
  resumableCommands,
  storesOnTheirWay,
  unitsOfStage,
} from './stages.ts';
import { takeApart } from './take-apart.ts';

/** The members and stages of commands, as the command service holds them. */
export class CommandWork extends RecordStore {
  readonly accounts = on(this.record, draftAccounts);
  readonly endPreparation = on(this.record, endCapture);
  readonly preparedMembers = on(this.record, preparedMembers);
  readonly endPreparedMembers = on(this.record, endPreparedMembers);
  readonly rejectMember = on(this.record, rejectMember);
  readonly refused = on(this.record, refusedMembers);
  readonly storesOnTheirWay = on(this.record, storesOnTheirWay);
  readonly progress = on(this.record, memberProgress);

  readonly openStage = on(this.record, openStage);
  readonly membersOfStage = on(this.record, membersOfStage);
  readonly unitsOfStage = on(this.record, unitsOfStage);
  readonly absentActionsOfStage = on(this.record, absentActionsOfStage);
  readonly hasMoveHop = on(this.record, hasMoveHop);
  readonly advanceable = on(this.record, advanceableCommands);
  readonly resumable = on(this.record, resumableCommands);

  readonly actionOf = on(this.record, actionOfHop);
  readonly laggingHops = on(this.record, laggingHops);
  readonly follow = on(this.record, followAction);
  readonly soldUnder = on(this.record, soldUnder);
  readonly endBySale = on(this.record, endBySale);
  readonly takeApart = on(this.record, takeApart);
  readonly stop = on(this.record, stopCommand);
  readonly finish = on(this.record, finishCommand);
}
