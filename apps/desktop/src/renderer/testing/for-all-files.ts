import type { TestProject } from 'vitest/node';
import { serveWindow } from './served-window.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** Where the window is served that all files of a test run look at. */
    windowAddress: string;
  }
}

/** Builds and serves the window once for a whole test run. */
export default async function setup({ provide }: TestProject) {
  const served = await serveWindow();
  provide('windowAddress', served.address);
  return served.close;
}
