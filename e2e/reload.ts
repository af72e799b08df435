import type { Page } from "playwright-core";

/** As a person does: the page first stores what it still holds. A bare `location.reload()` would leave that to the driver, which lets it go. */
export async function reload(page: Page): Promise<void> {
  const loaded = page.waitForEvent("load");
  await page.keyboard.press("Control+r");
  await loaded;
}
