import { memo, useEffect, useState } from 'react';
import { Caption } from '../kit/marks.tsx';
import { Panel, PanelHeader } from '../kit/panels.tsx';
import { OutcomeNotice, useTask } from '../kit/task.tsx';
import { systemName } from '../lib/system.ts';
import { formatDateTime } from '../lib/time/format.ts';
import { chooseTimeZone, timeZones, useTimeZone } from '../lib/time/zone.ts';
import { SavedSelect } from './saved-select.tsx';

/** The choice that follows the operating system. */
const SYSTEM = '';

// Building a formatter costs far more than using it, and there is one for each zone.
const offsetFormats = new Map<string, Intl.DateTimeFormat>();

function offsetFormatOf(timeZone: string): Intl.DateTimeFormat {
  const known = offsetFormats.get(timeZone);
  if (known) return known;
  const format = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'shortOffset' });
  offsetFormats.set(timeZone, format);
  return format;
}

/** "UTC+5:30": the offset in force at that instant. A zone that is not known is its own label. */
export function utcOffsetLabel(zone: string, at = new Date()): string {
  try {
    const parts = offsetFormatOf(zone).formatToParts(at);
    const offset = parts.find(({ type }) => type === 'timeZoneName')?.value;
    // Some browsers write no offset as "GMT+0".
    return offset?.replace(/^GMT(\+0$)?/, 'UTC').replace('-', '−') ?? zone;
  } catch {
    return zone;
  }
}

const withOffset = (zone: string) => `${zone} (${utcOffsetLabel(zone)})`;

const NO_ZONES: readonly string[] = [];

/** Reckoned while the page has nothing else to do: it takes hundreds of formatters. */
function useOffsets(): ReadonlyMap<string, string> {
  const [offsets, setOffsets] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    const found = new Map<string, string>();
    let left: string[] | undefined;
    const reckon = (idle: IdleDeadline) => {
      left ??= timeZones();
      while (left.length > 0 && idle.timeRemaining() > 0) {
        const zone = left.pop() ?? '';
        found.set(zone, ` (${utcOffsetLabel(zone)})`);
      }
      if (left.length === 0) setOffsets(found);
      else asked = requestIdleCallback(reckon);
    };
    let asked = requestIdleCallback(reckon);
    return () => cancelIdleCallback(asked);
  }, []);
  return offsets;
}

interface ZoneOptionsProps {
  zones: readonly string[];
  offsets: ReadonlyMap<string, string>;
}

/** A list finds what is typed by its first letters, and people type the city. */
const ZoneOptions = memo(function ZoneOptions({ zones, offsets }: ZoneOptionsProps) {
  const option = (zone: string, name: string) => (
    <option key={zone} value={zone}>
      {name + (offsets.get(zone) ?? '')}
    </option>
  );
  const cities = zones
    .filter((zone) => zone.includes('/'))
    .map((zone) => ({ zone, city: zone.slice(zone.lastIndexOf('/') + 1).replaceAll('_', ' ') }))
    .sort((one, other) => (one.city < other.city ? -1 : 1));
  return (
    <>
      {zones.map((zone) => option(zone, zone))}
      <optgroup label="By city">{cities.map(({ zone, city }) => option(zone, city))}</optgroup>
    </>
  );
});

export function TimeZonePanel() {
  const { settings, resolved, system } = useTimeZone();
  const task = useTask();
  const offsets = useOffsets();
  // Hundreds of choices would hold up the page, so they wait until somebody comes for them.
  const [zones, setZones] = useState(NO_ZONES);
  const { zone: stored } = settings;
  return (
    <Panel>
      <PanelHeader title="Time zone" icon="globe" />
      <div className="panel-body">
        <div className="setting">
          Show dates and times in
          <SavedSelect
            label="Time zone"
            className="time-zones"
            value={stored ?? SYSTEM}
            disabled={task.busy}
            onApproach={() => setZones((known) => (known === NO_ZONES ? timeZones() : known))}
            onSave={(zone) =>
              task.run(() => chooseTimeZone(zone === SYSTEM ? null : zone), {
                failed: 'The time zone could not be saved: ',
              })
            }
          >
            <option value={SYSTEM}>{`Match ${systemName()} · ${withOffset(system)}`}</option>
            {/* A browser lists one name of each zone, and another may be stored. */}
            {stored && !zones.includes(stored) && (
              <option value={stored}>{withOffset(stored)}</option>
            )}
            {zones.length > 0 && <ZoneOptions zones={zones} offsets={offsets} />}
          </SavedSelect>
        </div>
        <Caption icon="clock">
          Now {formatDateTime(new Date().toISOString())} · {withOffset(resolved)}
        </Caption>
        <OutcomeNotice outcome={task.outcome} />
      </div>
    </Panel>
  );
}
