import { TransferBatches } from '#engine/db/trades/transfer-batches.ts';
import type { TransferState } from '#engine/db/trades/transfers.ts';
import { EngineRig } from '../../engine-rig.ts';
import { steamAccount } from '../accounts.ts';
import { float, STORAGE_UNIT, type SteamItem, steamItem } from '../items.ts';
import type { Offer } from './state.ts';

export const COMMAND = '00000000-0000-4000-8000-000000000001';
export const SKIN = '11';
export const CASES = ['12', '13'];
export const STORED = ['21', '22'];
export const CLEOS = '31';

export const cases = (count: number, firstId: number): SteamItem[] =>
  Array.from({ length: count }, (_, at) => steamItem(String(firstId + at), 4001));

/** Ada and Cleo send to Ben. An item is named by its asset id. */
export class TransferRig extends EngineRig {
  constructor({ ada = [], ben = [] }: { ada?: SteamItem[]; ben?: SteamItem[] } = {}) {
    const paint = { 6: float(44), 7: float(661), 8: float(0.25) };
    const items = [
      steamItem(SKIN, 7, { attributes: paint }),
      ...CASES.map((id) => steamItem(id, 4001)),
      steamItem('20', STORAGE_UNIT),
      ...STORED.map((id) => steamItem(id, 4002, { casketId: '20' })),
    ];
    super([
      steamAccount('ada', 1, { items: [...items, ...ada] }),
      steamAccount('ben', 2, { items: ben }),
      steamAccount('cleo', 3, { items: [steamItem(CLEOS, 4001)] }),
    ]);
  }

  /** Connected, and all is read that a plan goes by. */
  async ready(): Promise<this> {
    await this.connect();
    await this.ask({ type: 'refresh.now', accountIds: this.accountIds });
    await this.refresh();
    return this;
  }

  refresh() {
    const accountIds = ['ada', 'cleo'];
    return this.ask({ type: 'transfer.refresh', destinationAccountId: 'ben', accountIds });
  }

  member(assetId: string) {
    const accountId = assetId === CLEOS ? 'cleo' : 'ada';
    const localId = this.database.itemByAssetId(accountId, assetId)?.local_id ?? COMMAND;
    return { accountId, localId };
  }

  request(assetIds: string[], commandId = COMMAND) {
    const members = assetIds.map((assetId) => this.member(assetId));
    return { commandId, destinationAccountId: 'ben', members };
  }

  submit(assetIds: string[], commandId = COMMAND) {
    return this.ask({ type: 'transfer.submit', ...this.request(assetIds, commandId) });
  }

  cancel() {
    return this.ask({ type: 'transfer.cancel', commandId: COMMAND, accountId: 'ada' });
  }

  async blocked(assetIds: string[]): Promise<string[]> {
    const plan = await this.ask({ type: 'transfer.plan', ...this.request(assetIds) });
    return plan.blocked.map(({ reason }) => reason);
  }

  batch(accountId = 'ada') {
    return new TransferBatches(this.database).batch(COMMAND, accountId);
  }

  async reach(state: TransferState, accountId = 'ada'): Promise<string | null | undefined> {
    await this.until(() => this.batch(accountId)?.state === state).catch(() => {
      throw new Error(`Not ${state}: ${JSON.stringify(this.batch(accountId))}`);
    });
    return this.batch(accountId)?.reason;
  }

  /** Ada's latest offer, as Steam has it. */
  get offer(): Offer {
    const offer = this.world.trades.offers('ada').at(-1);
    if (!offer) throw new Error('Ada has no offer.');
    return offer;
  }

  /** What still waits or is kept for a transfer; nothing once all have ended. */
  leftovers(): unknown[] {
    const open = this.database.raw.prepare(`
      SELECT kind FROM action WHERE state NOT IN ('DONE', 'FAILED')
      UNION ALL SELECT kind FROM work_step WHERE state NOT IN ('DONE', 'FAILED', 'STOPPED')`);
    const reserving = this.accountIds.filter((id) => this.database.reservedMainSlots(id) > 0);
    return [...open.pluck().all(), ...reserving];
  }
}
