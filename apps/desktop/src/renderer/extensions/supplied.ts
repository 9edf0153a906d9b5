import { NO_EXTENSIONS, type WindowExtensions } from './extensions.ts';

/** A build that has extensions puts a module of its own in the place of this one. */
export const extensions: WindowExtensions = NO_EXTENSIONS;
