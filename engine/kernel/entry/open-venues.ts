import { openCsfloat } from '#engine/csfloat/api/open-csfloat.ts';
import { openSteam, type SteamLibraries } from '#engine/steam/open-steam.ts';
import type { Clock } from '../clock.ts';
import type { Checkout, EnginePorts, Vault } from '../ports.ts';
import { SteamRests } from '../steam-rests.ts';
import { openWeb, type Wire } from '../web.ts';

/** The clients of the venues, and how to take leave of them. */
export interface Venues {
  ports: EnginePorts;
  close(): Promise<void>;
}

/** All that differs between the desk that ships and one over simulated venues. */
interface Outside {
  vault: Vault;
  checkout: Checkout;
  clock: Clock;
  wire: Wire;
  libraries: SteamLibraries;
}

export function openVenues({ vault, checkout, clock, wire, libraries }: Outside): Venues {
  const send = openWeb(wire, clock);
  const steamRests = new SteamRests(clock);
  const steam = openSteam(vault, clock, libraries, send, steamRests, checkout);
  const csfloat = openCsfloat(vault, clock, send);
  return { ports: { clock, csfloat, steamRests, ...steam.ports }, close: steam.close };
}
