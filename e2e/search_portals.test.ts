/*
 * Fills lists with a search and checks that their rows follow the notes while these are written,
 * undone or tagged in another window. The tests share one application and one page, and the second
 * goes on with the list, the rows and the caret that the first has left. Rows are read from the
 * screen by polling, because a list catches up only after the keys. The last test also looks into
 * the database for what the list has stored.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

/** Lines inside of a portal have its id behind their own. */
const ROWS = '[data-node-id*="@"] .outline-text';
const results = (of = page) => of.locator(ROWS).allTextContents();

/** Turns a line into a list. What is between braces names another note. */
async function makeList(line: string, query: string): Promise<void> {
  // The query is cut at its braces: 'contains "energy" and ^{Physics}' gives the name Physics, and
  // the text up to the brace as the first piece.
  const names = [...query.matchAll(/\{(.+?)\}/g)].map(([, name]) => name!);
  const texts = query.split(/\{.+?\}/);
  // The action is source text with the pieces already written into it, so it needs no variable
  // from here. It puts the pieces together again with a reference to the note after each, as long
  // as there is a named note left.
  const act = `async (list, ...named) => {
    await list.setViewType(2);
    const texts = ${JSON.stringify(texts)};
    await list.setSearchPortalQuery(texts.flatMap((text, i) => (named[i] ? [text, { i: "q", _id: named[i]._id }] : [text])));
  }`;
  // The line of the list comes first and the names follow in the order of the query, so that
  // `named[i]` belongs behind the piece with the same number.
  await withNotes(page, [line, ...names], act as unknown as (...zibs: ZibObject[]) => void);
}

test("a list on screen follows what is written below it, and undo takes back the words", async () => {
  await writeDocument(page, "Physics", "list", "Kinetic energy", "Mass");
  await makeList("list", 'contains "energy" and ^{Physics}');
  await expect.poll(() => results()).toEqual(["Kinetic energy"]);

  // The caret is still in "Mass", the line written last, which has no "energy" yet and so is
  // missing from the list.
  await press(page, "End", " is energy");
  await expect.poll(() => results()).toEqual(["Kinetic energy", "Mass is energy"]);
  await press(page, "Control+z");
  await expect.poll(() => results()).toEqual(["Kinetic energy"]);
  await expect.poll(() => page.locator(".outline-text:focus").textContent()).not.toContain("energy");
  await press(page, "Control+Shift+z");
  await expect.poll(() => results()).toEqual(["Kinetic energy", "Mass is energy"]);
});

test("a row in which somebody writes stays until the caret has left it", async () => {
  await page.locator(ROWS, { hasText: "Kinetic energy" }).click();
  await press(page, "End", "Control+Backspace", "force", "Enter", "more energy");
  // "Kinetic force" no longer fits the search, but Enter has moved the caret only to the next row
  // of the list, so it may not vanish yet.
  await expect.poll(() => results()).toEqual(["Kinetic force", "more energy", "Mass is energy"]);
  // The text also stands in a row of the list. The last match is the line itself further down, and
  // a click there takes the caret out of the list.
  await page.locator(".outline-text", { hasText: "Mass" }).last().click();
  await expect.poll(() => results()).toEqual(["more energy", "Mass is energy"]);
});

test("a note that another window tags is listed here live, and once", async () => {
  await writeDocument(page, "Far away", "hidden line");
  await writeDocument(page, "Tags", "school");
  await writeDocument(page, "Overview", "tagged");
  await makeList("tagged", "#{school}");
  await application.openWindow();
  const second = await application.window(1);
  await second.locator("aside").getByText("Tags", { exact: true }).click();
  await second.getByText("school").waitFor();
  await second.locator("aside").getByText("Far away").click();
  await second.getByText("hidden line").click();
  await press(second, "End", " ##school", "Enter");
  await expect.poll(() => results()).toEqual([expect.stringMatching("hidden line")]);
  await second.locator("aside").getByText("Overview").click();
  await expect.poll(() => results(second)).toEqual([expect.stringMatching("hidden line")]);
  await second.close();
  const file = `${notesFolderIn(application.homeFolder)}/kessaro.db`;
  const rows = `SELECT row.doc ->> '$.key[0]' FROM quanta list, json_each(list.doc, '$.portal_included') entry
    JOIN quanta row ON row._id = entry.key WHERE row.doc ->> '$.key[0]' LIKE 'hidden%'`;
  // The screen could hide a row that is stored twice. The query gives one result for each stored
  // entry of a list, so a duplicate would make two.
  await expect.poll(() => storedColumn(file, rows)).toHaveLength(1);
});
