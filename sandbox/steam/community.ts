import type { SteamAccount } from './accounts.ts';
import type { SteamItem } from './items.ts';

// The Community shows a copy of the game's inventory. Steam renews it only when the account starts or
// stops the game, or has traded.

export function copyForCommunity(account: SteamAccount): void {
  const held = account.items.filter(({ casketId }) => casketId === null);
  account.communityCopy = held.map(({ id }) => id);
}

/** What the Community shows, and what lets itself be offered. */
export function communityItems({ items, communityCopy }: SteamAccount): SteamItem[] {
  if (communityCopy === undefined) return items.filter(({ casketId }) => casketId === null);
  const shown = new Set(communityCopy);
  return items.filter(({ id }) => shown.has(id));
}
