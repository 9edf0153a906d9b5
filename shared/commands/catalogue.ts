import { z } from 'zod';
import { accountId, accountScope, command, marketName, searchText, textOf } from './fields.ts';

const limit = z.int().min(1).max(25).optional();

/** Names, prices and values: what the shell's catalogue and market data know. */
export const catalogueCommands = [
  command('portfolio.valuation', { accountIds: accountScope }),
  command('portfolio.history', { accountIds: accountScope }),
  command('market.status'),
  command('market.fx'),

  command('item.page', { name: marketName, accountIds: accountScope }),
  command('item.watch', { name: marketName, accountId: accountId.optional() }),
  command('item.history', { name: marketName }),
  command('item.curve', { name: marketName, venue: z.enum(['steam', 'csfloat']).optional() }),
  command('item.variants', { name: marketName, accountIds: accountScope }),

  command('catalogue.status'),
  command('catalogue.suggest', {
    text: searchText,
    limit,
    accountIds: accountScope.optional(),
    browse: z.boolean().optional(),
  }),
  command('catalogue.skins', {
    chips: z
      .array(
        z.strictObject({
          kind: z.enum(['weapon', 'type', 'collection', 'rarity']),
          text: textOf(1, 200),
          rarityId: textOf(0, 64).optional(),
        }),
      )
      .min(1)
      .max(16),
    offset: z.int().min(0).max(100_000),
    limit: z.int().min(1).max(120),
  }),
  command('catalogue.collections'),
  command('catalogue.accessories', {
    family: z.enum(['sticker', 'patch', 'charm']),
    text: searchText,
    limit,
  }),
] as const;
