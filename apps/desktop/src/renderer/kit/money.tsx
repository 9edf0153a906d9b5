import { useInBase } from '../lib/money/currency.ts';
import { amountParts, conversionNote, formatAmount, formatConverted } from '../lib/money/format.ts';
import type { Tone } from './marks.tsx';

interface MoneyProps {
  cents: number | null | undefined;
  /** A Steam currency id or a three-letter code. */
  currency: number | string | null | undefined;
  tone?: Tone;
}

/** Stands beside an amount of an account's own money. */
export function InBase({ cents, currency }: Omit<MoneyProps, 'tone'>) {
  const inBase = useInBase(cents, currency);
  return (
    inBase && (
      <small className="in-base" title={conversionNote(inBase)}>
        {formatConverted(inBase)}
      </small>
    )
  );
}

/** A figure of an account's own money, as its venue tells it. */
export function AccountMoney(amount: Omit<MoneyProps, 'tone'>) {
  return (
    <>
      {formatAmount(amount.cents, amount.currency)} <InBase {...amount} />
    </>
  );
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
