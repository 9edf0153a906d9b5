import { z } from 'zod';
import type { HostPage } from '#shared/answers/engine-host.ts';
import { textOf } from '#shared/commands/fields.ts';
import { type Fields, isObject, parseJson } from '#shared/json.ts';

/** What a host answered, before anybody has read it. */
export interface HostAnswer {
  status: number;
  body: string;
}

const TOKEN_REFUSED = 'The engine host refused the token. Check it under Settings › Engine host.';

const hostPageSchema = z.strictObject({
  id: textOf(1, 64),
  title: textOf(1, 80),
  path: textOf(1, 200).refine((path) => path.startsWith('/')),
});
const hostPagesSchema = z.object({ pages: z.array(hostPageSchema).max(32) });

const NO_FIELDS: Fields = {};

const isSuccess = (status: number) => status >= 200 && status <= 299;

function jsonOf(body: string, answered: number | string): unknown {
  const value = parseJson(body);
  if (value === undefined) {
    throw new Error(`The engine host answered ${answered} with something that is not JSON.`);
  }
  return value;
}

/** The value of an engine command. */
export function commandValue({ status, body }: HostAnswer): unknown {
  if (status === 401) throw new Error(TOKEN_REFUSED);
  const answer = jsonOf(body, status);
  const { ok, value, error = null } = isObject(answer) ? answer : NO_FIELDS;
  const said = error === null || typeof error === 'string' ? error : JSON.stringify(error);
  if (status === 400) {
    throw new Error(
      `The engine host does not know this command; its build may be older than this desktop. It said: ${said ?? body}`,
    );
  }
  if (!isSuccess(status)) throw new Error(`The engine host answered ${status}: ${said ?? body}`);
  if (ok !== true) throw new Error(said || 'The engine host refused the command.');
  return value;
}

/** The answer to a command of the host's own, which one of its pages sent. */
export function hostCommandValue({ status, body }: HostAnswer): unknown {
  const answer = body === '' ? undefined : jsonOf(body, status);
  if (isSuccess(status)) return answer;
  const error = isObject(answer) && answer.error;
  throw new Error(typeof error === 'string' ? error : `The engine host answered ${status}.`);
}

export function listedPages({ status, body }: HostAnswer): HostPage[] {
  if (status === 404) return [];
  if (status === 401) throw new Error(TOKEN_REFUSED);
  if (status !== 200) throw new Error(`The engine host answered ${status} to /ui/pages.`);
  const list = hostPagesSchema.safeParse(jsonOf(body, '/ui/pages'));
  if (!list.success) {
    throw new Error(
      'The engine host answered /ui/pages with something that is not a list of pages.',
    );
  }
  return list.data.pages;
}

export function reportedHealth(answer: unknown): { build: string | null; accounts: string[] } {
  const { build, accounts } = isObject(answer) ? answer : NO_FIELDS;
  return {
    build: typeof build === 'string' && build !== '' ? build : null,
    accounts: Array.isArray(accounts) ? accounts.filter((id) => typeof id === 'string') : [],
  };
}
