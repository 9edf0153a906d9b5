import type { EngineHostStatus, RemoteHostStatus } from '#shared/answers/engine-host.ts';
import type { KeyValueRow } from '../../kit/panels.tsx';
import { formatDateTime } from '../../lib/time/format.ts';

const STATES = {
  connected: { label: 'Connected', tone: 'positive', icon: 'check-circle' },
  connecting: { label: 'Connecting…', tone: 'accent', icon: 'loader' },
  unreachable: { label: 'Unreachable', tone: 'negative', icon: 'wifi-off' },
  refused: { label: 'Token refused', tone: 'negative', icon: 'x-circle' },
} as const;

/** Of a host whose line is open all the same. */
export const SILENT = { label: 'Not answering', tone: 'negative', icon: 'wifi-off' } as const;

export function describeState({ state }: RemoteHostStatus) {
  return STATES[state];
}

export function statusRows(status: EngineHostStatus | null, isSilent: boolean): KeyValueRow[] {
  const desktop = {
    label: 'This desktop',
    value: status ? `Kestrova ${status.desktopVersion}` : '…',
  };
  if (status?.kind !== 'remote') {
    return [{ label: 'Engine', value: status ? 'On this computer' : '…' }, desktop];
  }
  const { label, url, build, accounts, state, since } = status;
  return [
    { label: 'Engine', value: `${label} · ${url}` },
    desktop,
    { label: 'Host build', value: build ?? 'Not reported by this host' },
    { label: 'Accounts', value: accounts.join(', ') || (state === 'connected' ? 'None' : '…') },
    // It tells how long the line has been open, and not the silence.
    ...(isSilent ? [] : [{ label: 'Since', value: formatDateTime(since) }]),
  ];
}
