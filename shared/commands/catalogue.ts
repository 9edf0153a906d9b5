import { z } from 'zod';
import { accountId, accountScope, command, marketName, searchText, textOf } from './fields.ts';

const limit = z.int().min(1).max(25).optional();

/** Names, prices and values: what the shell's catalogue and market data know. */
export const catalogueCommands = [
  command('portfolio.valuation', 'local', { accountIds: accountScope }),
  command('portfolio.history', 'local', { accountIds: accountScope }),
  command('market.status', 'local'),
  command('market.fx', 'local'),

  command('item.page', 'local', { name: marketName, accountIds: accountScope }),
  command('item.watch', 'local', { name: marketName, accountId: accountId.optional() }),
  command('item.history', 'local', { name: marketName }),
  command('item.curve', 'local', {
    name: marketName,
    venue: z.enum(['steam', 'csfloat']).optional(),
  }),
  command('item.variants', 'local', { name: marketName, accountIds: accountScope }),
  command('item.prices', 'local', { names: z.array(marketName).min(1).max(1000) }),

  command('catalogue.status', 'local'),
  command('catalogue.suggest', 'local', {
    text: searchText,
    limit,
    accountIds: accountScope.optional(),
    browse: z.boolean().optional(),
  }),
  command('catalogue.skins', 'local', {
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
  command('catalogue.collections', 'local'),
  command('catalogue.accessories', 'local', {
    family: z.enum(['sticker', 'patch', 'charm']),
    text: searchText,
    limit,
  }),
] as const;
