// What a test can expect of the system it runs on.

const isWindows = process.platform === 'win32';

/** On Windows a file's readers are those of its folder, and a person may make no links. */
export const hasFileModes = !isWindows;
export const hasLinks = !isWindows;

/** On Windows a process that was killed does not say by which signal. */
export const hasSignals = !isWindows;

/** For waits on a computer that may be slow or crowded. They end as soon as their state is there. */
export const patiently = { timeout: 240_000, interval: 100 };
