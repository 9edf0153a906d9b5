import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DesktopCommandType } from '#shared/commands/types.ts';
import { policyRefusal, ReleasePolicy, releasePolicyStatus } from './policy.ts';
import { compareVersions } from './version.ts';

const reason = 'Its fee table is wrong.';
const retire = { below: '0.3.0', reason };
const pause = [{ commands: ['inventory.page'], from: '0.2.0', below: '0.2.5', reason }];
const policy = { schema: 1 as const, retire, pause };

test('versions are ordered by number, and a prerelease comes before its release', () => {
  const ordered = [
    '0.2.9',
    '0.2.10-alpha',
    '0.2.10-alpha.2',
    '0.2.10-alpha.10',
    '0.2.10-rc',
    '0.2.10',
  ];
  expect([...ordered].reverse().sort(compareVersions)).toEqual(ordered);
  expect(() => compareVersions('1.0', '1.0.0')).toThrow('not a version: 1.0');
});

test.each<[DesktopCommandType, string, 'retire' | 'pause' | null]>([
  ['listing.create', '0.2.4', 'retire'],
  ['listing.create', '0.3.0', null],
  ['command.stop', '0.2.4', null],
  ['release.check', '0.2.4', null],
  ['inventory.page', '0.2.4', 'pause'],
  ['inventory.page', '0.2.5', null],
  ['inventory.page', '0.1.0', null],
  ['inventory.groups', '0.2.4', null],
])('%s in version %s is stopped by %s', (type, version, rule) => {
  expect(policyRefusal(policy, version, type)).toMatchObject(
    rule ? { refused: true, rule } : { refused: false },
  );
});

test('a refusal says why and what helps', () => {
  expect(policyRefusal(policy, '0.2.4', 'listing.create')).toMatchObject({
    message:
      'Kestrova 0.2.4 can no longer change anything on Steam or CSFloat. Its fee table is wrong. Update to 0.3.0 or later to continue.',
  });
  expect(policyRefusal(policy, '0.2.4', 'inventory.page')).toMatchObject({
    message:
      'This action is paused in Kestrova 0.2.4. Its fee table is wrong. Update to 0.2.5 or later to use it again.',
  });
  expect(releasePolicyStatus(policy, '0.2.4', null)).toEqual({
    retired: retire,
    paused: [{ commands: ['inventory.page'], below: '0.2.5', reason }],
    fetchedAt: null,
  });
});

let folder: string;
let answer: () => Response;
const open = async () => {
  const opened = new ReleasePolicy(join(folder, 'release-policy.json'), async () => answer());
  await opened.load();
  return opened;
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-policy-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the last good policy outlives a silent host, a bad document and a restart', async () => {
  const first = new Date('2026-03-01T10:00:00.000Z');
  const later = new Date('2026-03-01T11:00:00.000Z');
  answer = () => Response.json({ ...policy, campaign: 'spring' });
  expect(await (await open()).refresh(first)).toBe('applied');

  const restarted = await open();
  expect(restarted.current()).toEqual(policy);
  expect(await restarted.refresh(later)).toBe('unchanged');
  expect(readFileSync(join(folder, 'release-policy.json'), 'utf8')).toContain(later.toISOString());

  const faults: [string, () => Response][] = [
    ['invalid', () => Response.json({ ...policy, pause: Array(51).fill(pause[0]) })],
    ['invalid', () => Response.json({ ...policy, retire: { below: '0.3', reason } })],
    ['unreachable', () => new Response('<html>')],
    ['unreachable', () => Response.json(policy, { status: 500 })],
    ['unreachable', () => Response.redirect('https://example.com/policy', 302)],
  ];
  for (const [result, fault] of faults) {
    answer = fault;
    expect(await restarted.refresh(later)).toBe(result);
    expect(restarted.current()).toEqual(policy);
  }
});
