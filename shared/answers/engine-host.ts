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

/** Which engine the desk talks to, as "engine.status" answers it. */
export type EngineHostStatus = { kind: 'local'; desktopVersion: string } | RemoteHostStatus;

/** A page that a remote engine host serves. */
export interface HostPage {
  id: string;
  title: string;
  /** Below the host's address, with a slash in front. */
  path: string;
}

export const ENGINE_HOST_SURFACE = 'engine-host';
