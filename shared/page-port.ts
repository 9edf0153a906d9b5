/**
 * The wire between a page's bridge script and the shell. The browser puts `POST_TO_SHELL` into the
 * page before its first script runs; the bridge takes it away and leaves `RECEIVE_IN_PAGE` behind,
 * through which the shell answers.
 */
export const POST_TO_SHELL = '__kestrovaPost';
export const RECEIVE_IN_PAGE = '__kestrovaReceive';

/** One call of a page, written as JSON. */
export interface PageCall {
  id: number;
  channel: string;
  payload: unknown;
  /** The number of an answer that the caller has, which need not be sent again. */
  known?: number | undefined;
}

/**
 * What the shell sends a page: the answer to a call, or a notice. It is written as JSON, and a long
 * one is then deflated and written as base64. An answer that is a record has a number, by which a
 * later call can say that it is known.
 */
export type PageMessage =
  | { kind: 'answer'; id: number; value?: unknown; number?: number | undefined }
  | { kind: 'unchanged'; id: number }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'notice'; channel: string; payload: unknown };
