/** How the desk's line to a remote engine host stands. */
export interface RemoteHostState {
  state: 'connecting' | 'connected' | 'unreachable' | 'refused';
  /** When the present state began. */
  since: string;
  /** The engine build that the host reports. */
  build: string | null;
  /** The account ids that the host reported when it was last reached. */
  accounts: string[];
  /** Why the host is not connected. */
  detail: string | null;
}

export interface RemoteHostStatus extends RemoteHostState {
  kind: 'remote';
  desktopVersion: string;
  url: string;
  label: string;
}

/** What a person has to know of the trading record, such as what was saved of a damaged one. */
export interface RecordNews {
  title: string;
  text: string;
}

export interface LocalEngineStatus {
  kind: 'local';
  desktopVersion: string;
  /** What keeps the engine from answering yet, as the status line tells it. */
  opening?: string | undefined;
  news?: readonly RecordNews[];
  /** The record stays shut. The engine's failure says why and what helps, which is no restart. */
  isRecordShut?: boolean;
}

/** Which engine the desk talks to, as "engine.status" answers it. */
export type EngineHostStatus = LocalEngineStatus | RemoteHostStatus;

/** A page that a remote engine host serves. */
export interface HostPage {
  id: string;
  title: string;
  /** Below the host's address, with a slash in front. */
  path: string;
}

export const ENGINE_HOST_SURFACE = 'engine-host';
