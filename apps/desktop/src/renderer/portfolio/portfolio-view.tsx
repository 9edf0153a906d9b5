import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import type { PortfolioValuation, WalletFigure } from '#shared/answers/valuation.ts';
import { CSFLOAT_CURRENCY, currencyById } from '#shared/money/currencies.ts';
import { isUnread } from '../accounts/seen-count.ts';
import { Button } from '../kit/button.tsx';
import { formatAmount } from '../lib/money/format.ts';
import { freshness } from '../lib/time/format.ts';
import { plural } from '../lib/words/text.ts';
import { type CardLine, FigureCard, ValueLine } from './figure-card.tsx';
import { quantity, shown } from './figures.ts';
import { type HoldingsTotals, oldest } from './totals.ts';
import { WalletCard } from './wallet-card.tsx';

interface PortfolioViewProps {
  holdings: readonly AccountHoldings[];
  totals: HoldingsTotals;
  valuation: PortfolioValuation | null;
  now: number;
  onConnectCsfloat: (accountId: string) => void;
}

/** The currency that all Steam wallets share, if they do. */
function sharedCurrency(holdings: readonly AccountHoldings[]): number | null {
  const [only, ...others] = new Set(holdings.flatMap(({ currency }) => currency ?? []));
  return others.length === 0 ? (only ?? null) : null;
}

/** An answer from before a wallet was read would tell its money as nothing. */
function isBehind({ observed }: PortfolioValuation, holdings: readonly AccountHoldings[]): boolean {
  const read = holdings.flatMap((row) => [row.currency, row.csfloatWallet?.currency]);
  return read
    .flatMap((currency) => currencyById(currency)?.code ?? [])
    .some((code) => !observed.some(({ currency }) => currency === code));
}

/** The money that the venues have shown: wallets, listings and buy orders. */
export function PortfolioView({ holdings, totals, now, ...props }: PortfolioViewProps) {
  if (holdings.length === 0) return null;
  const valuation = props.valuation && isBehind(props.valuation, holdings) ? null : props.valuation;
  const { counts, csfloat, accounts } = totals;
  const steamHome = sharedCurrency(holdings) ?? valuation?.base ?? null;
  const figure = (key: WalletFigure, home = steamHome) =>
    valuation && shown(quantity(valuation, key), home);
  const inBase = (key: WalletFigure) => valuation?.observedInBase[key].cents ?? null;
  // Listings and orders are in their wallet's currency. Before it is known they are not worth zero.
  const isUntold = holdings.some(
    (row) =>
      row.currency === null &&
      row.listedReceiveCents + row.onHoldReceiveCents + row.buyOrderOpenCents > 0,
  );
  // Nor are those of a market that nobody has looked at.
  const seen = counts.listingsActive + counts.buyOrdersActive;
  const isMarketUnread = holdings.every(({ market }) => isUnread(seen, market));
  const marketHome = isUntold || isMarketUnread ? null : steamHome;
  const count = (told: string) => (isMarketUnread ? 'not read yet' : told);
  // A wallet without a rate has no sum in the base currency, and holds money for orders all the same.
  const isReserved = valuation?.observed.some(({ reserved }) => reserved.cents !== 0);
  const [reserved, live, onHold] = [figure('reserved'), figure('listed'), figure('onHold')];
  const listingLines: (CardLine | false)[] =
    live && onHold && counts.listingsOnHold > 0
      ? [
          { label: `Live · ${counts.listingsActive}`, value: live },
          {
            label: `On hold · ${counts.listingsOnHold}`,
            value: onHold,
            tip: 'Listings Steam is holding before they go live.',
          },
        ]
      : [{ label: 'Listings', value: count(counts.listingsActive.toLocaleString()) }];
  listingLines.push(
    counts.listingsAwaitingConfirmation > 0 && {
      label: 'Waiting for you to confirm',
      value: counts.listingsAwaitingConfirmation.toLocaleString(),
      tip: 'Not for sale before you confirm them in the Steam app, or by e-mail. The items count as listed.',
    },
  );
  const boughtCents = holdings.reduce(
    (sum, { csfloatWallet }) => sum + (csfloatWallet?.boughtCents ?? 0),
    0,
  );
  const [only] = holdings.length === 1 ? holdings : [];
  const keys =
    accounts > 1 ? ` A key is connected on ${csfloat.accounts} of ${accounts} accounts.` : '';

  return (
    <div className="money-cards">
      <WalletCard
        venue="steam"
        title="Steam wallet"
        available={figure('steam')}
        pending={figure('steamPending')}
        share={{ spendable: inBase('steam'), pending: inBase('steamPending') }}
        age={freshness(oldest(holdings.map(({ wallet }) => wallet?.observedAt)), now)}
        known={holdings.some(({ wallet }) => wallet !== null)}
        unknown={holdings.every((row) => row.lacksWallet) ? 'No Steam wallet' : 'Not read yet'}
        tip="Spendable is what the wallet can pay with now. Pending is money Steam shows in the wallet but has not released yet."
        pendingTip="In the wallet, not yet spendable. Steam releases it on its own schedule."
        extra={
          isReserved &&
          reserved && (
            <ValueLine
              label="Held for this app's orders"
              value={reserved}
              tip="Committed by buy orders this app placed that Steam has not shown back yet. Still part of the balance above."
            />
          )
        }
      />
      <WalletCard
        venue="csfloat"
        title="CSFloat balance"
        available={figure('csfloat', CSFLOAT_CURRENCY)}
        pending={figure('csfloatPending', CSFLOAT_CURRENCY)}
        share={{ spendable: inBase('csfloat'), pending: inBase('csfloatPending') }}
        age={freshness(csfloat.observedAt, now)}
        known={csfloat.accounts > 0}
        unknown={
          accounts === 1 ? 'No CSFloat key connected' : 'No account has a CSFloat key connected'
        }
        remedy={
          only && (
            <Button size="sm" icon="link" onClick={() => props.onConnectCsfloat(only.accountId)}>
              Connect CSFloat
            </Button>
          )
        }
        tip={`Spendable is what CSFloat lets the account buy with now. Pending is sale money CSFloat is still holding.${keys}`}
        pendingTip="Proceeds from sales CSFloat has not released yet, and what was paid for items that are on their way. It cannot pay for a buy order."
        extra={
          boughtCents > 0 && (
            <ValueLine
              label="Bought, on its way"
              value={formatAmount(boughtCents, CSFLOAT_CURRENCY)}
              tip="Paid for items whose sellers have yet to send them. Part of what is pending above."
            />
          )
        }
      />
      <FigureCard
        index={0}
        title="Listed"
        icon="tag"
        hue="listed"
        tip="What you receive when these sell; the buyer pays Steam's fee on top. The items are still counted in inventory, so this is never added to the total."
        value={figure('listings', marketHome)}
        lines={listingLines}
      />
      <FigureCard
        index={1}
        title="Buy orders"
        icon="shopping-cart"
        hue="wallet"
        tip="What open Steam buy orders would spend. Steam keeps it inside the wallet balance, so it is never added to anything."
        value={figure('buyOrders', marketHome)}
        lines={[
          { label: 'Steam', value: count(plural(counts.buyOrdersActive, 'order')) },
          counts.csfloatBuyOrdersActive > 0 && {
            label: 'CSFloat',
            value: plural(counts.csfloatBuyOrdersActive, 'order'),
          },
        ]}
      />
    </div>
  );
}
