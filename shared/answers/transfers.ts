/** Why an item, or all of an account, cannot go. */
export interface TransferBlock {
  accountId: string;
  /** The item, or one word for what the account lacks: "hold", "capacity", "link". */
  memberId: string;
  reason: string;
}

/** How a selection would reach its destination. Each group becomes one trade offer. */
export interface TransferPlan<Group = { accountId: string; quantity: number }> {
  destinationAccountId: string;
  groups: Group[];
  blocked: TransferBlock[];
  /** The items that are gone. The others go without them. */
  leftOut: TransferBlock[];
  /** The units that would move, and how many of them must first come out of storage. */
  quantity: number;
  retrievals: number;
}
