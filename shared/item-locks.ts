/** What keeps an item for a time: Steam's market after a purchase, or its protection of a trade. */
export const LOCK_KINDS = ['market', 'trade'] as const;

export type LockKind = (typeof LOCK_KINDS)[number];
