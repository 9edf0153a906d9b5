/** The packaging may name another. */
declare const PACKAGED_VERSION: string | undefined;

/**
 * typeof does not throw for a name that nobody defined, so a run without packaging falls back to
 * the fixed version.
 */
export const APP_VERSION = typeof PACKAGED_VERSION === 'string' ? PACKAGED_VERSION : '0.2.4';

const VERSION_PATTERN = /^(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?$/;

interface Version {
  numbers: readonly [number, number, number];
  prerelease: string | null;
}

export function isVersion(text: string): boolean {
  return VERSION_PATTERN.test(text);
}

export function isPrerelease(version: string): boolean {
  return parseVersion(version).prerelease !== null;
}

/**
 * Throws on whatever isVersion refuses, so isPrerelease and compareVersions need text that would
 * pass it.
 */
function parseVersion(text: string): Version {
  const [, major, minor, patch, prerelease] = VERSION_PATTERN.exec(text) ?? [];
  if (major === undefined) throw new Error(`not a version: ${text}`);
  return {
    numbers: [Number(major), Number(minor), Number(patch)],
    prerelease: prerelease ?? null,
  };
}

/** Negative, zero or positive as the first is lower than, equal to or higher than the second. */
export function compareVersions(first: string, second: string): number {
  const a = parseVersion(first);
  const b = parseVersion(second);
  // Equal numbers give 0, which is falsy, and only then do the prereleases decide.
  return compareLists(a.numbers, b.numbers) || comparePrereleases(a.prerelease, b.prerelease);
}

// The order of Semantic Versioning: 1.0.0-alpha, -alpha.1, -alpha.beta, -beta, -rc.1, then 1.0.0.
function comparePrereleases(a: string | null, b: string | null): number {
  // A version without a prerelease is the higher one: 1.0.0 against 1.0.0-rc.1 gives 1 - 0 = 1,
  // and two plain versions give 0.
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  return compareLists(a.split('.'), b.split('.'));
}

type Identifier = number | string;

/**
 * The first pair that differs decides. Where one list runs out, the longer is higher: alpha.1
 * against alpha gives 1.
 */
function compareLists(a: readonly Identifier[], b: readonly Identifier[]): number {
  for (const [index, identifier] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    const difference = compareIdentifiers(identifier, other);
    if (difference !== 0) return difference;
  }
  return a.length - b.length;
}

function compareIdentifiers(a: Identifier, b: Identifier): number {
  const [numericA, numericB] = [isNumeric(a), isNumeric(b)];
  // Digits are compared as numbers, so rc.10 follows rc.9; as text it would come before.
  if (numericA && numericB) return Number(a) - Number(b);
  if (numericA !== numericB) return numericA ? -1 : 1;
  return a < b ? -1 : Number(a > b);
}

function isNumeric(identifier: Identifier): boolean {
  return /^\d+$/.test(String(identifier));
}
