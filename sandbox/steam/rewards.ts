import type { SteamAccount } from './accounts.ts';
import { rifle, type SteamItem, steamItem, uint32 } from './items.ts';

const FRACTURE_CASE = 4698;
const REWARD_STATUS = 277;
const IS_RENTAL = 297;
const RENTED_UNTIL = 183;
const FIRST_ID = 73_000_000_000;
const TO_CHOOSE_FROM = 4;

/**
 * What the coordinator lists among an account's own items though no inventory shows it: the weekly rewards
 * that its player may choose from, or did not choose, and a skin that he has rented.
 */
export function listedBesideOwned(account: SteamAccount): SteamItem[] {
  const rental = rifle(idOf(account, 0));
  Object.assign(rental.attributes, { [IS_RENTAL]: uint32(1), [RENTED_UNTIL]: uint32(2 ** 31) });
  return [...rewardsOf(account), rental];
}

function rewardsOf(account: SteamAccount): SteamItem[] {
  const { rewardsTaken = 0 } = account;
  return Array.from({ length: TO_CHOOSE_FROM }, (_, index) => {
    const number = 1 + rewardsTaken + index;
    const id = idOf(account, number);
    const reward = number % 2 === 0 ? rifle(id) : steamItem(id, FRACTURE_CASE);
    reward.attributes[REWARD_STATUS] = uint32(1);
    return reward;
  });
}

/** Makes a reward the account's own, and puts another in its place. */
export function takeReward(account: SteamAccount): SteamItem {
  const [reward] = rewardsOf(account);
  if (!reward) throw new Error(`${account.accountName} has no reward to choose.`);
  delete reward.attributes[REWARD_STATUS];
  account.rewardsTaken = (account.rewardsTaken ?? 0) + 1;
  account.items.push(reward);
  return reward;
}

function idOf({ steamId64 }: SteamAccount, number: number): string {
  return String(FIRST_ID + (Number(steamId64.slice(-4)) % 1000) * 1_000_000 + number);
}
