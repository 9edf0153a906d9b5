import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function catalogueAnswers({ catalogue, holdingsCounts }: ShellServices) {
  const { search } = catalogue;
  return {
    'catalogue.status': () => catalogue.status(),
    'catalogue.suggest': async ({ accountIds, ...query }) => {
      if (!accountIds) return search.suggest(query);
      const { counts, pending } = await holdingsCounts.get(accountIds);
      const suggestions = search.suggest({ ...query, held: counts });
      return pending ? { ...suggestions, pending } : suggestions;
    },
    'catalogue.skins': (query) => search.skins(query),
    'catalogue.collections': () => search.collectionTiles(),
    'catalogue.accessories': (query) => search.accessories(query),
  } satisfies Answers;
}
