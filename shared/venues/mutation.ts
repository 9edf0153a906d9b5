/**
 * What a venue's client says about one change it sent. None of these proves the change:
 * only a later look at the venue does.
 *
 * `retryAfterMs` means "not now": the venue did nothing and would take the same change later, in so
 * long, or in a while where it named no time (null). That uses up no attempt.
 *
 * `said` are the venue's own words of refusal, for a person to read (`plainWords`). What ends by
 * them closes with them.
 */
export type MutationAnswer =
  | { kind: 'SUBMITTED'; evidence: string; raw: unknown }
  | AmbiguousAnswer
  | {
      kind: 'DEFINITIVELY_REJECTED';
      reason: string;
      retryAfterMs?: number;
      said?: string | undefined;
      raw: unknown;
    };

export interface AmbiguousAnswer {
  kind: 'AMBIGUOUS';
  cause: AmbiguousCause;
  retryAfterMs?: number | null;
  /** The venue takes no more of this kind until the person has confirmed some on the phone. */
  untilConfirmed?: true;
  said?: string | undefined;
  /** Why nothing can have come of it, where the desk knows that better than the venue tells. */
  cameToNothing?: string | undefined;
  raw: unknown;
}

/** Why nobody can tell whether the venue took the change. */
export type AmbiguousCause = 'timeout' | 'transport' | 'malformed' | 'unclassified';
