/*
 * Runs one application and works the menu behind the "More" button of a document: printing,
 * looking for text references, deleting with undo, choosing an icon and marking as finished. The
 * tests share one page and run in order, so notes written by one are still there for the next.
 * Small helpers choose entries in the menu and in the print dialog, hold printing open until it is
 * released, and read the page sizes out of a PDF. Errors collected from the page are compared with
 * an empty list once the application has stopped.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { untilNewDocument, withNotes, writeDocument } from "./written_notes.ts";

/**
 * Gives a type to a global of the page. The test process has no such value, so it may be used only
 * inside callbacks that `page.evaluate` sends over.
 */
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(async () => {
  // Read before the stop and compared after it, so that a failing comparison leaves no application
  // running. If the start failed, `errors` is undefined, which does not equal the empty list
  // either.
  const errors = application?.pageErrors;
  await application?.stop();
  expect(errors).toEqual([]);
});

/** In place of the browser's dialog, which nobody could answer here. The pages stay until `finishPrinting` is called. */
const holdPrinting = () =>
  page.evaluate(() => {
    const held = globalThis as unknown as { finishPrinting?(): void };
    // `finishPrinting` comes into being only when the page calls `print`, so its presence tells
    // that printing has begun. The casts are there because the real `print` returns nothing, while
    // this one returns a promise.
    window.print = () => new Promise<void>((resolve) => (held.finishPrinting = resolve)) as unknown as undefined;
  });

async function chooseInMenu(name: string): Promise<void> {
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("menuitem", { name, exact: true }).click();
}

/**
 * The button is found by a part of its name, the value only by the whole of it.
 */
async function chooseInDialog(name: string, value: string): Promise<void> {
  await page.getByRole("button", { name }).click();
  await page.getByRole("menuitemradio", { name: value, exact: true }).click();
}

/** The widths and heights of the pages, which the file has in plain words, in points. */
async function pagesAsPdf(): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  // `preferCSSPageSize` lets the size in the page's own styles win over the default paper of the
  // protocol; without it the chosen A5 would not show in the result.
  const { data } = await session.send("Page.printToPDF", { preferCSSPageSize: true });
  await session.detach();
  // Latin-1 turns each byte into one character, so the binary parts of the file cannot disturb the
  // search.
  const sizes = Buffer.from(data, "base64")
    .toString("latin1")
    .matchAll(/\/MediaBox \[0 0 ([\d.]+) ([\d.]+)\]/g);
  // A5 is 148 × 210 mm, which is 419.53 × 595.28 points and gives "420 × 595".
  return [...sizes].map(([, width, height]) => `${Math.round(Number(width))} × ${Math.round(Number(height))}`);
}

