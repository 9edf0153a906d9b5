import { type CSSProperties, useState } from 'react';
import { cachedImageUrl } from '#shared/images.ts';
import { avatarHue, initials } from '../lib/words/text.ts';
import type { Tone } from './marks.tsx';
import { useRetry } from './use-retry.ts';

const RETRY_MS = 15_000;
const MOST_RETRIES = 3;

interface AvatarProps {
  name: string;
  size?: number;
  presence?: Extract<Tone, 'live' | 'partial' | 'blocked' | 'offline' | 'connecting'>;
  square?: boolean;
  /** The reference of the account's own picture. */
  photo?: string | null;
}

/** An account's picture, or its initials in the colour that is always its own. */
export function Avatar({ name, size = 32, presence, square = false, photo }: AvatarProps) {
  const url = cachedImageUrl(photo, size >= 34 ? 96 : 64);
  return (
    <span
      className="avatar"
      data-square={square || undefined}
      style={{ '--hue': avatarHue(name), '--size': `${size}px` } as CSSProperties}
      aria-hidden="true"
    >
      {url ? <Photo key={url} url={url} name={name} /> : initials(name)}
      {presence && <i className="dot" data-tone={presence} />}
    </span>
  );
}

function Photo({ url, name }: { url: string; name: string }) {
  const [failed, setFailed] = useState(false);
  const [retries, setRetries] = useState(0);
  useRetry(failed && retries < MOST_RETRIES, RETRY_MS, () => {
    setRetries(retries + 1);
    setFailed(false);
  });
  if (failed) return initials(name);
  return <img src={url} alt="" loading="lazy" onError={() => setFailed(true)} />;
}

interface AvatarStackProps {
  accounts: readonly { name: string; photo?: string | null }[];
  size?: number;
}

const MOST_STACKED = 3;

export function AvatarStack({ accounts, size = 26 }: AvatarStackProps) {
  const others = accounts.length - MOST_STACKED;
  const chip = others > 0 ? `+${others}` : '·';
  return (
    <span className="avatar-stack" aria-hidden="true">
      {accounts.slice(0, MOST_STACKED).map(({ name, photo }) => (
        <Avatar key={name} name={name} photo={photo} size={size} />
      ))}
      {(others > 0 || accounts.length === 0) && (
        <span className="avatar" data-others style={{ '--size': `${size}px` } as CSSProperties}>
          {chip}
        </span>
      )}
    </span>
  );
}
