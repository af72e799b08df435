import type { Page } from "playwright-core";

/** As a person does: the page first stores what it still holds. */
export async function reload(page: Page): Promise<void> {
  // Without a listener the driver answers "leave" to a page that asks to stay, and is sometimes quicker than the shell.
  const leaveToShell = () => {};
  page.on("dialog", leaveToShell);
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => location.reload());
  await loaded.finally(() => page.off("dialog", leaveToShell));
}
