import { afterEach, expect, test } from "vitest";
import { Application } from "../application.ts";
import { press } from "../press.ts";

// What every window offers on its console.
declare function setDatabaseError(message: string): void;

let application: Application;
afterEach(() => application?.stop());

test("what was typed until the database failed is there after a reload, and after a repair", async () => {
  application = await Application.start();
  const page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n");
  await page.waitForTimeout(1500);
  await press(page, "cells", "Enter", "one");
  await page.evaluate(() => setDatabaseError("test"));
  await page.getByRole("button", { name: "Reload", exact: true }).click();
  await page.locator("main").getByText("one").click();

  await press(page, "End", " two");
  await page.evaluate(() => setDatabaseError("test"));
  await page.getByText("Reloading does not help").click();
  await page.getByText("Repair the database").click();
  await page.locator("main").getByText("one two").waitFor();
  expect(application.pageErrors).toEqual([]);
});
