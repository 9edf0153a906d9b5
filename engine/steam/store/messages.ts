import type { Reader, Writer } from 'protobufjs/minimal';
import type { StoreAnswer, StorePurchaseRequest } from '#shared/venues/steam-store.ts';
import { loadLibrary } from '../libraries/load-library.ts';

export interface StoreMessage {
  id: number;
  answerId: number;
}

export const gcStoreMessageIds = {
  getUserData: { id: 2500, answerId: 2501 },
  finalize: { id: 2504, answerId: 2505 },
  cancel: { id: 2506, answerId: 2507 },
  init: { id: 2510, answerId: 2511 },
} as const satisfies Record<string, StoreMessage>;

export const RESULT_OK = 1;

const eresultNames: Readonly<Record<number, string>> = {
  1: 'OK',
  2: 'Fail',
  3: 'NoConnection',
  8: 'InvalidParam',
  9: 'FileNotFound',
  10: 'Busy',
  11: 'InvalidState',
  15: 'AccessDenied',
  16: 'Timeout',
  20: 'ServiceUnavailable',
  21: 'NotLoggedOn',
  25: 'LimitExceeded',
  26: 'Revoked',
  27: 'Expired',
  28: 'AlreadyRedeemed',
  29: 'DuplicateRequest',
  33: 'AccountNotFeatured',
  36: 'InsufficientPrivilege',
  42: 'InvalidAmount',
  43: 'LimitExceededAmount',
  84: 'RateLimitExceeded',
};

export function resultName(result: number): string {
  return eresultNames[result] ?? `EResult ${result}`;
}

const VARINT = 0;
const BYTES = 2;
const FIXED32 = 5;

const tag = (field: number, wireType: number) => (field << 3) | wireType;
const newWriter = () => loadLibrary('protobufjs/minimal').Writer.create();

/** Writes whole numbers by their field numbers. As in the game's own messages, a zero is left out. */
function withNumbers(writer: Writer, fields: Record<number, number | string>): Writer {
  for (const [field, value] of Object.entries(fields)) {
    if (Number(value) !== 0) writer.uint32(tag(Number(field), VARINT)).uint64(value);
  }
  return writer;
}

export function encodeGetUserData(knownVersion: number, currency: number): Buffer {
  const writer = newWriter();
  if (knownVersion !== 0) writer.uint32(tag(1, FIXED32)).fixed32(knownVersion);
  return Buffer.from(withNumbers(writer, { 2: currency }).finish());
}

export function encodeInit({ language, currency, lines }: StorePurchaseRequest): Buffer {
  const writer = withNumbers(newWriter(), { 2: language, 3: currency });
  for (const { itemDefId, quantity, costInLocalCurrencyCents } of lines) {
    const line = { 1: itemDefId, 2: quantity, 3: costInLocalCurrencyCents };
    writer.uint32(tag(4, BYTES)).bytes(withNumbers(newWriter(), line).finish());
  }
  return Buffer.from(writer.finish());
}

/** A finalize and a cancel say nothing but which transaction they mean. */
export function encodeTransaction(txnId: string): Buffer {
  return Buffer.from(withNumbers(newWriter(), { 1: txnId }).finish());
}

/** What reads each field, by its tag. */
type FieldReaders = Record<number, (reader: Reader) => unknown>;

/** Answers the result, which every answer has first, and has the other fields read. */
function readAnswer(payload: Buffer, fields: FieldReaders): number {
  const reader = loadLibrary('protobufjs/minimal').Reader.create(payload);
  let result = 0;
  while (reader.pos < reader.len) {
    const found = reader.uint32();
    const read = fields[found];
    if (found === tag(1, VARINT)) result = reader.int32();
    else if (read) read(reader);
    else reader.skipType(found & 7);
  }
  return result;
}

/** A list of ids may come one by one, or packed into one field. */
function idsInto(ids: string[], field: number): FieldReaders {
  const readOne = (reader: Reader) => ids.push(String(reader.uint64()));
  return {
    [tag(field, VARINT)]: readOne,
    [tag(field, BYTES)]: (reader) => {
      const end = reader.uint32() + reader.pos;
      while (reader.pos < end) readOne(reader);
    },
  };
}

export function decodeUserData(payload: Buffer) {
  const said = { version: 0, sheet: Buffer.alloc(0) };
  const result = readAnswer(payload, {
    [tag(4, FIXED32)]: (reader) => Object.assign(said, { version: reader.fixed32() }),
    [tag(8, BYTES)]: (reader) => Object.assign(said, { sheet: Buffer.from(reader.bytes()) }),
  });
  return { result, ...said };
}

export function decodeInit(payload: Buffer): Required<StoreAnswer> & { url: string } {
  const said = { txnId: '0', url: '', itemIds: [] };
  const result = readAnswer(payload, {
    [tag(2, VARINT)]: (reader) => Object.assign(said, { txnId: String(reader.uint64()) }),
    [tag(3, BYTES)]: (reader) => Object.assign(said, { url: reader.string() }),
    ...idsInto(said.itemIds, 4),
  });
  return { result, ...said };
}

export function decodeFinalize(payload: Buffer): StoreAnswer {
  const itemIds: string[] = [];
  return { result: readAnswer(payload, idsInto(itemIds, 2)), itemIds };
}

export function decodeCancel(payload: Buffer): StoreAnswer {
  return { result: readAnswer(payload, {}) };
}
