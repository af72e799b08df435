import { afterEach, expect, test } from "vitest";
import { Application } from "./application.ts";

let application: Application;
afterEach(() => application?.stop());

test("what was typed a moment before the last window is closed is there at the next start", async () => {
  application = await Application.start();
  let page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await page.keyboard.press("Control+n");
  await page.waitForTimeout(1500);
  await page.keyboard.type("Cell biology");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Last words");
  // Without a listener, the test's own driver would let the page go at once.
  page.on("dialog", () => {});
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => application.processes(), { timeout: 20_000 }).toEqual([]);

  await application.restart();
  page = await application.window();
  await page.locator("main").getByText("Last words").waitFor({ timeout: 10_000 });
  expect(application.pageErrors).toEqual([]);
});
