import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type HostFault, SandboxHost } from '#sandbox/host/server.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type { ChangeNotification } from '#shared/notices.ts';
import { patiently } from '#shared/testing.ts';
import type { Send } from '../fetches/fetches.ts';
import { noticesIn } from './event-stream.ts';
import { hostCommandValue } from './host-answers.ts';
import { inWordsOfHosts } from './host-commands.ts';
import { RemoteEngineHost } from './remote-host.ts';

vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}));

const LIST = { type: 'accounts.list' } as const;
const CHANGED: ChangeNotification = {
  kind: 'changed',
  accountId: 'zoë',
  surfaces: ['gc-inventory'],
  at: 'noon',
};

const entryOf = (id: string) => ({
  id,
  accountName: id,
  steamId64: '76561198000000001',
  hasSession: true,
  avatarRef: null,
  personaName: null,
});

let host: SandboxHost;
let client: RemoteEngineHost;
let carriedOut: string[];
let notices: ChangeNotification[];

function clientOf(token: string, send: Send = fetch): RemoteEngineHost {
  return new RemoteEngineHost({
    url: host.url,
    token,
    fetch: send,
    now: () => new Date(),
    onNotice: (notice) => notices.push(notice),
    onState: () => {},
  });
}

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  carriedOut = [];
  notices = [];
  host = new SandboxHost(async ({ type }) => {
    carriedOut.push(type);
    return ['ada', 'bert'].map(entryOf);
  });
  await host.start();
  client = clientOf(host.token);
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  client.close();
  await host.stop();
});

async function read(...chunks: Uint8Array[]): Promise<ChangeNotification[]> {
  const found = [];
  const bytes = new ReadableStream({
    start(stream) {
      for (const chunk of chunks) stream.enqueue(chunk);
      stream.close();
    },
  });
  for await (const notice of noticesIn(bytes)) found.push(notice);
  return found;
}

test('an event that is cut inside a letter and between its last line feeds is one notice', async () => {
  const bytes = Buffer.from(`event: changed\ndata: ${JSON.stringify(CHANGED)}\n\n`);
  const cut = bytes.indexOf('ë') + 1;
  const chunks = [bytes.subarray(0, cut), bytes.subarray(cut, -1), bytes.subarray(-1)];
  expect(await read(...chunks)).toEqual([CHANGED]);
});

test.each([
  ['no name', `data: ${JSON.stringify(CHANGED)}`, 0],
  ['no data', 'event: changed', 0],
  ['data that is not JSON', 'event: changed\ndata: {', 0],
  ['a fifth field', `event: changed\ndata: ${JSON.stringify({ ...CHANGED, rows: [] })}`, 0],
  [
    'two data lines',
    `: hi\nevent:changed\ndata:${JSON.stringify(CHANGED).replace(',', ',\ndata: ')}`,
    1,
  ],
])('an event with %s', async (_case, event, count) => {
  expect(await read(Buffer.from(`${event}\n\n`))).toHaveLength(count);
});

test.each<[HostFault, string]>([
  [
    { status: 400, body: '{"error":"no.such"}' },
    'The engine host does not know this command; its build may be older than this desktop. It said: no.such',
  ],
  [{ status: 400, body: 'no' }, 'The engine host answered 400 with something that is not JSON.'],
  [{ status: 401 }, 'The engine host refused the token. Check it under Settings › Engine host.'],
  [{ status: 503, body: '[1]' }, 'The engine host answered 503: [1]'],
  [{ status: 200, body: '{"ok":false,"error":"Too many bands."}' }, 'Too many bands.'],
  [{ status: 200, body: 'null' }, 'The engine host refused the command.'],
  [
    { status: 307, headers: { location: '/desk/command' } },
    'The engine host answered 307 with something that is not JSON.',
  ],
])('a command answered %j fails, and is not sent again', async (fault, sentence) => {
  host.fail('/command', fault);
  await expect(client.invoke(LIST)).rejects.toThrow(new Error(sentence));
  expect(host.requests).toHaveLength(1);
});

test('an answer that lacks a field of the frame is refused by its name, and an older one completed', async () => {
  const answer = async (...value: object[]) => {
    host.fail('/command', { status: 200, body: JSON.stringify({ ok: true, value }) });
    return client.invoke(LIST);
  };
  const { personaName, ...older } = entryOf('ada');
  expect(await answer(older)).toEqual([entryOf('ada')]);
  const { accountName, ...broken } = older;
  await expect(answer(older, broken)).rejects.toThrow(
    'The engine host answered "accounts.list" in a way that this desktop does not know (at 1.accountName).',
  );
});

