import { vi } from 'vitest';
// It gives a clock to the libraries as they are loaded, and a process loads them once. So it comes
// first, whichever test needs them first.
import './steam/wire/library-time.ts';

// Runs before each test file of a process that runs many.

function refuse(): never {
  throw new Error(
    'This would change modules for the test files that follow in this process. Add this file to those that run alone, in vitest.config.ts.',
  );
}

Object.assign(vi, { mock: refuse, doMock: refuse, resetModules: refuse });

// A desk that the next file opens would take over what the last one has set for its own.
vi.unstubAllEnvs();
