import {
  checkExtensions,
  type ExtensionSection,
  extensionSection,
} from '../lib/extensions/extensions.ts';
import { extensions } from '../lib/extensions/supplied.ts';
import type { DeskState } from './desk-state.ts';
import { SECTION_IDS, type SectionEntry } from './sections.ts';

// At load, so that a build whose sections clash never starts.
checkExtensions(extensions, SECTION_IDS);

export function extensionEntryOf(section: ExtensionSection): Omit<SectionEntry, 'group'> {
  const { label, icon, perAccount, blurb } = section;
  return { id: 'extension', label, icon, perAccount, blurb };
}

/** The extension's section that was chosen last. */
export function chosenExtension({ extensionId }: DeskState): ExtensionSection | undefined {
  return extensionSection(extensions, extensionId);
}
