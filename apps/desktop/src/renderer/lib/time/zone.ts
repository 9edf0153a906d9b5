import type { DesktopSettings, TimeSettings } from '#shared/answers/settings.ts';
import { engine } from '../engine.ts';
import { createStore, useStore } from '../store.ts';

const UTC = 'UTC';

const SYSTEM_ZONE = systemZone();

interface TimeZoneSnapshot {
  settings: TimeSettings;
  /** The zone in which the window writes every time. */
  resolved: string;
  system: string;
}

const timeZoneStore = createStore<TimeZoneSnapshot>({
  settings: { zone: null },
  resolved: SYSTEM_ZONE,
  system: SYSTEM_ZONE,
});

// Building a formatter costs far more than using it.
const formatters = new Map<string, Intl.DateTimeFormat>();

function systemZone(): string {
  try {
    return new Intl.DateTimeFormat().resolvedOptions().timeZone || UTC;
  } catch {
    return UTC;
  }
}

export function inZone(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify(options);
  let formatter = formatters.get(key);
  if (formatter === undefined) {
    const timeZone = timeZoneStore.read().resolved;
    formatter = new Intl.DateTimeFormat(undefined, { timeZone, ...options });
    formatters.set(key, formatter);
  }
  return formatter;
}

/** Takes the zone from the settings before the first draw; until it is known the system's serves. */
export async function startTime(): Promise<void> {
  try {
    publish(await engine.settings());
  } catch {
    // The system's own zone stands in.
  }
}

/** Nothing stands for the zone of the operating system. */
export async function chooseTimeZone(zone: string | null): Promise<void> {
  publish(await engine.writeTime({ zone }));
}

function publish({ time }: Pick<DesktopSettings, 'time'>): void {
  formatters.clear();
  timeZoneStore.publish({
    settings: time,
    resolved: time.zone && isKnown(time.zone) ? time.zone : SYSTEM_ZONE,
    system: SYSTEM_ZONE,
  });
}

/** The shell may know a zone that an older browser does not; writing a time in it would throw. */
function isKnown(timeZone: string): boolean {
  try {
    new Intl.DateTimeFormat(undefined, { timeZone });
    return true;
  } catch {
    return false;
  }
}

export function useTimeZone(): TimeZoneSnapshot {
  return useStore(timeZoneStore);
}

/** Browsers go on listing these zones by the names that their cities had once. */
const RENAMED: Readonly<Record<string, string>> = {
  'Africa/Asmera': 'Africa/Asmara',
  'America/Buenos_Aires': 'America/Argentina/Buenos_Aires',
  'America/Godthab': 'America/Nuuk',
  'Asia/Calcutta': 'Asia/Kolkata',
  'Asia/Katmandu': 'Asia/Kathmandu',
  'Asia/Rangoon': 'Asia/Yangon',
  'Asia/Saigon': 'Asia/Ho_Chi_Minh',
  'Atlantic/Faeroe': 'Atlantic/Faroe',
  'Europe/Kiev': 'Europe/Kyiv',
  'Pacific/Ponape': 'Pacific/Pohnpei',
  'Pacific/Truk': 'Pacific/Chuuk',
};

function presentName(zone: string): string {
  const renamed = RENAMED[zone];
  return renamed && isKnown(renamed) ? renamed : zone;
}

/** The zones a person can choose, "UTC" first. */
export function timeZones(): string[] {
  try {
    const zones = new Set(Intl.supportedValuesOf('timeZone').map(presentName));
    zones.delete(UTC);
    return [UTC, ...[...zones].sort()];
  } catch {
    return [UTC];
  }
}
