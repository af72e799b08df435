import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().click();
  await page.locator(".outline-title").click();
});
afterAll(() => application?.stop());

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    if (/^[A-Z]\w{2,}/.test(key)) await page.keyboard.press(key);
    else await page.keyboard.type(key);
  }
}

const lines = () =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>(".outline-line")].map((row) => {
      const text = row.querySelector(".outline-text")!.textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + text;
    }),
  );

test("what is typed without a pause is there after a kill, five seconds later", async () => {
  await press("Cells", "Enter", "one", "Enter", "two", "Enter", "three", "Tab", "Enter", "four");
  const written = ["one", "two", "  three", "  four"];
  expect(await lines()).toEqual(written);
  await page.waitForTimeout(5000);
  await application.restart();
  page = await application.window();
  await page.getByText("Cells").first().click();
  await expect.poll(lines).toEqual(written);
});

test("undo takes back one action at a time and leaves the caret in the outline", async () => {
  await page.locator(".outline-text", { hasText: "two" }).click();
  await press("End", "Enter", "new");
  await page.waitForTimeout(700);
  await press("Shift+Tab", "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  new", "  three", "  four"]);
  await press("Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  ", "  three", "  four"]);
  await press("Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
  await press("!");
  await expect.poll(lines).toEqual(["one", "two!", "  three", "  four"]);
  await press("Control+z", "Control+Shift+z", "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
});
