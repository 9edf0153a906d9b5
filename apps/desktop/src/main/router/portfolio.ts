/*
 * Passes portfolio reads on to the engine and returns its holdings unchanged. While the settings
 * hold no base currency, it first tries to derive one from those holdings, which may cost a second
 * engine command.
 */
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { currencyById } from '#shared/money/currencies.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function portfolioAnswers({ engineHost, settings }: ShellServices) {
  /** Until the trader chooses a base currency, it is that of their first account with a wallet. */
  async function pinBaseCurrency(holdings: AccountHoldings[]): Promise<void> {
    const currencies = new Map(
      holdings.flatMap(({ accountId, currency }) => (currency ? [[accountId, currency]] : [])),
    );
    if (currencies.size === 0) return;
    const accounts = await engineHost.invoke({ type: 'accounts.list' });
    const first = accounts.find(({ id }) => currencies.has(id));
    // If no listed account has a wallet, the first currency among the holdings is taken instead.
    const currency = first ? currencies.get(first.id) : [...currencies.values()][0];
    const code = currencyById(currency)?.code;
    if (code) settings.pinBaseCurrency(code);
  }

  return {
    'portfolio.read': async (command) => {
      const holdings = await engineHost.invoke(command);
      if (settings.current().currency.base === null) {
        // A failed choice must not fail the read. The base stays null, so the next read tries
        // again.
        await pinBaseCurrency(holdings).catch((error) => {
          console.warn('Could not choose a base currency from the wallets', error);
        });
      }
      return holdings;
    },
  } satisfies Answers;
}
