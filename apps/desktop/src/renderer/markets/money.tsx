import type { Tone } from '../kit/marks.tsx';
import { amountParts } from '../lib/money/format.ts';

interface MoneyProps {
  cents: number | null | undefined;
  /** A Steam currency id or a three-letter code. */
  currency: number | string | null | undefined;
  tone?: Tone;
}

/** An amount whose currency code steps back behind the digits. */
export function Money({ cents, currency, tone }: MoneyProps) {
  if (cents === null || cents === undefined) return <span className="quiet">—</span>;
  const { amount, code } = amountParts(cents, currency);
  return (
    <span className="money" data-tone={tone}>
      {amount}
      {code && <span className="code"> {code}</span>}
    </span>
  );
}
