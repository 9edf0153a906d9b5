import { createRequire } from 'node:module';

// The libraries' own descriptions of Steam's messages, so that nothing here can be written otherwise
// than they read it.
const require = createRequire(import.meta.url);
export const requireBesideSteam = createRequire(require.resolve('steam-user'));

interface MessageType {
  encode(fields: object): { finish(): Uint8Array };
  decode(bytes: Uint8Array): object;
  toObject(message: object, options: { longs: typeof String }): object;
}
type MessageTypes = Record<string, MessageType>;

/** They take a second to load, so whoever only asks a world of another process does without. */
let loaded: MessageTypes[] | undefined;

function loadTypes(): MessageTypes[] {
  const game = createRequire(require.resolve('globaloffensive'));
  return [requireBesideSteam, game].map((beside) => beside('./protobufs/generated/_load.js'));
}

const PROTOBUF = 0x80000000;

function typeNamed(name: string): MessageType {
  loaded ??= loadTypes();
  const type = loaded.find((types) => types[name])?.[name];
  if (!type) throw new Error(`Steam has no message ${name}.`);
  return type;
}

export function write(name: string, fields: object): Buffer {
  return Buffer.from(typeNamed(name).encode(fields).finish());
}

export function read<Fields extends object>(name: string, bytes: Buffer): Fields {
  const type = typeNamed(name);
  return type.toObject(type.decode(bytes), { longs: String }) as Fields;
}

export interface Header {
  steamid?: string;
  client_sessionid?: number;
  jobid_source?: string;
  jobid_target?: string;
  target_job_name?: string;
  eresult?: number;
}

/** A message as it travels: its type and its header before its fields. */
export function pack(type: number, header: Header, body: Buffer): Buffer {
  const head = write('CMsgProtoBufHeader', header);
  const front = Buffer.alloc(8);
  front.writeUInt32LE((type | PROTOBUF) >>> 0, 0);
  front.writeUInt32LE(head.length, 4);
  return Buffer.concat([front, head, body]);
}

export function unpack(packed: Buffer): { type: number; header: Header; body: Buffer } {
  const headEnd = 8 + packed.readUInt32LE(4);
  return {
    type: packed.readUInt32LE(0) & ~PROTOBUF,
    header: read<Header>('CMsgProtoBufHeader', packed.subarray(8, headEnd)),
    body: packed.subarray(headEnd),
  };
}
