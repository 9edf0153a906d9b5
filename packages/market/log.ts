/** One warning line, with the error behind it when there is one. */
export type Log = (message: string, ...detail: unknown[]) => void;
