import {
  baseCurrencyOf,
  type CurrencySettings,
  DEFAULT_SETTINGS,
  type DesktopSettings,
} from '#shared/answers/settings.ts';
import { type Conversion, convert, type FxRates } from '#shared/money/amounts.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { engine, onChange } from '../engine.ts';
import { createStore, useStore } from '../store.ts';
import { Turns } from '../turns.ts';

interface CurrencySnapshot {
  settings: CurrencySettings;
  /** The code of the currency that totals are told in. */
  base: string;
  fx: FxRates | null;
}

export const currencyStore = createStore<CurrencySnapshot>({
  settings: DEFAULT_SETTINGS.currency,
  base: baseCurrencyOf(DEFAULT_SETTINGS),
  fx: null,
});

const turns = new Turns();

export function useCurrency(): CurrencySnapshot {
  return useStore(currencyStore);
}

/** What an account's money is in the base currency, where the trader wants to see that as well. */
export function useInBase(
  cents: number | null | undefined,
  currency: number | string | null | undefined,
): Conversion | null {
  const { settings, base, fx } = useCurrency();
  const code = currencyCodeOf(currency);
  if (!settings.showAccountPagesInBase || typeof cents !== 'number' || code === base) return null;
  return convert(cents, code, base, fx);
}

/** Reads the base currency and the latest rates; without an answer what is known stays. */
export async function refreshCurrency(): Promise<void> {
  const turn = turns.next();
  try {
    const [settings, fx] = await Promise.all([engine.settings(), readFx()]);
    if (turns.take(turn)) publish(settings, fx);
  } catch {
    // Amounts are told in their own currency meanwhile.
  }
}

/** Ends with the first read, which the window waits for before it draws. */
export function startCurrency(): Promise<void> {
  // At a first start the rates come after the window, and nobody else tells of them.
  onChange(['market'], () => {
    if (currencyStore.read().fx === null) void refreshCurrency();
  });
  return refreshCurrency();
}

function readFx(): Promise<FxRates | null> {
  return engine.marketFx().catch(() => null);
}

export async function chooseBaseCurrency(code: string): Promise<void> {
  await write({ base: code, baseSource: 'chosen' });
}

export async function setAccountPagesInBase(on: boolean): Promise<void> {
  await write({ showAccountPagesInBase: on });
}

async function write(change: Partial<CurrencySettings>): Promise<void> {
  const currency = { ...currencyStore.read().settings, ...change };
  const stored = await engine.writeCurrency(currency);
  // Reads that are still on their way were asked before this choice was stored.
  turns.take(turns.next());
  publish(stored);
}

function publish(settings: Pick<DesktopSettings, 'currency'>, fx = currencyStore.read().fx): void {
  const next = { settings: settings.currency, base: baseCurrencyOf(settings), fx };
  // It is read with each news of an account, and every amount on the page would be drawn anew.
  if (JSON.stringify(next) !== JSON.stringify(currencyStore.read())) currencyStore.publish(next);
}
