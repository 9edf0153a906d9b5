import {
  baseCurrencyOf,
  type CurrencySettings,
  DEFAULT_SETTINGS,
  type DesktopSettings,
} from '#shared/answers/settings.ts';
import type { FxRates } from '#shared/money/amounts.ts';
import { engine, invoke } from '../engine.ts';
import { createStore, useStore } from '../store.ts';

export interface CurrencySnapshot {
  settings: CurrencySettings;
  /** The code of the currency that totals are told in. */
  base: string;
  fx: FxRates | null;
}

const currencyStore = createStore<CurrencySnapshot>({
  settings: DEFAULT_SETTINGS.currency,
  base: baseCurrencyOf(DEFAULT_SETTINGS),
  fx: null,
});

export function useCurrency(): CurrencySnapshot {
  return useStore(currencyStore);
}

/** Reads the base currency and the latest rates; without an answer what is known stays. */
export async function refreshCurrency(): Promise<void> {
  try {
    const [settings, fx] = await Promise.all([engine.settings(), readFx()]);
    publish(settings, fx);
  } catch {
    // Amounts are told in their own currency meanwhile.
  }
}

async function readFx(): Promise<FxRates | null> {
  try {
    return await invoke({ type: 'market.fx' });
  } catch {
    return null;
  }
}

export async function chooseBaseCurrency(code: string): Promise<void> {
  await write({ base: code, baseSource: 'chosen' });
}

export async function setAccountPagesInBase(on: boolean): Promise<void> {
  await write({ showAccountPagesInBase: on });
}

async function write(change: Partial<CurrencySettings>): Promise<void> {
  const currency = { ...currencyStore.read().settings, ...change };
  publish(await invoke({ type: 'settings.currency', currency }));
}

function publish(settings: Pick<DesktopSettings, 'currency'>, fx = currencyStore.read().fx): void {
  currencyStore.publish({ settings: settings.currency, base: baseCurrencyOf(settings), fx });
}
