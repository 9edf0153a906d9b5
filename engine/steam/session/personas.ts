/*
 * Reads names and avatar hashes over a pooled Steam client, and records the account's own persona
 * in the database. `syncPersona` asks through the persona port, stores the answer together with an
 * observation, and then signals how it went.
 */
import { setPersona } from '#engine/db/accounts.ts';
import { insertObservation } from '#engine/db/reads/observations.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { PersonaPort, PersonaRecord } from '#engine/kernel/ports.ts';
import { errorText } from '#shared/errors.ts';
import type { SteamPersona } from '../libraries/steam-client.ts';
import type { SteamClientPool } from './client-pool.ts';

/** What Steam shows for an account without a picture. */
const defaultAvatarHash = 'fef49e7fa7e1997310d705b2a6158ff8dc1cdfeb';

/** Reads people's names and pictures over an account's own client. */
export class PersonaReader implements PersonaPort {
  constructor(private readonly pool: SteamClientPool) {}

  /**
   * Keeps the order of the ids and leaves out those without a name or a usable hash, so the answer
   * can be shorter than the question.
   */
  async getPersonas(accountId: string, steamIds: string[]): Promise<PersonaRecord[]> {
    if (steamIds.length === 0) return [];
    const { user } = await this.pool.connect(accountId);
    const { personas } = await user.getPersonas([...steamIds]);
    return steamIds.flatMap((steamId64) => {
      const persona = personas[steamId64];
      const personaName = persona?.player_name?.trim();
      const avatarHash = normaliseAvatarHash(persona?.avatar_hash);
      return personaName && avatarHash ? [{ steamId64, personaName, avatarHash }] : [];
    });
  }
}

/**
 * Turns a string or bytes into 40 lower-case hex digits. Forty zeros become the default picture,
 * and a missing hash or one of another length gives null.
 */
export function normaliseAvatarHash(hash: SteamPersona['avatar_hash']): string | null {
  const text = (typeof hash === 'string' ? hash : hash?.toString('hex'))?.toLowerCase() ?? '';
  if (!/^[0-9a-f]{40}$/.test(text)) return null;
  return /^0+$/.test(text) ? defaultAvatarHash : text;
}

/** Reads the account's own persona into the record. Answers 0 when nobody is signed in to read it. */
export async function syncPersona(context: EngineContext, accountId: string): Promise<number> {
  const { database, ports, signals, now } = context;
  const startedAt = now();
  const observe = (complete: boolean, error?: string) =>
    insertObservation(database, {
      accountId,
      surface: 'steam-persona',
      startedAt,
      finishedAt: now(),
      complete,
      totalExpected: complete ? 1 : null,
      error,
    });
  if (!database.account(accountId)) return observe(false, 'unknown-account');
  const status = await ports.auth.status(accountId);
  // No observation is written and no signal goes out.
  if (status.kind !== 'authenticated') return 0;

  let observationId: number;
  let complete = true;
  try {
    const personas = await ports.persona.getPersonas(accountId, [status.steamId64]);
    const own = personas.find(({ steamId64 }) => steamId64 === status.steamId64);
    if (!own) throw new Error('persona-missing');
    // The persona is stored with the id of its observation, so both are written together. If
    // either write throws, the catch below records an incomplete observation instead.
    observationId = database.transaction(() => {
      const id = observe(true);
      setPersona(database, accountId, own, id);
      return id;
    });
  } catch (error) {
    complete = false;
    observationId = observe(false, errorText(error));
  }
  // Sent after the write, for failures too, so that a listener can look up the observation it is
  // told of.
  signals.emit({ kind: 'observed', accountId, surface: 'steam-persona', complete, observationId });
  return observationId;
}