test('a host is sent no field of ours, and no price in money that the wallet has no more', async () => {
  const answers: Partial<Record<string, unknown>> = {
    'accounts.list': ['ada', 'bert'].map(entryOf),
    'command.membersPage': { kind: 'page', rows: [] },
  };
  let readCommand = async () => {
    throw new Error('Nothing is known of that.');
  };
  const sent: RuntimeCommand[] = [];
  const ask = async (command: RuntimeCommand) => {
    sent.push(command);
    if (command.type === 'command.read') return readCommand();
    if (command.type !== 'portfolio.read') return answers[command.type];
    return command.accountIds.map((id) => ({ currency: id === 'ada' ? 1 : 3 }));
  };
  const told = (command: RuntimeCommand) => inWordsOfHosts(command, ask as AskEngine);
  const list = { type: 'command.submit', commandId: 'one', kind: 'LIST' } as const;
  const itemOf = (accountId: string) => ({ accountId, localId: 'knife', priceReceiveCents: 100 });
  const priced = (accountId: string) => ({ ...itemOf(accountId), currency: 1 });

  expect(await told({ ...list, members: [priced('ada')], oneByOne: true })).toEqual({
    ...list,
    members: [itemOf('ada')],
  });
  const page = { type: 'listings.page' as const, accountIds: ['ada'], sort: 'price' as const };
  expect(await told({ ...page, rates: { USD: 1 } })).toEqual(page);
  const stop = { type: 'command.stop' as const, commandId: 'one' };
  expect(await told({ ...stop, accountIds: ['ada'] })).toEqual(stop);
  const isInEuros = 'The wallet is now in EUR; ask again';
  await expect(told({ ...list, members: [priced('ada'), priced('bert')] })).rejects.toThrow(
    isInEuros,
  );
  // Which accounts a frozen selection is of, only the host can say.
  const frozen = { ...list, manifestToken: 'two', priceReceiveCents: 100 };
  expect(await told({ ...frozen, currency: 1 })).toEqual(frozen);
  expect(sent.at(-1)).toMatchObject({ accountIds: ['bert'], commandId: 'two' });
  answers['command.membersPage'] = { kind: 'page', rows: [{}] };
  await expect(told({ ...frozen, currency: 1 })).rejects.toThrow(isInEuros);

  // Its answer was lost, and the wallet has changed since.
  const again = { ...list, members: [priced('bert')] };
  readCommand = async () => {
    throw new Error('Cannot reach the engine host: no answer');
  };
  await expect(told(again)).rejects.toThrow('Cannot reach the engine host');
  readCommand = async () => undefined as never;
  expect(await told(again)).toEqual({ ...list, members: [itemOf('bert')] });
});

test('a state that only the host knows is unknown of that account alone', async () => {
  const connection = {
    phase: 'CONNECTED',
    steam: { kind: 'authenticated' },
    gc: { state: 'CONNECTED' },
    hasSavedCredential: true,
  };
  const value = [
    { accountId: 'ada', ...connection },
    { accountId: 'bert', ...connection, phase: 'DREAMING' },
  ];
  host.fail('/command', { status: 200, body: JSON.stringify({ ok: true, value }) });
  const told = await client.invoke({ type: 'session.status', accountIds: ['ada', 'bert'] });
  expect(told).toMatchObject([{ phase: 'CONNECTED' }, { phase: 'UNKNOWN' }]);
});

test('a command without an id of its own whose line breaks was sent once', async () => {
  await client.invoke(LIST);
  host.fail('/command', 'cut');
  await expect(client.invoke({ type: 'refresh.now', accountIds: ['ada'] })).rejects.toThrow(
    /^Cannot reach the engine host: ./,
  );
  expect(carriedOut).toEqual(['accounts.list', 'refresh.now']);
});

test.each<[string, HostFault]>([
  ['was lost', 'cut'],
  ['a proxy gave', { status: 502, body: '<html>' }],
])(
  'a command with an id of its own whose answer %s is asked about under that id',
  async (_, fault) => {
    const commandId = '00000000-0000-4000-8000-000000000001';
    host.fail('/command', fault);
    await expect(client.invoke({ type: 'command.stop', commandId })).resolves.toBeDefined();
    expect(new Set(carriedOut)).toEqual(new Set(['command.stop']));
    await host.stop();
    // An ask that meets the old line as it closes may have been heard.
    const refusal = () => client.invoke({ type: 'command.stop', commandId }).catch(String);
    await expect.poll(refusal).toContain('ECONNREFUSED');
  },
);

