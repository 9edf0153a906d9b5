export const RESPONSE_DEADLINE_MS = 90_000;

export const NO_ANSWER_IN_TIME = 'The Engine Runtime did not answer in time';

export class ResponseDeadlineError extends Error {
  override readonly name = 'ResponseDeadlineError';

  constructor() {
    super(NO_ANSWER_IN_TIME);
  }
}

/** Stops waiting after a while. What was asked goes on: the engine may still finish it. */
export async function withDeadline<Answer>(
  work: Promise<Answer>,
  ms = RESPONSE_DEADLINE_MS,
): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const deadline = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new ResponseDeadlineError()), ms);
  });
  try {
    return await Promise.race([work, deadline]);
  } finally {
    clearTimeout(timer);
  }
}
