/*
 * Checks that typed text outlives a reload, a reported database error and the end of the worker.
 * The tests depend on their order: they share one window and one line, which starts as "one" and
 * grows to "one two three four". No test waits for the storing between typing and trouble, so the
 * text has to be saved on the way out.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";

// What every window offers on its console.
declare function setDatabaseError(message: string): void;
declare function recreateTinyGraph(): Promise<void>;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  // Without a listener, the test's own driver would let the page go at once.
  page.on("dialog", () => {});
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n", "cells", "Enter", "one");
});
afterAll(() => application?.stop());

test("a window that is loaded anew first stores what was being typed", async () => {
  await reload(page);
  await page.locator("main").getByText("one").click();
});

test("what was typed until the database failed is there after a reload, and after a repair", async () => {
  await press(page, "End", " two");
  await page.evaluate(() => setDatabaseError("test"));
  await page.getByRole("button", { name: "Reload", exact: true }).click();
  await page.locator("main").getByText("one two").click();

  await press(page, "End", " three");
  await page.evaluate(() => setDatabaseError("test"));
  await page.getByText("Reloading does not help").click();
  await page.getByText("Repair the database").click();
  await page.locator("main").getByText("one two three").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("what was being typed survives that the worker ends and the window has to load anew at once", async () => {
  await page.locator("main").getByText("one two three").click();
  // Waits from before the trigger, or the load could be over before anyone listens.
  const loaded = page.waitForEvent("load");
  await press(page, "End", " four");
  // The promise is dropped inside the page, because the reload would cut off an evaluation that
  // waits for it.
  await page.evaluate(() => void recreateTinyGraph());
  await loaded;
  await page.locator("main").getByText("one two three four").waitFor();
});
