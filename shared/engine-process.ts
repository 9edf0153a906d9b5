/** How a Steam checkout page ended. */
export type CheckoutOutcome =
  | { kind: 'approved'; transactionId: string }
  | { kind: 'declined' }
  | { kind: 'closed' }
  | { kind: 'timeout' };
