import { z } from 'zod';

/** How a Steam checkout page ended. */
const checkoutOutcome = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('approved'), transactionId: z.string().nullable() }),
  z.object({ kind: z.literal('declined') }),
  z.object({ kind: z.literal('closed') }),
  z.object({ kind: z.literal('timeout') }),
]);
export type CheckoutOutcome = z.infer<typeof checkoutOutcome>;

const purgeMode = z.enum(['remove', 'reset']);
/** "remove" deletes an account from the trading record, "reset" only what was recorded of it. */
type PurgeMode = z.infer<typeof purgeMode>;

export interface PurgeRequest {
  mode: PurgeMode;
  accountId: string;
}

const purgeResult = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true), accountId: z.string(), mode: purgeMode, rows: z.number() }),
  z.object({ ok: z.literal(false), accountId: z.string(), mode: purgeMode, error: z.string() }),
]);
export type PurgeResult = z.infer<typeof purgeResult>;

/**
 * A command on its way to whoever carries it out. A search may name most items of the game, so it
 * travels as JSON, which those between need not read.
 */
const sentCommand = z.object({
  type: z.string(),
  accountIds: z.array(z.string()).optional(),
  json: z.string(),
});
export type SentCommand = z.infer<typeof sentCommand>;

export function sentCommandOf(command: {
  type: string;
  accountIds?: readonly string[];
  [field: string]: unknown;
}): SentCommand {
  const { type, accountIds } = command;
  return {
    type,
    ...(accountIds && { accountIds: [...accountIds] }),
    json: JSON.stringify(command),
  };
}

/** What the shell asks Steam for: a person looks at it, or nobody waits for it. */
const shellsUrgency = z.enum(['shown', 'unasked']);
export type ShellsUrgency = z.infer<typeof shellsUrgency>;

const id = z.number();
const TEN_MINUTES_MS = 600_000;

/**
 * Every message the shell sends its engine. Commands were checked against their own records
 * before they got here.
 */
const messageToEngine = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('request'),
    id,
    command: sentCommand,
    /** The digest of the last answer to the same command, which need not be sent again. */
    known: z.string().optional(),
  }),
  /** The shell wants to ask Steam for something itself. It is answered when it may. */
  z.object({ kind: z.literal('steam-turn'), id, urgency: shellsUrgency }),
  z.object({ kind: z.literal('shutdown') }),
  z.object({
    kind: z.literal('vault-response'),
    id,
    ok: z.boolean(),
    value: z.string().nullish(),
    error: z.string().optional(),
  }),
  z.object({
    kind: z.literal('checkout-response'),
    id,
    ok: z.boolean(),
    outcome: checkoutOutcome.optional().catch(undefined),
    error: z.string().optional(),
  }),
]);
export type MessageToEngine = z.infer<typeof messageToEngine>;

/** Every message the engine sends its shell. */
const messageToShell = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('ready'), purge: purgeResult.optional() }),
  z.object({
    kind: z.literal('fatal'),
    reason: z.string().catch('The Engine Runtime could not open the trading record.'),
  }),
  /** What the engine does to the record before it serves. */
  z.object({ kind: z.literal('opening'), doing: z.string() }),
  z.object({ kind: z.literal('record-news'), title: z.string(), text: z.string() }),
  /** The record was found damaged at work. Opened anew, the engine saves what can be read. */
  z.object({ kind: z.literal('damaged') }),
  z.object({
    kind: z.literal('response'),
    id,
    ok: z.boolean(),
    /** The answer as JSON, which keeps null and an absent field apart; a long one in bytes. */
    text: z.union([z.string(), z.instanceof(Uint8Array)]).optional(),
    /** Of that text, where the shell has named the one it knows. */
    digest: z.string().optional(),
    error: z.string().optional(),
  }),
  z.object({
    kind: z.literal('changed'),
    accountId: z.string(),
    surfaces: z.array(z.string()),
    at: z.string(),
  }),
  z.object({
    kind: z.literal('vault-request'),
    id,
    operation: z.string(),
    key: z.string(),
    value: z.string().optional(),
  }),
  z.object({
    kind: z.literal('checkout-request'),
    id,
    accountId: z.string(),
    txnId: z.string(),
    url: z.string(),
    cookies: z.array(z.string()).catch([]),
    timeoutMs: z.number().positive().catch(TEN_MINUTES_MS),
  }),
]);
export type MessageToShell = z.infer<typeof messageToShell>;

export type CheckoutRequest = Omit<
  Extract<MessageToShell, { kind: 'checkout-request' }>,
  'kind' | 'id'
>;

/** The message, or nothing when it is of no kind that this side handles. */
export function readMessageToEngine(message: unknown): MessageToEngine | undefined {
  return messageToEngine.safeParse(message).data;
}

export function readMessageToShell(message: unknown): MessageToShell | undefined {
  return messageToShell.safeParse(message).data;
}

/** The argument that makes a starting engine save what can be read of its record. */
export const RESCUE_SWITCH = '--rescue';

const PURGE_SWITCH = '--purge=';

/** The argument that makes a starting engine clear an account before it does anything else. */
export function purgeSwitch({ mode, accountId }: PurgeRequest): string {
  return `${PURGE_SWITCH}${mode}:${accountId}`;
}

export function parsePurgeSwitch(args: readonly string[]): PurgeRequest | undefined {
  const [mode = '', ...rest] =
    args
      .find((argument) => argument.startsWith(PURGE_SWITCH))
      ?.slice(PURGE_SWITCH.length)
      .split(':') ?? [];
  // An account id may itself hold colons.
  const accountId = rest.join(':');
  const parsed = purgeMode.safeParse(mode);
  return parsed.success && accountId !== '' ? { mode: parsed.data, accountId } : undefined;
}
