/** A selection that the engine holds, so that a later change of the inventory does not add to it. */
export interface SelectionStatus {
  token: string;
  revision: number;
  state: 'DRAFT' | 'COMPLETE' | 'RELEASED';
  counts: { handles: number; quantity: number };
}
