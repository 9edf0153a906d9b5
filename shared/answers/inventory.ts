/** One unit, or one stack of units that stand in for one another. */
export interface InventoryRow {
  accountId: string;
  /** The unit's local id; pages are ordered and resumed by it. */
  rowKey: string;
  localId: string;
  unitKind: 'individual' | 'fungible';
  location: 'MAIN' | 'CASKET';
  casketId: string | null;
  quantity: number;
  defIndex: number;
  quality: number;
  paintIndex: number | null;
  paintWear: number | null;
  paintSeed: number | null;
  tradableAfter: string | null;
  tradeProtectedUntil: string | null;
  matchKey: string;
  assetId: string | null;
  steamListed: 0 | 1;
  csfloatListed: 0 | 1;
  /** What Steam Community says of the asset; null when it has not said. */
  marketable: 0 | 1 | null;
  cannotTrade: 0 | 1;
}
