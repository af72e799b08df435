import type { Page } from "playwright-core";

/** Presses a word with a capital first letter as a key ("Enter", "Shift+Tab"), and types everything else. */
export async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    if (key.length > 1 && /^[A-Z]\S*$/.test(key)) await page.keyboard.press(key);
    else await page.keyboard.type(key);
  }
}
