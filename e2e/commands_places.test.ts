/*
 * Tries a handful of commands in unusual places, such as table cells, a search portal, references
 * below a document and a card in practice. Every pair of place and command is one case: go to the
 * place, select a word, choose the command if it is offered, undo a change, and compare the stored
 * notes with those from before. The documents are written once, by the first case, and shared by
 * the rest, so a case that failed to restore them would disturb those after it.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type CommandId, commandTable } from "#client/editor/commands/command_table.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { storedNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
/**
 * The ids of the written documents, to which the comparison of notes is limited. They are set at
 * the end of writeAll, so notes must not be called earlier.
 */
let documents: string[];
const notes = () => storedNotes(page, documents);

const open = async (name: string) => {
  await page.locator("aside").getByText(name, { exact: true }).click();
  await page.locator(".outline-title", { hasText: name }).waitFor();
};
const goToLine = async (text: string) => {
  const line = page.locator(".outline-line .outline-text", { hasText: text });
  await line.first().click({ position: { x: 4, y: 8 } });
  await press(page, "End");
};
/**
 * The cells belong to the document "Places", which is opened first, so it doesn't matter where the
 * case before ended.
 */
const goToCell = async (text: string) => {
  await open("Places");
  await page.locator(".outline-table-cell", { hasText: text }).first().dblclick();
  await press(page, "End");
};

/** Each leaves the caret behind a word. */
const places: Record<string, () => Promise<void>> = {
  "a cell": () => goToCell("london"),
  "the name of a row": () => goToCell("ada"),
  "the lines of a cell": () => goToCell("south"),
  async "a row of a search portal"() {
    await open("Places");
    await goToLine("khufu");
  },
  async "a reference below a document"() {
    await open("Rivers");
    await goToLine("nile");
  },
  async "a card in practice"() {
    await open("Egypt");
    await page.evaluate("currentFocusedDocument().practiceAll()");
    await page.getByRole("button", { name: /edit/i }).first().waitFor();
    // The key opens the card for editing, and is pressed once the edit button shows that the card
    // is there. Waiting for the focused line keeps End from going elsewhere.
    await press(page, "e");
    await page.locator(".queue-edited-line:focus").waitFor();
    await press(page, "End");
  },
};

beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().waitFor();
});
afterAll(() => application?.stop());

/**
 * The order counts: "Egypt" refers to "Rivers", and the search portal in "Places" looks for the
 * card in "Egypt".
 */
async function writeAll(): Promise<void> {
  const ids: string[] = [];
  const write = async (...lines: string[]) => {
    await writeDocument(page, ...lines);
    ids.push(await page.evaluate("currentFocusedDocument()._id"));
  };
  await write("Rivers", "delta");
  await write("Egypt", "khufu>>pyramid", "the nile, one of the [[Rivers");
  await page
    .getByRole("option", { name: /^Rivers/ })
    .first()
    .waitFor();
  await press(page, "Enter");
  await write("Places", "");
  await press(page, "/sp", "Enter");
  await page.getByRole("dialog").locator("input").waitFor();
  await press(page, "khufu");
  await page.locator(".outline-text", { hasText: "khufu" }).waitFor();
  await press(page, "Escape");
  await page.locator(".outline-title").click();
  await press(page, "End", "Enter", "/t", "Enter");
  await page.locator(".outline-table-text:focus").waitFor();
  // Fills one row: "ada" is its name, "london" the first cell, and "north" the second, which the
  // command then turns into a list that takes "south".
  await press(page, "ada", "Tab", "london", "Tab", "north", " /ctl", "Enter");
  await page.locator(".outline-table-list .outline-text:focus").waitFor();
  await press(page, "south", "Escape");
  documents = ids;
}
// Each case leaves the documents as they were.
let written: Promise<void> | undefined;
// The longer limit is for the first case, which does all the writing.
beforeEach(() => (written ??= writeAll()), 60_000);

/** One for each thing that commands bring, and one that changes the note itself. */
const commands: CommandId[] = ["image", "selectionToTag", "portal", "simpleTable", "divider", "todo"];

describe.each(Object.keys(places))("in %s", (place) => {
  test.each(commands)("%s is not offered, or does something that one undo takes back", async (id) => {
    await places[place]!();
    await press(page, "Control+Shift+ArrowLeft");
    const before = await notes();
    // The page's errors add up over all cases, so only those after this count belong to the
    // present one.
    const errors = application.pageErrors.length;
    await press(page, "Control+/", commandTable[id].name.toLowerCase());
    const option = page.getByRole("option").filter({ has: page.getByText(commandTable[id].name, { exact: true }) });
    // An empty list may just not be filled yet. Once any option is there, a count of zero means
    // that the command isn't offered.
    await page.getByRole("option").first().waitFor();
    if ((await option.count()) > 0) {
      await option.first().click();
      const has = (selector: string) => page.locator(selector).count();
      const outcome = async () => {
        if (JSON.stringify(await notes()) !== JSON.stringify(before)) return "changed";
        return (await has("[role=dialog], [role=status], .work-in-progress")) > 0 ? "shown" : "nothing";
      };
      await expect.poll(outcome).not.toBe("nothing");
      // Undo is pressed only after a change. Where a command merely showed something, it would
      // take back a step of the writing.
      if ((await outcome()) === "changed") await press(page, "Control+z");
    }
    await press(page, "Escape", "Escape");
    await expect.poll(notes).toEqual(before);
    expect(application.pageErrors.slice(errors)).toEqual([]);
  });
});
