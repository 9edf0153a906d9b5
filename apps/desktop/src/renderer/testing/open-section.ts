import type { Page } from 'puppeteer-core';

/** Goes to a section of the window as a person does, by its entry in the sidebar. */
export async function openSection(page: Page, label: string): Promise<void> {
  const entry = `.nav-item[title^="${label}"]`;
  await page.locator(entry).click();
  await page.waitForSelector(`${entry}[aria-current]`);
}
