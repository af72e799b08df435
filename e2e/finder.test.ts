import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

const title = () => page.locator(".outline-title").first();
const results = () => page.getByRole("option").allTextContents();

async function writeDocument(...lines: string[]): Promise<void> {
  await page.keyboard.press("Control+n");
  const titleWithCaret = page.locator(".outline-title:focus");
  await expect.poll(() => titleWithCaret.allTextContents()).toEqual([expect.stringMatching(/^\W*$/)]);
  await press(page, ...lines.flatMap((line, index) => (index > 0 ? ["Enter", line] : [line])));
}

test("a line written a moment ago is found by keyboard alone, opened, and left again with Back", async () => {
  await writeDocument("Cell biology", "Mitochondria make energy", "Ribosomes build proteins");
  await writeDocument("Shopping list", "bread");
  await press(page, "Control+p");
  await page.getByRole("textbox", { name: "Find a note" }).waitFor();
  await expect.poll(results).toContain("Cell biology");
  await press(page, "ribos");
  await expect.poll(results).toEqual(["Ribosomes build proteinsCell biology", "Create “ribos”"]);
  await press(page, "Enter");
  await expect.poll(() => title().textContent()).toBe("Cell biology");
  await press(page, "End", "!");
  await page.getByText("Ribosomes build proteins!").waitFor();
  await page.getByRole("button", { name: "Back" }).click();
  await expect.poll(() => title().textContent()).toBe("Shopping list");
});

test("Enter without a pause takes the first hit for what was typed", async () => {
  await press(page, "Control+p", "mito", "Enter");
  await expect.poll(() => title().textContent()).toBe("Cell biology");
});

test("what is not there can be made", async () => {
  await press(page, "Control+p", "heat engines", "Enter");
  await expect.poll(() => title().textContent()).toBe("heat engines");
});

test("everything is found after a kill", async () => {
  await writeDocument("Last words");
  await page.waitForTimeout(3000);
  await application.restart();
  page = await application.window();
  await page.getByRole("button", { name: "Search" }).click();
  await press(page, "last wo");
  await expect.poll(results).toContain("Last words");
  await press(page, "Escape");
  expect(application.pageErrors).toEqual([]);
});

test("finds and replaces text in the open document", async () => {
  await writeDocument("Notes on cells", "a cell divides", "cells have Cell walls", "nothing here");
  await press(page, "Control+f", "cell");
  const matches = page.locator("[data-num-matches]");
  await expect.poll(() => matches.textContent()).toBe("1 of 3");
  await press(page, "Enter", "Enter");
  await expect.poll(() => matches.textContent()).toBe("3 of 3");
  const painted = () => page.evaluate(() => [...CSS.highlights.values()].flatMap((each) => [...each].map(String)));
  await expect.poll(painted).toEqual(["cell", "cell", "Cell"]);

  const lines = () => page.locator(".outline-text").allTextContents();
  await press(page, "Control+f");
  await expect.poll(lines).toEqual(["a cell divides", "cells have Cell walls"]);
  await press(page, "Control+f", "Tab", "unit");
  await page.locator('[data-test="Ctrl F Replace Button"]').click();
  await page.getByText("units have unit walls").waitFor();
  await press(page, "Escape", "Control+z");
  await page.getByText("cells have Cell walls").waitFor();
  await expect.poll(lines).toEqual(["a cell divides", "cells have Cell walls", "nothing here"]);
});

test("a filter shows lines in collapsed ones too, and whatever is written among them stays", async () => {
  await writeDocument("My garden", "roses need sun", "tools");
  await press(page, "Enter", "Tab", "rose scissors", "Enter", "Shift+Tab", "weeds", "ArrowUp", "ArrowUp");
  await press(page, "Control+ArrowUp");
  const lines = () => page.locator(".outline-text").allTextContents();
  await expect.poll(lines).toEqual(["roses need sun", "tools", "weeds"]);
  await press(page, "Control+f", "rose");
  await page.getByText("1 result in a collapsed bullet.").click();
  await expect.poll(lines).toEqual(["roses need sun", "tools", "rose scissors"]);

  await page.getByText("roses need sun").click();
  await press(page, "End", "Enter", "and water");
  // The notes were written, and the search has looked at them again.
  await page.waitForTimeout(1500);
  expect(await lines()).toEqual(["roses need sun", "and water", "tools", "rose scissors"]);
  await page.getByRole("button", { name: "Done" }).click();
  await expect.poll(lines).toEqual(["roses need sun", "and water", "tools", "weeds"]);
});

test("a line is moved by keyboard, and the caret goes on in the next one", async () => {
  await writeDocument("In tray", "call the plumber", "buy stamps");
  await press(page, "ArrowUp", "Control+Shift+m", "shopping", "Enter");
  await expect.poll(() => page.locator(".outline-text:focus").allTextContents()).toEqual(["buy stamps"]);
  await press(page, "Control+p", "plumber", "Enter");
  await expect.poll(() => title().textContent()).toBe("Shopping list");
});
