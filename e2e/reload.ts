import type { Page } from "playwright-core";

/** As a person does: the page first stores what it still holds. */
export async function reload(page: Page): Promise<void> {
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => location.reload());
  await loaded;
}
