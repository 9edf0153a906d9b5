/** Which engine the desk talks to, as "engine.status" answers it. */
export interface EngineHostStatus {
  kind: 'local';
  desktopVersion: string;
}
