import { spawnSync } from 'node:child_process';

const POLICY = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\CI\\Policy';

/**
 * Where this is on, Windows lets in no compiled package that few people have. What it says then is in its
 * own language, so we ask for the setting.
 */
export function isSmartAppControlOn(): boolean {
  if (process.platform !== 'win32') return false;
  const words = ['query', POLICY, '/v', 'VerifiedAndReputablePolicyState'];
  const { stdout } = spawnSync('reg', words, { encoding: 'latin1', windowsHide: true });
  return /REG_DWORD\s+0x1\s/.test(stdout ?? '');
}
