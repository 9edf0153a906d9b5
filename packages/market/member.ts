/** What market data needs of the trader's member account. */
export interface MemberAccess {
  isSignedIn(): boolean;
  /** `fresh` asks for a token that was not handed out before. */
  bearer(fresh: boolean): Promise<string | null>;
}

/** Asks with the member's token, and once more with a new one when it is refused. */
export async function askAsMember<Answer extends { status: number | null }>(
  member: MemberAccess,
  ask: (bearer: string) => Promise<Answer>,
): Promise<Answer | null> {
  const bearer = await member.bearer(false);
  if (bearer === null) return null;
  const answer = await ask(bearer);
  const fresh = answer.status === 401 ? await member.bearer(true) : null;
  return fresh === null ? answer : ask(fresh);
}

/** Tells a sign-in or sign-out from the many other changes of the member account. */
export class SignInWatch {
  readonly #member: MemberAccess;
  #wasSignedIn = false;

  constructor(member: MemberAccess) {
    this.#member = member;
  }

  /** Whether it has changed since the last look. */
  look(): boolean {
    const was = this.#wasSignedIn;
    this.#wasSignedIn = this.#member.isSignedIn();
    return this.#wasSignedIn !== was;
  }
}
