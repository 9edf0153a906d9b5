/*
 * Checks how offsets and shares are read and worded, including a zone that does not exist and is
 * its own label.
 */
import { expect, test } from 'vitest';
import { parseShare } from './applied-value.tsx';
import { utcOffsetLabel } from './time-zone.tsx';

test.each([
  ['UTC', '01', 'UTC'],
  ['Europe/London', '01', 'UTC'],
  ['Europe/London', '07', 'UTC+1'],
  ['America/Sao_Paulo', '01', 'UTC−3'],
  ['Asia/Kathmandu', '01', 'UTC+5:45'],
  ['Mars/Olympus', '01', 'Mars/Olympus'],
])('%s in month %s is %s', (zone, month, label) => {
  // Noon in mid-month is far from any change of clocks, so London gives UTC in January and UTC+1
  // in July.
  expect(utcOffsetLabel(zone, new Date(`2026-${month}-15T12:00:00Z`))).toBe(label);
});

test('a share is a decimal number from 0 to 100, with a point or a comma', () => {
  expect([' 12,5 ', '0', '100', '.5', '1e1'].map(parseShare)).toEqual([12.5, 0, 100, 0.5, 10]);
  for (const text of ['', '101', '-1', '1,000,5', '0x10', '5%'])
    expect(parseShare(text)).toBeNull();
});
