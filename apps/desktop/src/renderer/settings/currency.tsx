import { useState } from 'react';
import type { CurrencySettings } from '#shared/answers/settings.ts';
import { currencyByCode, STEAM_CURRENCIES } from '#shared/money/currencies.ts';
import { IconButton } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { Caption } from '../kit/marks.tsx';
import { Notice, Panel, PanelHeader } from '../kit/panels.tsx';
import { OutcomeNotice, useTask } from '../kit/task.tsx';
import { Switch } from '../kit/toggles.tsx';
import { chooseBaseCurrency, setAccountPagesInBase, useCurrency } from '../lib/money/currency.ts';
import { SavedSelect } from './saved-select.tsx';

const EXPLANATIONS = {
  base: {
    label: 'About the base currency',
    text: 'The currency your portfolio totals and cross-account figures are shown in. Converted figures are marked ≈ and show the original amount, the rate and its date on hover. This never changes what Steam or CSFloat charge or pay. Default: the wallet currency of the first account you added.',
  },
  pages: {
    label: 'About account pages in the base currency',
    text: "Off: an account's pages show its own currencies. Steam figures are in that account's wallet currency, CSFloat figures are in USD. On: those figures are converted to your base currency as well. Prices you type are always in the account's own currency.",
  },
  conversion: {
    label: 'About conversion',
    text: "Rates come from Kestrova's daily snapshot. Steam converts at its own rate, so a converted figure is approximate. If no rate is available for a currency, that figure stays unconverted and is left out of totals, and the total says so.",
  },
};

const WITHOUT_RATES =
  'No exchange rates have come yet, and nothing can be converted until they do. Totals are in the currency in which Steam tells this computer its prices, account pages in their own.';

type Topic = keyof typeof EXPLANATIONS;

function originOf({ base, baseSource }: CurrencySettings): string {
  if (base === null) {
    return "USD until an account's wallet has been observed; then that wallet's currency, unless you choose one here.";
  }
  const symbol = currencyByCode(base)?.symbol;
  const name = symbol ? `${base} (${symbol})` : base;
  return baseSource === 'chosen'
    ? `${name}, chosen here.`
    : `${name}, from your first account's wallet. Choose another above at any time.`;
}

export function CurrencyPanel() {
  const { settings, base, fx } = useCurrency();
  const [open, setOpen] = useState<Topic | null>(null);
  const task = useTask();
  const save = (write: () => Promise<void>) =>
    task.run(write, { failed: 'The currency setting could not be saved: ' });
  const toggle = (topic: Topic) => (
    <IconButton
      size="sm"
      icon="info"
      label={EXPLANATIONS[topic].label}
      aria-expanded={open === topic}
      onClick={() => setOpen(open === topic ? null : topic)}
    />
  );
  const explanation = (topic: Topic) =>
    open === topic && <Notice title={null}>{EXPLANATIONS[topic].text}</Notice>;

  return (
    <Panel>
      <PanelHeader title="Currency" icon="wallet" />
      <div className="panel-body">
        <div className="setting">
          Base currency
          {toggle('base')}
          <SavedSelect
            label="Base currency"
            value={base}
            disabled={task.busy}
            onSave={(code) => save(() => chooseBaseCurrency(code))}
          >
            {!currencyByCode(base) && <option>{base}</option>}
            {STEAM_CURRENCIES.map(({ code, symbol }) => (
              <option key={code} value={code}>
                {symbol === code ? code : `${code} · ${symbol}`}
              </option>
            ))}
          </SavedSelect>
        </div>
        {explanation('base')}
        <Caption icon="info">{originOf(settings)}</Caption>
        {fx === null && <Caption icon="clock">{WITHOUT_RATES}</Caption>}
        <div className="setting">
          <Switch
            label="Show account pages in base currency"
            checked={settings.showAccountPagesInBase}
            disabled={task.busy}
            onChange={(on) => save(() => setAccountPagesInBase(on))}
          />
          {toggle('pages')}
        </div>
        {explanation('pages')}
        <div className="setting">
          <Icon name="refresh" size={14} />
          How conversion works
          {toggle('conversion')}
        </div>
        {explanation('conversion')}
        <OutcomeNotice outcome={task.outcome} />
      </div>
    </Panel>
  );
}
