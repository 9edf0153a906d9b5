import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import type { PolicyStatus } from '#shared/answers/release.ts';
import type { DesktopCommandType } from '#shared/commands/types.ts';
import { commandClasses } from '#shared/commands/vocabulary.ts';
import { processSuffix, replaceFile } from '#shared/files.ts';
import { RELEASE_POLICY_URL } from '#shared/hosts.ts';
import { type Send, userAgent } from '../fetches/fetches.ts';
import { compareVersions, isVersion } from './version.ts';

const version = z.string().refine(isVersion, {
  error: 'a version is MAJOR.MINOR.PATCH, optionally -prerelease',
});
const reason = z.string().min(1).max(500);

const releasePolicySchema = z.object({
  schema: z.literal(1),
  retire: z.object({ below: version, reason }).optional(),
  pause: z
    .array(
      z.object({
        commands: z.array(z.string().min(1).max(64)).min(1).max(100),
        from: version.optional(),
        below: version,
        reason,
      }),
    )
    .max(50)
    .optional(),
});
type ReleasePolicyDocument = z.infer<typeof releasePolicySchema>;

const storedPolicySchema = z.object({
  format: z.literal(1),
  fetchedAt: z.string().min(1),
  policy: releasePolicySchema,
});
type StoredPolicy = z.infer<typeof storedPolicySchema>;

const TIMEOUT_MS = 15_000;

/** What the maker last said about old versions. It stays in force until a later word arrives. */
export class ReleasePolicy {
  readonly #file: string;
  readonly #fetch: Send;
  #stored: StoredPolicy | null = null;

  constructor(file: string, fetch: Send) {
    this.#file = file;
    this.#fetch = fetch;
  }

  async load(): Promise<void> {
    try {
      this.#stored = storedPolicySchema.parse(JSON.parse(await readFile(this.#file, 'utf8')));
    } catch {
      // Without a copy nothing is refused until the next fetch, which follows at once.
    }
  }

  current(): ReleasePolicyDocument | null {
    return this.#stored?.policy ?? null;
  }

  lastFetchedAt(): string | null {
    return this.#stored?.fetchedAt ?? null;
  }

  async refresh(now: Date): Promise<'applied' | 'unchanged' | 'invalid' | 'unreachable'> {
    const body = await this.#download();
    if (body === undefined) return 'unreachable';
    const read = releasePolicySchema.safeParse(body);
    if (!read.success) return 'invalid';
    const changed = JSON.stringify(read.data) !== JSON.stringify(this.current());
    this.#stored = { format: 1, fetchedAt: now.toISOString(), policy: read.data };
    await this.#save(this.#stored);
    return changed ? 'applied' : 'unchanged';
  }

  async #download(): Promise<unknown> {
    try {
      const response = await this.#fetch(RELEASE_POLICY_URL, {
        headers: { 'User-Agent': userAgent(), Accept: 'application/json' },
        redirect: 'manual',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
      return response.status === 200 ? await response.json() : undefined;
    } catch {
      return undefined;
    }
  }

  async #save(stored: StoredPolicy): Promise<void> {
    try {
      await replaceFile(this.#file, `${JSON.stringify(stored, null, 2)}\n`, {
        suffix: processSuffix(),
        ownerOnly: true,
      });
    } catch {
      // The policy is in force all the same, and the next fetch writes it again.
    }
  }
}

type PolicyRefusal =
  { refused: false } | { refused: true; rule: 'retire' | 'pause'; message: string };

/** Whether the maker has stopped a command in this version. */
export function policyRefusal(
  policy: ReleasePolicyDocument | null,
  version: string,
  type: DesktopCommandType,
): PolicyRefusal {
  const commandClass = commandClasses.get(type);
  if (!policy || commandClass === 'always') return { refused: false };

  const retired = retirementOf(policy, version);
  if (retired && commandClass === 'venue') {
    return {
      refused: true,
      rule: 'retire',
      message:
        `Kestrova ${version} can no longer change anything on Steam or CSFloat. ` +
        `${retired.reason} Update to ${retired.below} or later to continue.`,
    };
  }
  const pause = pausesOf(policy, version).find(({ commands }) => commands.includes(type));
  if (!pause) return { refused: false };
  return {
    refused: true,
    rule: 'pause',
    message:
      `This action is paused in Kestrova ${version}. ` +
      `${pause.reason} Update to ${pause.below} or later to use it again.`,
  };
}

export function releasePolicyStatus(
  policy: ReleasePolicyDocument | null,
  version: string,
  fetchedAt: string | null,
): PolicyStatus {
  if (!policy) return { retired: null, paused: [], fetchedAt };
  const paused = pausesOf(policy, version).map(({ commands, below, reason }) => ({
    commands,
    below,
    reason,
  }));
  return { retired: retirementOf(policy, version), paused, fetchedAt };
}

function retirementOf({ retire }: ReleasePolicyDocument, version: string) {
  return retire && compareVersions(version, retire.below) < 0 ? retire : null;
}

function pausesOf({ pause = [] }: ReleasePolicyDocument, version: string) {
  return pause.filter(
    ({ from, below }) =>
      (from === undefined || compareVersions(version, from) >= 0) &&
      compareVersions(version, below) < 0,
  );
}
