import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EngineConnection, FactCursor, NotificationsState } from '#shared/answers/settings.ts';
import { factCursorSchema, notificationsStateSchema } from '#shared/answers/settings-schemas.ts';
import { isObject } from '#shared/json.ts';
import { readEntries, StoredDocument } from '../settings/document.ts';

const FILE = 'notifications-state.json';

export class NotificationsStateStore extends StoredDocument<NotificationsState> {
  constructor(file: string, now: () => Date) {
    const form = {
      schema: notificationsStateSchema,
      readLeniently: readNotificationsState,
      initial: { version: 1 as const, accounts: {} },
    };
    super(file, form, now);
  }

  markSeen(accountId: string, watermark: FactCursor | null): NotificationsState {
    const accounts = { ...this.current().accounts, [accountId]: { watermark } };
    return this.write({ version: 1, accounts });
  }

  forgetAccount(accountId: string): NotificationsState {
    if (!Object.hasOwn(this.current().accounts, accountId)) return this.current();
    const { [accountId]: _forgotten, ...accounts } = this.current().accounts;
    return this.write({ version: 1, accounts });
  }
}

/** An account whose watermark cannot be read is followed anew, without announcing its past. */
function readNotificationsState(value: unknown): NotificationsState | null {
  if (!isObject(value) || value.version !== 1) return null;
  const accounts = readEntries(value.accounts, (entry) => {
    const watermark = factCursorSchema.nullable().safeParse(entry.watermark);
    return watermark.success ? { watermark: watermark.data } : null;
  });
  return { version: 1, accounts };
}

/** Every engine counts facts of its own, so each has its own watermarks. */
export function notificationsStoreFor(
  userData: string,
  engine: EngineConnection,
  now: () => Date,
): NotificationsStateStore {
  const file =
    engine.kind === 'local'
      ? join(userData, FILE)
      : join(userData, 'remote', remoteFolderName(engine.url), FILE);
  mkdirSync(dirname(file), { recursive: true });
  const store = new NotificationsStateStore(file, now);
  store.load();
  return store;
}

export function remoteFolderName(hostUrl: string): string {
  return folderTextOf(hostUrl).replace(/[^A-Za-z0-9._-]/g, '_');
}

function folderTextOf(hostUrl: string): string {
  if (!URL.canParse(hostUrl)) return hostUrl;
  const { hostname, port, protocol } = new URL(hostUrl);
  return `${hostname}_${port || (protocol === 'https:' ? '443' : '80')}`;
}
