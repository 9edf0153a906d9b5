#!/usr/bin/env node
// Starts the current version of an installed Kestrova. No update replaces this file, so it does
// nothing else, and in words that any Node.js understands.
import { readFileSync } from 'node:fs';

const read = (file) => readFileSync(new URL(file, import.meta.url), 'utf8');

const folder = `./versions/${read('./current').trim()}`;
const { version, system, node, main } = JSON.parse(read(`${folder}/release.json`));

if (system === `${process.platform}-${process.arch}-${process.versions.modules}`) {
  import(`${folder}/${main}`);
} else {
  const [platform, processor] = system.split('-');
  console.error(
    `Kestrova ${version} needs Node.js ${node} for ${platform} on ${processor}; this is ` +
      `Node.js ${process.versions.node} for ${process.platform} on ${process.arch}.`,
  );
  process.exitCode = 1;
}
