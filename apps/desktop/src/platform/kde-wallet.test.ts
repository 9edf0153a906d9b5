import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { KeyringEncryption } from './credentials.ts';

/** A session that starts no keyring for whoever only asks for one. */
const BUS = `<busconfig>
  <type>session</type><listen>unix:tmpdir=/tmp</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

/** Stands in for KDE's wallet: the first question starts it, and is answered once others find it too. */
const CALLED = `#!/bin/sh
case "$*" in
  *' org.kde.kwalletd6 /modules/kwalletd6 org.kde.KWallet isEnabled')
    printf 'password of the test' | gnome-keyring-daemon --unlock --components=secrets
    until dbus-send --print-reply --dest=org.freedesktop.secrets / org.freedesktop.DBus.Peer.Ping
    do sleep 0.1; done ;;
  *) exit 1 ;;
esac`;

// In a file, and so a process, of its own: the keyring's client reads the bus's address only once.
test.runIf(process.platform === 'linux')(
  "KDE's wallet is called by its own name where no keyring has been started",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'kestrova-kde-'));
    writeFileSync(join(folder, 'bus.conf'), BUS);
    writeFileSync(join(folder, 'busctl'), CALLED, { mode: 0o755 });
    const bus = spawn('dbus-daemon', [
      `--config-file=${folder}/bus.conf`,
      '--nofork',
      '--print-address',
    ]);
    onTestFinished(() => {
      // The keyring ends with the bus it serves.
      bus.kill();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    });
    const [address] = await once(bus.stdout, 'data');
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    vi.stubEnv('XDG_DATA_HOME', folder);
    vi.stubEnv('XDG_RUNTIME_DIR', folder);

    const sealed = await new KeyringEncryption().encrypt('refresh token');
    expect(await new KeyringEncryption().decrypt(sealed)).toBe('refresh token');
  },
);
