/*
 * Passes the trade commands to the engine and adds catalogue names to what comes back. Lists go
 * through changeRows, so an answer without rows neither prepares the catalogue nor starts a
 * look-up.
 */
import { enrichTradeEntry, enrichTradeItem, enrichTradeRow } from '#catalogue/naming/rows.ts';
import type { Answers } from './answers.ts';
import { changeRows } from './rows.ts';
import type { ShellServices } from './services.ts';

export function tradeAnswers({ engineHost, catalogue, lookUpMisses }: ShellServices) {
  return {
    'trades.list': async (command) =>
      changeRows(await engineHost.invoke(command), async (rows) => {
        await catalogue.prepare();
        lookUpMisses();
        return rows.map((row) => enrichTradeRow(catalogue, row));
      }),
    'trades.items': async (command) =>
      changeRows(await engineHost.invoke(command), async (rows) => {
        await catalogue.prepare();
        lookUpMisses();
        return rows.map((row) => enrichTradeItem(catalogue, row));
      }),
    'trades.entry': async (command) => {
      const entry = await engineHost.invoke(command);
      // No entry means nothing to name, so the empty answer is handed on before the catalogue is
      // prepared.
      if (!entry) return entry;
      await catalogue.prepare();
      lookUpMisses();
      return enrichTradeEntry(catalogue, entry);
    },
  } satisfies Answers;
}
