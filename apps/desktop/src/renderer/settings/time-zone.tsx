import { useMemo } from 'react';
import { Caption } from '../kit/marks.tsx';
import { Panel, PanelHeader } from '../kit/panels.tsx';
import { OutcomeNotice, useTask } from '../kit/task.tsx';
import { systemName } from '../lib/system.ts';
import { formatDateTime } from '../lib/time/format.ts';
import { chooseTimeZone, timeZones, useTimeZone } from '../lib/time/zone.ts';
import { SavedSelect } from './saved-select.tsx';

/** The choice that follows the operating system. */
const SYSTEM = '';

/** "UTC+5:30": the offset in force at that instant. A zone that is not known is its own label. */
export function utcOffsetLabel(zone: string, at = new Date()): string {
  try {
    const format = new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      timeZoneName: 'shortOffset',
    });
    const offset = format.formatToParts(at).find(({ type }) => type === 'timeZoneName')?.value;
    // Some browsers write no offset as "GMT+0".
    return offset?.replace(/^GMT(\+0$)?/, 'UTC').replace('-', '−') ?? zone;
  } catch {
    return zone;
  }
}

const withOffset = (zone: string) => `${zone} (${utcOffsetLabel(zone)})`;

export function TimeZonePanel() {
  const { settings, resolved, system } = useTimeZone();
  const task = useTask();
  const known = useMemo(() => new Map(timeZones().map((zone) => [zone, withOffset(zone)])), []);
  const { zone: stored } = settings;
  return (
    <Panel>
      <PanelHeader title="Time zone" icon="globe" />
      <div className="panel-body">
        <div className="setting">
          Show dates and times in
          <SavedSelect
            label="Time zone"
            value={stored ?? SYSTEM}
            disabled={task.busy}
            onSave={(zone) =>
              task.run(() => chooseTimeZone(zone === SYSTEM ? null : zone), {
                failed: 'The time zone could not be saved: ',
              })
            }
          >
            <option value={SYSTEM}>{`Match ${systemName()} · ${withOffset(system)}`}</option>
            {/* A browser lists one name of each zone, and another may be stored. */}
            {stored && !known.has(stored) && <option value={stored}>{withOffset(stored)}</option>}
            {[...known].map(([zone, label]) => (
              <option key={zone} value={zone}>
                {label}
              </option>
            ))}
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
