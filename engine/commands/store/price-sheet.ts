import { storePriceSheetSurface as surface } from '#engine/db/purchases/sheet.ts';
import type { StorePurchaseStore } from '#engine/db/purchases/store-purchases.ts';
import type { ObservationInput } from '#engine/db/reads/observations.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import { currencyById } from '#shared/money/currencies.ts';
import { noteOddAnswer } from '#shared/venues/odd-answers.ts';
import { type PriceSheetAnswer, StoreSheetError } from '#shared/venues/steam-store.ts';

type Found = Pick<ObservationInput, 'complete' | 'totalExpected' | 'error'>;

/** Reads the account's price sheet and answers the observation. A failure leaves one too. */
export async function syncPriceSheet(
  { database, ports, signals, now }: EngineContext,
  store: StorePurchaseStore,
  accountId: string,
): Promise<number> {
  const startedAt = now();
  const observe = (found: Found, keep: (observationId: number) => void) => {
    const observationId = database.transaction(() => {
      const walk = { accountId, surface, startedAt, finishedAt: now() };
      const id = database.insertObservation({ ...walk, ...found });
      keep(id);
      return id;
    });
    signals.emit({ kind: 'observed', accountId, surface, complete: found.complete, observationId });
    return observationId;
  };

  try {
    const kept = store.sheet(accountId);
    const knownVersion = kept?.parse_state === 'PARSED' ? kept.version : 0;
    let answer = await ports.inGameStore.getPriceSheet(accountId, knownVersion);
    // Only one currency's prices are kept, and the wallet may have changed to another.
    if (answer.kind === 'not-modified' && ![0, kept?.currency].includes(answer.currency)) {
      answer = await ports.inGameStore.getPriceSheet(accountId, 0);
    }
    const totalExpected = answer.kind === 'sheet' ? answer.sheet.entries.length : kept?.entry_count;
    return observe({ complete: true, totalExpected }, (id) =>
      keepSheet(store, accountId, answer, id),
    );
  } catch (error) {
    const isUndecodable = error instanceof StoreSheetError;
    const text = isUndecodable ? `${error.stage}: ${error.message}` : errorText(error);
    if (isUndecodable) {
      const isShape = error.stage === 'shape';
      // An entry is named by the item that it is about.
      const fault = isShape ? error.message.replace(/entries\.[^.]+/, 'entries.*') : error.stage;
      noteOddAnswer('CS2 (price sheet)', fault);
    }
    observe({ complete: false, error: text }, (observationId) => {
      if (isUndecodable) store.markUnparseable(accountId, { observationId, observedAt: now() });
    });
    throw error;
  }
}

function keepSheet(
  store: StorePurchaseStore,
  accountId: string,
  answer: PriceSheetAnswer,
  observationId: number,
): void {
  const { currency, observedAt } = answer;
  const seen = { observationId, observedAt };
  if (answer.kind === 'not-modified') {
    store.confirmSheet(accountId, seen);
    return;
  }
  const currencyLabel = currencyById(currency)?.code;
  const entries = answer.sheet.entries.flatMap(({ key, categoryTags, prices, salePrices }) => {
    const priceCents = currencyLabel === undefined ? undefined : prices[currencyLabel];
    if (currencyLabel === undefined || priceCents === undefined) return [];
    const salePriceCents = salePrices?.[currencyLabel] ?? null;
    return [{ entryKey: key, categoryTags, priceCents, salePriceCents }];
  });
  const { version } = answer.sheet;
  if (currencyLabel === undefined || entries.length === 0) store.markUnparseable(accountId, seen);
  else store.publishSheet(accountId, { ...seen, version, currency, currencyLabel, entries });
}