/** The time-outs of Node.js itself keep to the real clock. */
function onFakeClock(): void {
  vi.useFakeTimers({ now: 0 });
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const controller = new AbortController();
    setTimeout(() => controller.abort(new DOMException('Too late', 'TimeoutError')), ms);
    return controller.signal;
  });
}

test('a host that went away without closing its line is asked again once it is back', async () => {
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 200));
  host.fail('/command', 'silent');
  const commandId = '00000000-0000-4000-8000-000000000001';
  await expect(client.invoke({ type: 'command.stop', commandId })).resolves.toBeDefined();
  expect(carriedOut).toEqual(['command.stop', 'command.stop']);
});

test('whoever asked a silent host for a change hears within minutes that nobody knows of it', async () => {
  onFakeClock();
  const ids = new Set<string>();
  client = clientOf('token', (_url, options) => {
    ids.add(JSON.parse(String(options?.body)).commandId);
    return new Promise((_, reject) => {
      options?.signal?.addEventListener('abort', () => reject(options.signal?.reason));
    });
  });
  const told = client
    .invoke({ type: 'command.stop', commandId: '00000000-0000-4000-8000-000000000001' })
    .catch((error: Error) => `${Date.now() / 1000} s: ${error.message}`);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await told).toMatch(/^135 s: Cannot reach the engine host: it has not said whether/);
  expect(ids.size).toBe(1);
});

test('a host may serve no pages, but no list that leads elsewhere or runs on', async () => {
  const page = { id: 'a', title: 'A', path: '/a' };
  host.fail('/ui/pages', { status: 404 });
  expect(await client.pages()).toEqual([]);
  for (const pages of [[{ ...page, path: '@evil.example/' }], Array(33).fill(page)]) {
    host.fail('/ui/pages', { status: 200, body: JSON.stringify({ pages }) });
    await expect(client.pages()).rejects.toThrow('not a list of pages');
  }
});

test.each([
  ['{"error":"No such note."}', 'No such note.'],
  ['<html>', 'The engine host answered 500 with something that is not JSON.'],
  ['', 'The engine host answered 500.'],
])("a command of the host's own that fails with %j", (body, sentence) => {
  expect(() => hostCommandValue({ status: 500, body })).toThrow(new Error(sentence));
});

test('after a dropped line every account is read again, and only then', async () => {
  client.start();
  const connected = { state: 'connected', build: 'sandbox', accounts: ['ada', 'bert'] };
  await vi.waitFor(() => expect(client.state()).toMatchObject(connected), patiently);
  host.notify(CHANGED);
  await vi.waitFor(() => expect(notices).toEqual([CHANGED]), patiently);

  await host.stop();
  await vi.waitFor(() => expect(client.state().state).toBe('unreachable'), patiently);
  await host.start();
  await vi.waitFor(() => expect(client.state().state).toBe('connected'), patiently);
  expect(notices.slice(1).map(({ accountId }) => accountId)).toEqual([
    'ada',
    'ada',
    'bert',
    'bert',
  ]);
});

test('a host that had nothing to tell for minutes is connected all the while', async () => {
  const silence = new TypeError('terminated', { cause: { code: 'UND_ERR_BODY_TIMEOUT' } });
  let isFirst = true;
  client = clientOf(host.token, async (url, options) => {
    if (!isFirst || !url.endsWith('/events')) return fetch(url, options);
    isFirst = false;
    return new Response(new ReadableStream({ pull: (stream) => stream.error(silence) }));
  });
  client.start();
  // What it may have told in between is read again.
  await vi.waitFor(() => expect(notices).toHaveLength(4), patiently);
  expect(vi.mocked(console.warn).mock.calls).toEqual([['engine host: connected']]);
});

test('a host without a health report is connected all the same', async () => {
  host.fail('/health', { status: 500 });
  client.start();
  const connected = { state: 'connected', build: null, accounts: [] };
  await vi.waitFor(() => expect(client.state()).toMatchObject(connected), patiently);
});

test('a refused token is tried ever more seldom, until the client is closed', async () => {
  vi.useFakeTimers({ now: 0 });
  const seconds: number[] = [];
  client = clientOf('wrong', async () => {
    seconds.push(Date.now() / 1000);
    return new Response(null, { status: 401 });
  });
  client.start();
  await vi.advanceTimersByTimeAsync(200_000);
  expect(client.state()).toMatchObject({ state: 'refused', since: new Date(0).toISOString() });
  client.close();
  await vi.advanceTimersByTimeAsync(200_000);
  expect(seconds).toEqual([0, 1, 3, 7, 15, 31, 63, 123, 183]);
});
