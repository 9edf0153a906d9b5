import { on, RecordStore } from '#engine/db/store.ts';
import { adoptCommand } from './commands.ts';
import { endHop } from './hop-ends.ts';
import { lone, loneStep } from './lone.ts';
import { mirror, reflectAction, refuse, send } from './mirror.ts';
import {
  attachAction,
  hops,
  hopsOf,
  insertStep,
  openForTarget,
  openSteps,
  openStepsOf,
  setStepState,
  settleStep,
  step,
  stepByAction,
  stepParams,
  steps,
  stepsFor,
  updateStep,
} from './steps.ts';
import { insertTransferDetail, updateTransferDetail } from './transfer-details.ts';

/** The hops of commands, as services hold them. */
export class WorkSteps extends RecordStore {
  readonly adoptCommand = on(this.record, adoptCommand);
  readonly lone = on(this.record, lone);
  readonly loneStep = on(this.record, loneStep);
  readonly insert = on(this.record, insertStep);
  readonly attachAction = on(this.record, attachAction);

  readonly step = on(this.record, step);
  readonly steps = on(this.record, steps);
  readonly byAction = on(this.record, stepByAction);
  readonly stepsFor = on(this.record, stepsFor);
  readonly hops = on(this.record, hops);
  readonly hopsOf = on(this.record, hopsOf);
  readonly open = on(this.record, openSteps);
  readonly openOf = on(this.record, openStepsOf);
  readonly openForTarget = on(this.record, openForTarget);
  readonly params = stepParams;

  readonly update = on(this.record, updateStep);
  readonly setState = on(this.record, setStepState);
  readonly settle = on(this.record, settleStep);
  readonly end = on(this.record, endHop);

  readonly reflectAction = on(this.record, reflectAction);
  readonly mirror = on(this.record, mirror);
  readonly refuse = on(this.record, refuse);
  readonly send = on(this.record, send);

  readonly insertTransferDetail = on(this.record, insertTransferDetail);
  readonly updateTransferDetail = on(this.record, updateTransferDetail);
}
