/**
 * What a venue's client says about one change it sent. None of these proves the change:
 * only a later look at the venue does.
 *
 * `retryAfterMs` means "not now": the venue did nothing and would take the same change later, in so
 * long, or in a while where it named no time (null). That uses up no attempt.
 */
export type MutationAnswer =
  | { kind: 'SUBMITTED'; evidence: string; raw: unknown }
  | { kind: 'AMBIGUOUS'; cause: AmbiguousCause; retryAfterMs?: number | null; raw: unknown }
  | { kind: 'DEFINITIVELY_REJECTED'; reason: string; retryAfterMs?: number; raw: unknown };

/** Why nobody can tell whether the venue took the change. */
export type AmbiguousCause = 'timeout' | 'transport' | 'malformed' | 'unclassified';
