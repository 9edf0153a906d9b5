import type { KnownItems } from '#catalogue/naming/known-items.ts';
import type { DesktopSettings } from '#shared/answers/settings.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { Market } from './start.ts';

/** What an answer about prices is put together from. */
export interface MarketContext {
  market: Pick<Market, 'host' | 'accountBooks'>;
  catalogue: KnownItems & { prepare(): Promise<void> };
  settings: { current(): DesktopSettings };
  engineHost: { invoke: AskEngine };
}
