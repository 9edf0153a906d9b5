import type { Page } from 'puppeteer-core';
import { click } from './stage.ts';

/** Goes to a section of the window as a person does, by its entry in the sidebar. */
export async function openSection(page: Page, label: string): Promise<void> {
  const entry = `.nav-item[title^="${label}"]`;
  await click(page, entry);
  await page.waitForSelector(`${entry}[aria-current]`);
}
