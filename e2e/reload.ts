import type { Page } from "playwright-core";

/** As a person does: the page first stores what it still holds. A bare `location.reload()` would leave that to the driver, which lets it go. */
export async function reload(page: Page): Promise<void> {
  // While the page starts, only the browser would answer this key, and it does not get it from a driver.
  await page.waitForFunction(() => !("earlyKeys" in window));
  const loaded = page.waitForEvent("load");
  await page.keyboard.press("Control+r");
  await loaded;
}
