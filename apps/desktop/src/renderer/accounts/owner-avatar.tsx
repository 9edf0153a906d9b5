import { Avatar } from '../kit/avatar.tsx';
import { type AccountCard, ownerName } from './account-card.ts';

interface OwnerAvatarProps {
  of: { accountId: string };
  accounts: readonly AccountCard[];
  size: number;
}

/** The picture of the account that something belongs to. */
export function OwnerAvatar({ of, accounts, size }: OwnerAvatarProps) {
  const photo = accounts.find(({ accountId }) => accountId === of.accountId)?.avatarRef;
  return <Avatar name={ownerName(of, accounts)} photo={photo} size={size} />;
}
