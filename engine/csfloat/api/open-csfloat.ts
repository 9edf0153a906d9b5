import type { Clock } from '#engine/kernel/clock.ts';
import type { CsfloatPorts, Vault } from '#engine/kernel/ports.ts';
import type { SendWeb } from '#engine/kernel/web.ts';
import {
  askWithStoredKey,
  csfloatAccountClient,
  csfloatBuyOrdersClient,
  csfloatInventoryClient,
  csfloatListingsClient,
  csfloatTradesClient,
} from './clients.ts';
import { CsfloatTransport } from './transport.ts';

/** CSFloat's clients, over one transport and so within one set of limits. */
export function openCsfloat(vault: Vault, clock: Clock, send: SendWeb): CsfloatPorts {
  const transport = new CsfloatTransport(send, clock);
  const ask = askWithStoredKey(vault, transport);
  return {
    account: csfloatAccountClient(ask, transport),
    listings: csfloatListingsClient(ask),
    buyOrders: csfloatBuyOrdersClient(ask),
    inventory: csfloatInventoryClient(ask),
    trades: csfloatTradesClient(ask),
    vault,
  };
}
