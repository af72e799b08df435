/*
 * Changes settings as a person does and checks that they count in other windows, after a reload
 * and in other knowledge bases. The tests share one application and depend on their order: the
 * first opens a second window, which must still be there when the knowledge base is deleted. That
 * test restarts the application and puts its new window into `page` for the last one. What became
 * of a deleted knowledge base is read from the folders on the disk.
 */
import { readdirSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { writeDocument } from "./written_notes.ts";

// What every window offers on its console.
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

const openMenu = async (name: string | RegExp) => {
  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menuitem", { name, exact: true }).click();
};
/**
 * The name may stand anywhere in that of the folder, so folders that were laid aside with
 * "deleted-" in front are counted too.
 */
const localFolders = () =>
  readdirSync(path.join(application.homeFolder, "kessaro")).filter((name) => name.includes("kessaro-local-"));

test("a choice counts at once in all windows, and the page leaves the caret where it was", async () => {
  await writeDocument(page, "Cell biology", "membrane");
  await page.keyboard.press("Control+Shift+N");
  const [, second] = await application.windows(2);
  await second.locator("aside").getByText("Cell biology").waitFor();
  await page.keyboard.press("Control+/");
  // The setting is found by one of its choices, as "dark" is no part of its title.
  await page.keyboard.type("dark");
  await page.getByText("Settings: Theme").click();
  await page.getByRole("button", { name: /^Theme/ }).click();
  await page.getByRole("menuitemradio", { name: "Dark" }).click();
  const isDark = (window: Page) => window.evaluate(() => document.documentElement.classList.contains("dark"));
  await expect.poll(() => Promise.all([page, second].map(isDark))).toEqual([true, true]);
  await page.keyboard.press("Escape");
  // No click comes before this key. The mark can only end up behind "membrane" if the caret has
  // its old place again.
  await page.keyboard.type("!");
  await page.locator(".outline-text").getByText("membrane!").waitFor();
});

test("what is typed into the search stays in its field, also once it has found the keys, which have a search of their own", async () => {
  await openMenu("Settings");
  await page.keyboard.type("shortcut");
  await page.getByRole("textbox", { name: "Find an action or a key" }).waitFor();
  // The word is typed in two parts. By the first, the search of the keys has appeared, and it must
  // not take the last letter: the outer field has to read "shortcuts".
  await page.keyboard.type("s");
  expect(await page.getByRole("textbox", { name: "Search settings" }).inputValue()).toBe("shortcuts");
  await page.keyboard.press("Escape");
});

test("styles of one's own come back with the window", async () => {
  await openMenu("Settings");
  await page.keyboard.type("custom css");
  await page.getByRole("button", { name: "Open page" }).click();
  await page.locator(".outline-title", { hasText: "Custom CSS" }).click();
  await press(page, "Enter", "aside { opacity: 0.9 }");
  const opacity = () =>
    page
      .locator("aside")
      .first()
      .evaluate((sidebar) => getComputedStyle(sidebar).opacity);
  await expect.poll(opacity).toBe("0.9");
  // The page with the styles is left before the reload, so they have to apply without being on the
  // screen.
  await page.locator("aside").getByText("All notes").click();
  await reload(page);
  await expect.poll(opacity).toBe("0.9");
});

test("the only knowledge base is deleted: another one begins everywhere, and the old one lies aside for good", async () => {
  // There is just one folder so far, and its name is needed later to recognize it among those laid
  // aside.
  const [folder] = localFolders();
  await openMenu("Settings of this knowledge base…");
  await page.getByRole("button", { name: "Delete…" }).last().click();
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByRole("textbox").last().fill("my note");
  await page.keyboard.press("Enter");
  await page.getByText('Canceled - "my note" doesn\'t match my notes').waitFor();
  // A name that is nearly right deletes nothing, and no folder has been added or renamed.
  expect(localFolders()).toEqual([folder]);

  await page.getByRole("button", { name: "Delete…" }).last().click();
  await page.getByRole("button", { name: "Continue" }).click();
  // The blank in front and the capitals are meant to be accepted: the name is compared without
  // them.
  await page.getByRole("textbox").last().fill(" MY NOTES");
  await page.keyboard.press("Enter");
  const windows = await application.windows(2);
  for (const window of windows) await window.getByText("Write your first note").waitFor();
  await expect.poll(localFolders).toContain(`deleted-${folder}`);
  // Two folders are left, the new one and the old one under its new name. The restart may neither
  // clear the old one away nor begin a third.
  const left = localFolders();
  expect(left.length).toBe(2);

  await application.restart();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
  expect(localFolders()).toEqual(left);
});

test("the pages of days get the new format of dates in every knowledge base, at the latest when it opens", async () => {
  const choose = async (name: string) => {
    // Listening begins before the clicks, so that a quick load isn't missed. A new knowledge base
    // loads only after it has been given a name.
    const loaded = page.waitForEvent("load");
    await page.locator("[data-test=knowledge-base-menu]").click();
    await page.getByRole("menu").getByText(name, { exact: true }).click();
    if (name === "New knowledge base") {
      await page.keyboard.type("Physics");
      await page.keyboard.press("Enter");
    }
    await loaded;
  };
  await page.locator("aside").getByText("Today", { exact: true }).click();
  // The title still has the ending of an ordinal, as in 1st or 22nd, which proves that the old
  // format was in use.
  await page.locator(".outline-title", { hasText: /th|st|nd|rd/ }).waitFor();
  await choose("New knowledge base");
  await page.locator("aside").getByText("Physics").waitFor();
  // Set while Physics is open, so the page of today in My notes cannot be on the screen. It must
  // have its new title, digits joined by hyphens, when it is opened again.
  await page.evaluate(() => UserDataStore.dateFormatting.set("YYYY-MM-DD"));
  await choose("My notes");
  await page.locator(".outline-title", { hasText: /\d{4}-\d\d-\d\d/ }).waitFor();
});
