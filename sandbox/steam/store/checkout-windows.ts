import type { Checkout } from '#engine/kernel/ports.ts';
import type { CheckoutOutcome, CheckoutRequest } from '#shared/engine-process.ts';
import type { SimulatedStore } from './store.ts';

interface CheckoutWindow extends CheckoutRequest {
  /** What the person does with it. */
  end(how: 'approved' | 'declined' | 'closed'): void;
}

/** Stands for the shell and the person before it, where there is no browser. */
export class CheckoutWindows implements Checkout {
  readonly open: CheckoutWindow[] = [];
  onOpen: (window: CheckoutWindow) => void = () => {};

  constructor(private readonly store: SimulatedStore) {}

  approve(request: CheckoutRequest): Promise<CheckoutOutcome> {
    const { store, open } = this;
    const { accountId, txnId, timeoutMs } = request;
    return new Promise((resolve) => {
      const close = (outcome: CheckoutOutcome) => {
        if (open.includes(window)) open.splice(open.indexOf(window), 1);
        resolve(outcome);
      };
      const window: CheckoutWindow = {
        ...request,
        end(kind) {
          if (!open.includes(window)) return;
          const account = store.steam.account(accountId);
          if (kind !== 'closed') store.decide(account, txnId, kind === 'approved');
          close(kind === 'approved' ? { kind, transactionId: txnId } : { kind });
        },
      };
      open.push(window);
      void store.steam.clock.sleep(timeoutMs).then(() => close({ kind: 'timeout' }));
      this.onOpen(window);
    });
  }
}

/** For clients that buy nothing. */
export const noCheckout: Checkout = {
  approve: () => Promise.reject(new Error('Nobody is there to approve a checkout.')),
};