test("in the dark theme a long document with a wide table comes whole onto white paper, and the window is as before", async () => {
  const lines = Array.from({ length: 200 }, (_, index) => `Line ${index + 1}`);
  await writeDocument(page, "Report", "");
  await paste(page, { "text/plain": lines.join("\n") });
  await page.getByText("Line 200", { exact: true }).waitFor();
  // Enter has to wait until the entry is seen, as it is meant to choose it.
  await press(page, "Enter", "/grid");
  await page.getByText("Simple Table").first().waitFor();
  await press(page, "Enter");
  await page.locator(".outline-table").waitFor();
  // Its row grows where its column gets narrower.
  const lastCell = `${"some words ".repeat(12)}and the last of all`;
  await press(page, lastCell);
  await page.emulateMedia({ colorScheme: "dark" });
  await holdPrinting();
  const isDark = () => page.evaluate(() => document.documentElement.classList.contains("dark"));
  const scrollTop = () => page.evaluate(() => document.querySelector("#tile__document")!.scrollTop);
  const before = await scrollTop();

  // The second round shows that the first left nothing behind that hinders printing. `time` names
  // the round when the lines differ.
  for (const time of ["first", "second"]) {
    await chooseInMenu("Print");
    await chooseInDialog("Paper", "A5");
    await chooseInDialog("Margins", "Wide");
    await page.getByRole("dialog").getByRole("button", { name: "Print", exact: true }).click();
    await page.waitForFunction(() => "finishPrinting" in globalThis);
    // Here it is as wide as the paper has room for.
    const rightEdge = (selector: string) =>
      page.evaluate((found) => [...document.querySelectorAll(found)].at(-1)!.getBoundingClientRect().right, selector);
    expect(await rightEdge(".print-sheet .outline-table-cell")).toBeLessThanOrEqual(await rightEdge(".print-sheet"));

    // The colour scheme stays dark here, so the white background and the missing class must come
    // from the application.
    await page.emulateMedia({ media: "print", colorScheme: "dark" });
    const seen = (selector: string) => page.locator(`${selector}:visible`).allTextContents();
    // The text of the 200 lines comes first; what follows them is cut off before comparing.
    expect((await seen(".outline-text")).slice(0, 200), time).toEqual(lines);
    expect(await seen(".outline-table-text")).toContain(lastCell);
    expect([await seen(".outline-title"), await seen(":is(aside, header, button)")]).toEqual([["Report"], []]);
    expect(await page.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe("rgb(255, 255, 255)");
    expect(await isDark()).toBe(false);
    const pages = await pagesAsPdf();
    expect(pages.length).toBeGreaterThan(5);
    // The set folds equal sizes into one, so this holds only if every page is A5.
    expect(new Set(pages)).toEqual(new Set(["420 × 595"]));

    await page.emulateMedia({ media: "screen", colorScheme: "dark" });
    // Resolving the promise lets the application tidy up. The global must go too, or the next
    // round would take the old one for a new call of `print`.
    await page.evaluate("finishPrinting(); delete globalThis.finishPrinting");
    await page.locator("#print-theme-overlay").waitFor({ state: "detached" });
    expect(await isDark()).toBe(true);
    expect(await scrollTop()).toBe(before);
  }
});

test("what names a document in plain words is looked for once, below its lines", async () => {
  await writeDocument(page, "Diary", "Saw the Kingfisher today");
  await writeDocument(page, "Kingfisher", "A bird");
  for (const _ of ["first", "second"]) {
    await chooseInMenu("Find Text References");
    await page.locator(".outline-portal").getByText("Saw the Kingfisher today").waitFor();
  }
  // In the second round the wait above is already met by the first result, so only this exact list
  // rules out a repeated one.
  await expect
    .poll(() => page.locator(".outline-portal .outline-text").allTextContents())
    .toEqual(["Saw the Kingfisher today"]);
});

test("what only a deleted document led to is offered to go with it, and comes back with it", async () => {
  await writeDocument(page, "Trip", "with [[Osprey");
  // One match is the typed text itself; the second shows that there is a suggestion for Enter to
  // take.
  await page.getByText("Osprey").nth(1).waitFor();
  await press(page, "Enter", "!");
  await chooseInMenu("Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByRole("checkbox", { name: "Osprey" }).waitFor();
  await page.getByRole("button", { name: "Delete 1 too" }).click();
  await page.getByRole("button", { name: "Undo" }).click();
  await page.locator("aside").getByText("Trip").click();
  await page.locator(".outline-text", { hasText: "with Osprey!" }).waitFor();
});

test("a document has the icon that was chosen for it, and gives its place to the one around it when it is deleted", async () => {
  await writeDocument(page, "Birds");
  await withNotes(page, ["Birds", "Kingfisher"], async (birds, kingfisher) => {
    await kingfisher.setParent(birds);
  });
  // A click on the bullet opens the note as a document of its own, which the menu then acts on.
  await page.locator(".outline-line", { hasText: "Kingfisher" }).locator(".outline-bullet").click();
  await page.locator(".outline-title", { hasText: "Kingfisher" }).waitFor();
  await chooseInMenu("Icon");
  await page.getByRole("dialog").getByRole("combobox").fill("parrot");
  await page.keyboard.press("Enter");
  await page.getByText("🦜").first().waitFor();
  await chooseInMenu("Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expect.poll(() => page.locator(".outline-title").allTextContents()).toEqual(["Birds"]);
});

test("a menu goes with its document: over the next one it would delete that", async () => {
  await writeDocument(page, "Draft");
  await page.getByRole("button", { name: "More", exact: true }).click();
  // Had the menu never opened, the last wait of this test would pass without proving anything.
  await page.getByRole("menuitem", { name: "Delete", exact: true }).waitFor();
  await press(page, "Control+n");
  await untilNewDocument(page);
  await page.getByRole("menu").waitFor({ state: "detached" });
});

test("a finished document stands below the drafts, for those who want that", async () => {
  await page.waitForFunction(() => "UserDataStore" in globalThis);
  // The setting stays for whatever runs after this in the same application.
  await page.evaluate(() => UserDataStore.sidebarConfiguration.set("draft_finished_pinned"));
  await writeDocument(page, "Essay");
  const lists = () => page.locator("aside").first().innerText();
  // Only white space may stand between the heading and the name, so the essay has to be the first
  // in its group.
  await expect.poll(lists).toMatch(/Drafts\s+Essay/);
  await chooseInMenu("Mark as Finished");
  await expect.poll(lists).toMatch(/Finished\s+Essay/);
  await chooseInMenu("Mark as Draft");
  await expect.poll(lists).toMatch(/Drafts\s+Essay/);
});
