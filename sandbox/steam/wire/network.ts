import { EventEmitter } from 'node:events';
import type { SteamWorld } from '../world.ts';
import { giveLibrariesTime } from './library-time.ts';
import { requireBesideSteam } from './messages.ts';
import { SteamServer } from './server.ts';

const ANY_SERVER = {
  endpoint: 'cm.kestrova.invalid:443',
  type: 'websockets',
  realm: 'steamglobal',
  wtd_load: '1',
};
const CLOSED = 0;
const CONNECTING = 1;
const CONNECTED = 2;
const BINARY = 2;
/** The library asks three times whether the other end is there, and waits for each answer. */
const MISSED_AFTER_MS = 120_000;

/** Connects the libraries to the simulated Steam from now on. Nothing of theirs leaves the machine. */
export function connectLibraries(world: SteamWorld): void {
  giveLibrariesTime(world.clock);
  const { HttpClient } = requireBesideSteam('@doctormckay/stdlib/http');
  HttpClient.prototype.request = async () => {
    await world.clock.sleep(world.behaviour.latencyMs);
    if (!world.online) throw new Error('getaddrinfo ENOTFOUND api.steampowered.com');
    return { statusCode: 200, textBody: DIRECTORY };
  };
  requireBesideSteam('websocket13').WebSocket = class extends PlayedSocket {
    constructor() {
      super(world);
    }
  };
}

const DIRECTORY = `"response" { "serverlist" { "0" { ${Object.entries(ANY_SERVER)
  .map(([name, value]) => `"${name}" "${value}"`)
  .join(' ')} } } "success" "1" }`;

/** The client's end of a line to a Steam server. */
class PlayedSocket extends EventEmitter {
  state = CONNECTING;
  private isSilent = false;
  private readonly server: SteamServer;
  private patience = new AbortController();

  constructor(private readonly world: SteamWorld) {
    super();
    this.server = new SteamServer(world, {
      tell: (message) => {
        if (this.isOpen()) this.emit('message', BINARY, message);
      },
      hangUp: () => this.close(false),
      fallSilent: () => void this.fallSilent(),
    });
    void this.connect();
  }

  private async connect(): Promise<void> {
    await this.world.clock.sleep(this.world.behaviour.latencyMs);
    if (this.state !== CONNECTING || !this.world.online) return;
    this.state = CONNECTED;
    this.server.open();
    this.emit('connected');
  }

  /** How long the client waits for the connection. */
  setTimeout(ms: number): void {
    this.patience.abort();
    this.patience = new AbortController();
    const { signal } = this.patience;
    if (ms === 0) return;
    void this.world.clock.sleep(ms, signal).then(() => {
      if (!signal.aborted && this.state === CONNECTING) this.emit('timeout');
    });
  }

  send(message: Buffer): void {
    if (this.isOpen()) void this.server.hear(message);
  }

  sendPing(answered: () => void): void {
    if (this.isOpen()) answered();
  }

  disconnect(): void {
    this.close(true);
  }

  private isOpen(): boolean {
    return this.state === CONNECTED && !this.isSilent;
  }

  private async fallSilent(): Promise<void> {
    this.isSilent = true;
    this.server.close();
    await this.world.clock.sleep(MISSED_AFTER_MS);
    this.close(false);
  }

  private close(byClient: boolean): void {
    if (this.state === CLOSED) return;
    this.state = CLOSED;
    this.server.close();
    this.emit('disconnected', 1006, '', byClient);
  }
}
