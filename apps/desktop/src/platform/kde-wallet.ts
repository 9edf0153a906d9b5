import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/**
 * KDE starts its wallet at a login with a password. Where a computer logs in by itself, as SteamOS does,
 * it comes only when it is called by its own name. Answers false where there is none.
 */
export function startKdeWallet(): Promise<boolean> {
  // Once it answers this, it is found by the name of every keyring too.
  return askWallet('isEnabled');
}

/** Has whoever never used the wallet make one. Answers false where the keyring is not KDE's. */
export async function makeKdeWallet(): Promise<boolean> {
  const itsName = ['org.qtproject.Qt.QCoreApplication', 'applicationName'];
  return (
    (await isAnswered('get-property', 'org.freedesktop.secrets', '/MainApplication', ...itsName)) &&
    (await askWallet('open', 'sxs', 'kdewallet', '0', 'Kestrova'))
  );
}

async function askWallet(...question: string[]): Promise<boolean> {
  for (const wallet of ['kwalletd6', 'kwalletd5']) {
    const address = [`org.kde.${wallet}`, `/modules/${wallet}`, 'org.kde.KWallet'];
    if (await isAnswered('call', ...address, ...question)) return true;
  }
  return false;
}

function isAnswered(...request: string[]): Promise<boolean> {
  // In seconds: a person may have to think of a password.
  return promisify(execFile)('busctl', ['--user', '--timeout=600', ...request]).then(
    () => true,
    () => false,
  );
}
