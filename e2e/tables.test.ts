import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste, pastePicture } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { indentedLines, withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

/** Row by row, with a star at the cell where the user is. */
const cells = (of = page) =>
  of.evaluate(() =>
    [...document.querySelectorAll(".outline-table-row")].map((row) =>
      [...row.querySelectorAll(".outline-table-cell")]
        .map((cell) => cell.textContent.replace(/[\u200B\u2060\uFEFF]/g, "") + (cell.matches(".is-active") ? "*" : ""))
        .join("|"),
    ),
  );
const shown = (...rows: string[]) => expect.poll(() => cells()).toEqual(rows);

async function choose(...path: string[]): Promise<void> {
  for (const label of path) await page.locator("[role^=menuitem]").getByText(label, { exact: true }).click();
}

/** In a document of its own, with the user in its first cell. */
async function beginTable(title: string): Promise<void> {
  await writeDocument(page, title, "/t");
  await page.getByText("Table", { exact: true }).first().waitFor();
  await press(page, "Enter");
  await expect.poll(async () => (await cells())[1]).toBe("*||");
}

/** What other programs would get. */
const copy = () =>
  page.evaluate(() => {
    const clipboardData = new DataTransfer();
    const event = new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
    return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]));
  });

test("a grid is typed into like a spreadsheet, and undo leads back to where each step was made", async () => {
  await writeDocument(page, "Grid", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "name", "Tab", "age", "Enter", "ann", "Tab", "7", "Enter");
  await shown("name|age|", "ann|7|", "*||", "||");
  // Who comes back to a value goes on below it.
  await press(page, "ArrowUp", "ArrowRight", "8", "Enter");
  await shown("name|age|", "ann|8|", "|*|", "||");
  await press(page, "Control+z");
  await shown("name|age|", "ann|7*|", "||", "||");
  // Beside names that are there already, one fills in a column.
  await press(page, "Escape", "ArrowLeft", "ArrowUp", "Tab", "age", "Enter");
  await shown("name|age|", "ann|7*|", "||", "||");
});

test("cells that are cut go where they are pasted", async () => {
  await press(
    page,
    "Escape",
    "ArrowLeft",
    "x",
    "Tab",
    "y",
    "Escape",
    "Shift+ArrowLeft",
    "Control+x",
    "ArrowRight",
    "Control+v",
  );
  await shown("name|age|", "|x|y*", "||", "||");
  await press(page, "Control+z");
  await expect.poll(async () => (await cells())[1]!.replace("*", "")).toBe("x|y|");
  // The first name belongs to the table itself.
  await press(page, "Control+ArrowUp", "Home", "Control+x", "ArrowDown", "ArrowDown", "Control+v");
  await shown("|age|", "x|y|", "name*||", "||");
});

test("the card of a cloze goes along with its cell", async () => {
  await writeDocument(page, "Cut cloze", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "organ", "Enter", "a {{heart}} pumps", "Escape");
  const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
  /** The card, and the cell that asks it. */
  const cards = () =>
    storedColumn<string>(
      file,
      "SELECT _id || ' ' || (doc ->> 'zibId') FROM cards WHERE length(doc ->> 'cardType') > 1",
    );
  await expect.poll(() => cards().length).toBe(1);
  const [id, cell] = cards()[0]!.split(" ");
  await press(page, "Control+x", "ArrowDown", "Control+v");
  await expect.poll(() => cards()[0]!.endsWith(cell!)).toBe(false);
  expect(cards().map((card) => card.split(" ")[0])).toEqual([id]);
});

test("what was learnt of a value goes along with its row", async () => {
  await beginTable("Cut row");
  await press(page, "emma", "Tab", "austen", "Escape");
  await page.locator(".outline-table-header-cell").nth(1).click({ button: "right" });
  await choose("Flashcards", "Name asks for this");
  const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
  /** The card, and the cell that asks it. */
  const cards = () =>
    storedColumn<string>(
      file,
      `SELECT cards._id || ' ' || quanta._id FROM cards JOIN quanta ON quanta._id = cards.doc ->> 'zibId'
       WHERE quanta.doc ->> '$.value[0]' = 'austen'`,
    );
  await expect.poll(cards).toHaveLength(1);
  const [id, cell] = cards()[0]!.split(" ");
  await page.locator(".outline-table-cell", { hasText: "austen" }).click();
  await press(page, "Escape", "Shift+ArrowLeft", "Control+x", "ArrowDown", "Control+v");
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(["||", expect.stringMatching(/^emma\|austen/)]);
  await expect.poll(cards).toEqual([expect.stringMatching(`^${id} (?!${cell})`)]);
});

test("a row that is cut into another table is asked in both directions if that asks so", async () => {
  await beginTable("To come");
  await press(page, "persuasion", "Tab", "jane", "Escape", "Shift+ArrowLeft", "Control+x");
  await beginTable("To learn");
  await page.locator(".outline-table-header-cell").nth(1).click({ button: "right" });
  await choose("Flashcards", "Both");
  await page.locator(".outline-table-body .outline-table-cell").first().click();
  await press(page, "Escape", "Control+v");
  await expect.poll(async () => (await cells())[1]).toMatch(/^persuasion\|jane/);
  const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
  const asked = () =>
    storedColumn<string>(
      file,
      `SELECT cards.doc ->> 'cardType' FROM cards JOIN quanta ON quanta._id = cards.doc ->> 'zibId'
       WHERE quanta.doc ->> '$.value[0]' = 'jane'`,
    );
  await expect.poll(asked).toHaveLength(2);
});

test("what refers to a row follows it into another table, and back with undo", async () => {
  await beginTable("Running");
  await press(page, "lift permit", "Tab", "due", "Escape");
  await beginTable("Shelved");
  await press(page, "Escape", "Control+ArrowDown", "ArrowDown", "see [[lift permit");
  await page.getByRole("option", { name: "lift permit" }).first().waitFor();
  await press(page, "Enter");
  const reference = page.locator(".outline-text .reference");
  await expect.poll(() => reference.allTextContents()).toEqual(["lift permit"]);
  const open = (title: string) => page.locator("aside [data-row]", { hasText: title }).click();
  const firstCell = page.locator(".outline-table-body .outline-table-cell").first();
  await open("Running");
  await shown("Name|Column 1|Column 2", "lift permit|due|", "||", "||");
  await firstCell.click();
  await press(page, "Escape", "Shift+ArrowRight", "Control+x");
  await open("Shelved");
  await reference.waitFor();
  await firstCell.click();
  await press(page, "Escape", "Control+v");
  await shown("Name|Column 1|Column 2", "lift permit|due*|", "||", "||");
  expect(await reference.allTextContents()).toEqual(["lift permit"]);
  await press(page, "Control+z");
  await shown("Name|Column 1|Column 2", "*||", "||", "||");
  expect(await reference.allTextContents()).toEqual(["lift permit"]);
  await press(page, "Control+Shift+z");
  await shown("Name|Column 1|Column 2", "lift permit*|due|", "||", "||");
  await open("Running");
  await shown("Name|Column 1|Column 2", "||", "||");
});

test("a day that is named in a cell leads to its page, also for who goes on at once", async () => {
  await writeDocument(page, "Days", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(
    page,
    "Enter",
    "day",
    "Tab",
    "!!tomorrow",
    "Enter",
    "Tab",
    "[[krebs",
    "Enter",
    "Tab",
    "[[calvin",
    "Enter",
  );
  await press(page, "Tab", "x", "Escape");
  await expect.poll(async () => (await cells()).join()).toMatch(/\|krebs,calvin\|x/);
  await page.locator(".outline-table-cell .reference").first().click();
  await expect.poll(() => page.locator(".outline-title").textContent()).toMatch(/\d/);
});

test("cells that are cut in one table leave it when they are pasted in another, also after a reload", async () => {
  await writeDocument(page, "Two grids", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "red", "Escape", "Control+ArrowDown", "ArrowDown", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter");
  const reds = () => cells().then((rows) => rows.flatMap((row, at) => (row.includes("red") ? at : [])));
  await expect.poll(async () => [(await cells()).length, await reds()]).toEqual([8, [0]]);
  await page.locator(".outline-table-cell", { hasText: "red" }).click();
  await press(page, "Escape", "Control+x");
  await reload(page);
  await page.locator(".is-cut", { hasText: "red" }).waitFor();
  await page.locator(".outline-table").nth(1).locator(".outline-table-cell").first().click();
  await press(page, "Escape", "Control+v");
  await expect.poll(reds).toEqual([4]);
  await press(page, "Control+z");
  await expect.poll(reds).toEqual([0]);
});

test("arrow keys lead through a table into the lines around it", async () => {
  await press(page, "Control+ArrowDown", "ArrowDown", "below");
  await page.locator(".outline-text", { hasText: "below" }).waitFor();
  await press(page, "ArrowUp", "z", "Escape");
  await expect.poll(async () => (await cells()).at(-1)).toContain("z");
});

test("a cut line moves into a cell, and undo has it wait again; where only a copy can come, a message says so", async () => {
  await writeDocument(page, "Cut", "one", "two", "three", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter");
  await shown("*||", "||", "||", "||");
  const linesWith = (text: string) => page.locator(".outline-text", { hasText: text });
  const dimmed = () => page.locator(".is-cut").allTextContents();
  const firstCell = async () => (await cells())[1]!.split("|")[1]!.replace("*", "");
  await linesWith("one").click();
  await press(page, "Shift+ArrowDown", "Shift+ArrowDown", "Shift+ArrowDown", "Control+x", "ArrowRight");
  await linesWith("two").click();
  await press(page, "Shift+ArrowDown", "Delete");
  await linesWith("two").waitFor({ state: "detached" });
  await page.locator(".outline-table-cell").nth(4).click();
  await press(page, "Control+v");
  await expect.poll(firstCell).toBe("onetwothree");
  await expect.poll(dimmed).toEqual([]);
  expect(await linesWith("one").count()).toBe(1);
  await press(page, "Control+z");
  await expect.poll(firstCell).toBe("");
  await expect.poll(dimmed).toEqual(["one", "three"]);
  await press(page, "Control+v", "Escape", "Control+z");
  await expect.poll(dimmed).toEqual(["one", "three"]);
  await expect.poll(firstCell).toBe("");
  await press(page, "x");
  await expect.poll(firstCell).toBe("x");
  await press(page, "Control+z");

  await page.locator(".outline-table-cell").nth(5).click();
  await press(page, "cell", "Escape", "Control+x");
  await expect.poll(dimmed).toEqual(["cell"]);
  await linesWith("three").click();
  await press(page, "End", "Control+v");
  await linesWith("threecell").waitFor();
  await page.getByText("still in its place").waitFor();
  expect(await dimmed()).toEqual([]);
  await page.locator(".outline-table-cell").nth(7).click();
  await press(page, "Escape", "Control+v");
  await expect.poll(async () => (await cells()).join().split("cell").length).toBe(3);
});

test("the sign of a tag gives one to the row, and that of a portal is words in a cell", async () => {
  await beginTable("Signs");
  await press(page, "a ##b", "Enter", "Enter", "((c", "Enter");
  await expect.poll(async () => (await cells()).slice(1)).toEqual(["a ||", "((c||", "*||"]);
});

test("a row that is a to-do is ticked beside its name, also while somebody writes in that", async () => {
  await page.locator(".outline-table-cell", { hasText: /^a / }).click();
  await press(page, "End", "/todo", "Enter");
  const box = page.getByRole("checkbox");
  await box.click();
  await expect.poll(() => box.ariaSnapshot()).toContain("[checked]");
  await press(page, "Control+z");
  await expect.poll(() => box.ariaSnapshot()).not.toContain("[checked]");
});

test("the first head of a grid is no row that could get a tag, and a picture can be pasted onto it, with its menu", async () => {
  await writeDocument(page, "Heads", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "a ##b", "Enter");
  await shown("a ##b||", "*||", "||", "||");
  await press(page, "ArrowUp");
  await pastePicture(page);
  await page.locator(".outline-table-cell", { hasText: "a ##b" }).locator("img").click({ button: "right" });
  const item = page.getByRole("menuitem", { name: "Crop Image" });
  await item.waitFor();
  // A menu takes the key a moment after it is seen: else the picture would stay selected, and be written over.
  await page.locator("[role=menu]:focus-within").waitFor();
  await press(page, "Escape");
  await item.waitFor({ state: "detached" });
});

test("copied cells become a table among lines, with their pictures and links", async () => {
  await press(page, "Escape", "ArrowRight", "see [[Heads");
  await page.getByRole("option", { name: "Heads" }).first().waitFor();
  await press(page, "Enter", "Escape", "Control+a", "Control+a", "Control+c");
  await writeDocument(page, "Heads again", "");
  await press(page, "Control+v");
  const table = page.locator(".outline-table");
  await table.locator(".reference", { hasText: "Heads" }).waitFor();
  await expect.poll(() => table.locator("img").count()).toBe(1);
});

test("a picture that is cut goes into a column of pictures, and not only its name", async () => {
  await beginTable("Pictures");
  await page.getByText("Column 2").click();
  await choose("Type", "Image");
  const cell = (at: number) => page.locator(".outline-table-body .outline-table-cell").nth(at);
  await cell(1).click();
  await pastePicture(page);
  await cell(1).locator("img").waitFor();
  await press(page, "Escape", "Control+x", "ArrowRight", "Control+v");
  await cell(2).locator("img").waitFor();
  await expect.poll(() => page.locator(".outline-table img").count()).toBe(1);
  // A column of numbers has no place for it.
  await page.getByText("Column 1").click();
  await choose("Type", "Number");
  await cell(0).click();
  await press(page, "Escape", "ArrowRight", "ArrowRight", "Control+x", "ArrowLeft", "Control+v");
  await expect.poll(async () => (await cells())[1]).toMatch(/^\|[^*|]+\*\|/);
  expect(await cell(2).locator("img").count()).toBe(1);
});

test("a picture that is pasted where an empty cell asks for one comes there once", async () => {
  await beginTable("Photos");
  await page.getByText("Column 1").click();
  await choose("Type", "Image");
  await page.locator(".outline-table-body .outline-table-cell").nth(1).click();
  await page.getByRole("dialog", { name: "Image" }).waitFor();
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
    await navigator.clipboard.write([new ClipboardItem({ "image/png": canvas.convertToBlob() })]);
  });
  const pictures = page.locator(".outline-table img");
  await press(page, "Control+v");
  await pictures.first().waitFor();
  await press(page, "Control+z");
  await expect.poll(() => pictures.count()).toBe(0);
});

test("a table is copied with the lines around it, though its rows stand elsewhere", async () => {
  await beginTable("Copied");
  await press(page, "emma", "Tab", "5", "Escape", "Control+ArrowDown", "ArrowDown", "behind");
  await press(page, "Control+a", "Control+a", "Control+c");
  await writeDocument(page, "Copies", "");
  await press(page, "Control+v");
  await expect.poll(() => indentedLines(page)).toEqual(["behind"]);
  await expect.poll(async () => (await cells()).slice(0, 2)).toEqual(["Name|Column 1|Column 2", "emma|5|"]);
  // It is no table of texts alone, which would have no cards.
  await page.locator("main .outline-table-column-type").first().waitFor();
});

test("the lines of a cell are written in like any others, and a search leads to each of them", async () => {
  await beginTable("Lists");
  await press(page, "emma", "Tab", "one", "Escape", "F2", " /ctl");
  await page.getByText("Turn Cell Into List").waitFor();
  await press(page, "Enter", "two", "Enter", "three", "Tab", "Escape");
  await shown("Name|Column 1|Column 2", "emma|one twothree*|", "||", "||");
  await press(page, "ArrowDown", "Control+f", "three");
  await expect.poll(() => page.locator("[data-num-matches]").textContent()).toBe("1 of 1");
  await press(page, "Escape");
  await expect.poll(async () => (await cells())[1]).toBe("emma|one twothree*|");
  // Backspace makes a text of the last line again.
  await press(page, "Enter", "Control+a", "Control+a", "Backspace", "four", "Home", "Backspace", "x", "Escape");
  await expect.poll(async () => (await cells())[1]).toBe("emma|xfour*|");
  await press(page, "F2", " /ctl");
  await page.getByText("Turn Cell Into List").waitFor();
  await press(page, "Enter", "Control+z", "y", "Escape");
  await expect.poll(async () => (await cells())[1]).toMatch(/^emma\|xfour .*y\*\|$/);
});

test("a card stays one in a cell of texts, and is words in one of numbers", async () => {
  await writeDocument(page, "Cards", "France >>Paris");
  await press(page, "Control+a", "Control+a", "Control+c");
  await beginTable("Words");
  await press(page, "ArrowRight", "Control+v");
  await shown("Name|Column 1|Column 2", "|France →Paris*|", "||", "||");
  // A second line makes no text of it when it goes.
  await press(page, "End", "Enter", "Backspace", "!", "Escape");
  await shown("Name|Column 1|Column 2", "|France →Paris!*|", "||", "||");
  await press(page, "Control+b");
  await page.locator(".outline-table-cell .mark-bold", { hasText: "Paris!" }).waitFor();
  await shown("Name|Column 1|Column 2", "|France →Paris!*|", "||", "||");
  await page.getByText("Column 2").click();
  await choose("Type", "Number");
  await press(page, "Escape");
  await page.locator(".outline-table-body .outline-table-cell").nth(5).click();
  await press(page, "Control+v", "Escape");
  await shown("Name|Column 1|Column 2", "|France →Paris!|", "||France → Paris*", "||");
});

test("words of another knowledge base stand among those of a cell, with their cloze, and are one step for undo", async () => {
  await beginTable("Foreign");
  await press(page, "ArrowRight", "see ");
  const words = `<span data-kessaro-knowledge-base="other" data-kessaro-rich-text='[{"i":"m","text":"moss","cId":"c"}]'>moss</span>`;
  await paste(page, { "text/html": words, "text/plain": "moss" });
  await page.locator(".outline-table-cell .mark-cloze", { hasText: "moss" }).waitFor();
  await expect.poll(async () => (await cells())[1]).toBe("|see moss*|");
  await press(page, "Control+z");
  await expect.poll(async () => (await cells())[1]).toBe("|see *|");
  await press(page, "Control+Shift+z", "Escape");
  await expect.poll(async () => (await cells())[1]).toBe("|see moss*|");
});

test("a to-do in a cell has its box, and is ticked without going into its list", async () => {
  await writeDocument(page, "To-dos", "buy milk", "/todo");
  await page.getByRole("option", { name: "To-do" }).first().waitFor();
  await press(page, "Enter", "call anna");
  await page.locator("[data-todo]", { hasText: "call anna" }).first().waitFor();
  await press(page, "Control+a", "Control+a", "Control+c");
  await beginTable("Chores");
  await press(page, "ArrowRight", "Control+v");
  await shown("Name|Column 1|Column 2", "|buy milkcall anna*|", "||", "||");
  await press(page, "Escape", "Escape");
  const box = page.locator(".outline-table-list-line").getByRole("checkbox");
  await box.click();
  await expect.poll(() => box.getAttribute("aria-checked")).toBe("true");
  await press(page, "Control+z");
  await expect.poll(() => box.getAttribute("aria-checked")).toBe("false");
});

test("two lines of a cell that are joined are its text, and one undo brings both back", async () => {
  await beginTable("Joined");
  await press(page, "one", "Tab", "one", " /ctl");
  await page.getByText("Turn Cell Into List").waitFor();
  await press(page, "Enter", "two");
  const lines = page.locator(".outline-table-list .outline-line");
  await expect.poll(() => lines.allTextContents()).toHaveLength(2);
  await press(page, "Home", "Backspace");
  await expect.poll(() => lines.count()).toBe(0);
  await press(page, "Control+z");
  await expect.poll(() => lines.allTextContents()).toHaveLength(2);
  await press(page, "Control+Shift+z");
  await expect.poll(() => lines.count()).toBe(0);
  await shown("Name|Column 1|Column 2", "one|one two*|", "||", "||");
});

test("a row that is made under a filter stays while it is written, and without the filter all rows are in order", async () => {
  await beginTable("Shelf");
  // A new table has three rows.
  await press(page, "emma", "Enter", "dune", "Enter", "ulysses", "Enter", "ivanhoe", "Escape");
  const filter = page.locator(".outline-table-bar button[aria-label=Filter]");
  await filter.click();
  await page.locator("[data-test='Query Text']").fill("un");
  await expect.poll(async () => (await cells()).slice(1)).toEqual(["dune||"]);
  await press(page, "Escape");
  await page.locator(".outline-table-add-row").click();
  await expect.poll(async () => (await cells()).length).toBe(3);
  await press(page, "walden");
  await filter.click();
  await page.locator("[data-test='Query Text']").fill("");
  await expect
    .poll(async () => (await cells()).slice(1).map((row) => row.replace("*", "")))
    .toEqual(["emma||", "dune||", "ulysses||", "walden||", "ivanhoe||"]);
  await press(page, "Escape");
});

test("a new row stands where it was asked for, while the table lists by itself what is new", async () => {
  const first = page.locator(".outline-table-body .outline-table-row").first();
  for (const name of ["three", "two"]) {
    await first.hover();
    await first.locator(".outline-table-row-handle").click();
    await choose("Insert row below");
    await press(page, name, "Escape");
  }
  const names = ["emma", "two", "three", "dune", "ulysses", "walden", "ivanhoe"];
  await expect
    .poll(async () => (await cells()).slice(1).map((row) => row.split("|")[0]!.replace("*", "")))
    .toEqual(names);
});

test("cells from a spreadsheet become a table, and a copy of that a table of its own", async () => {
  await writeDocument(page, "Prices", "");
  const html =
    "<style>td {color: red}</style><table><tr><td>tea</td><td>price</td></tr><tr><td rowspan=2>green</td><td><b>3</b></td></tr><tr><td>4</td></tr></table>";
  await paste(page, { "text/html": html, "text/plain": "tea\tprice\ngreen\t3\n\t4" });
  await shown("tea*|price", "green|3", "|4");
  await press(page, "Escape", "Control+ArrowDown", "ArrowDown", "Shift+ArrowUp", "Shift+ArrowUp");
  const copied = await copy();
  expect(copied["text/plain"]).toBe("tea\tprice\ngreen\t3\n\t4");
  await writeDocument(page, "More prices", "");
  await paste(page, copied);
  await shown("tea*|price", "green|3", "|4");
  await press(page, "coffee", "Escape");
  await page.locator("aside").getByText("Prices", { exact: true }).click();
  await shown("tea|price", "green|3", "|4");
  // It comes as it was also when it is there no longer.
  await page.locator(".outline-line .outline-text").last().click();
  await press(page, "Control+a", "Control+a", "Delete");
  await page.locator(".outline-table").waitFor({ state: "detached" });
  await paste(page, copied);
  await shown("tea*|price", "green|3", "|4");
  await page.locator(".outline-table-cell .mark-bold", { hasText: "3" }).waitFor();
});

test("a list of names becomes the names of rows, and none in the midst of a name", async () => {
  await beginTable("Guests");
  await paste(page, { "text/plain": "Anna\nBen\nCarla\nDora" });
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Dora*||");
  await paste(page, { "text/plain": "Emil\n\nFranz", "text/html": "<p>Emil</p><p></p><p><b>Franz</b></p>" });
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emil||", "Franz*||");
  await press(page, "F2");
  await paste(page, { "text/plain": "Gerd\nHans" });
  await page.getByText("Cannot paste multiple Zibs into table header cells.").waitFor();
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emil||", "Franz*||");
  // Nor over the name below.
  await press(page, "Escape", "ArrowUp", "F2", "Control+a");
  await paste(page, { "text/plain": "Gerd\nHans" });
  await press(page, "End", "a");
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emila*||", "Franz||");
});

async function beginTableWithDay(name: string): Promise<void> {
  await beginTable(name);
  await page.getByText("Column 1").click();
  await choose("Type", "Date");
  await page.locator(".outline-table-body .outline-table-cell").first().click();
  await press(page, "Escape");
  await paste(page, { "text/plain": "rent\t2026-06-15" });
  await shown("Name|Column 1|Column 2", "rent|June 15th, 2026*|", "||", "||");
}

test("days go to a spreadsheet in the form that it takes for one, also with the whole table", async () => {
  await beginTableWithDay("Paid");
  const selected = await copy();
  expect(selected["text/plain"]).toBe("rent\t2026-06-15");
  expect(selected["text/html"]).toContain("<td>2026-06-15</td>");
  await press(page, "Escape", "Control+ArrowDown", "ArrowDown", "Shift+ArrowUp", "Shift+ArrowUp");
  const table = await copy();
  expect(table["text/plain"]).toContain("rent\t2026-06-15\t");
  expect(table["text/html"]).toContain("<td>2026-06-15</td>");
});

test("the steps to a card are shown in a line, and not to somebody who fills in a table", async () => {
  await press(page, "ArrowDown", "Escape", "cells::small", "Enter", "Tab", "purpose;;");
  const guide = page.getByRole("note", { name: "Descriptor Cards" });
  await guide.waitFor();
  await page.locator(".outline-table-cell", { hasText: "rent" }).click();
  await press(page, "Tab", "Tab", "450", "Enter", "ArrowUp", "End", "F2", "0");
  await expect.poll(async () => (await cells())[1]).toBe("rent|June 15th, 2026|4500*");
  expect(await guide.count()).toBe(0);
});

test("a day that is copied alone is that day among words, and goes to a spreadsheet like others", async () => {
  await beginTableWithDay("Due");
  await page.locator(".outline-table-cell", { hasText: "June" }).click();
  await press(page, "Escape");
  const day = await copy();
  expect(day["text/plain"]).toBe("2026-06-15");
  await writeDocument(page, "Letter", "due ");
  await paste(page, day);
  await expect.poll(() => indentedLines(page)).toEqual(["due June 15th, 2026"]);
});

test("the cells of a page stand beside and below each other as they did there, with their raised signs", async () => {
  const html = `<table><tr><th><button>Where</button></th><th>Cells</th></tr><tr><td><p>Room</p><ul><li>5</li></ul></td>
    <td>10<sup>6</sup></td></tr><tr height=0><td></td><td></td></tr></table>`;
  const entries = { "text/html": html, "text/plain": "Where\nCells\nRoom\n5\n106" };
  await writeDocument(page, "Counted", "");
  await paste(page, entries);
  await shown("Where*|Cells", "Room\n5|106");
  await beginTable("Counts");
  await press(page, "a", "Enter", "b", "Enter", "last", "ArrowUp", "ArrowUp");
  await paste(page, entries);
  await shown("Name|Column 1|Column 2", "Where|Cells|", "Room\n5|106*|", "last||");
  await page.locator(".outline-table .mark-superscript", { hasText: "6" }).waitFor();
  // What was copied in another knowledge base.
  await press(page, "ArrowLeft");
  await paste(page, {
    "application/x-kessaro-cells": '{"owner":"other"}',
    "text/html": "<table><tr><td>a\nb</td><td>c</td></tr></table>",
    "text/plain": '"a\nb"\tc',
  });
  await shown("Name|Column 1|Column 2", "Where|Cells|", "a\nb|c*|", "last||");
});

test("a table gets columns for what is pasted beyond its last one", async () => {
  await beginTable("Narrow");
  await paste(page, { "text/plain": "a\tb\tc\td" });
  await shown("Name|Column 1|Column 2|Untitled", "a|b|c|d*", "|||", "|||");
});

test("in a small window the first column leaves the others room to be read", async () => {
  await page.setViewportSize({ width: 640, height: 480 });
  await press(page, "ArrowLeft");
  await shown("Name|Column 1|Column 2|Untitled", "a|b|c*|d", "|||", "|||");
  const isInSight = () =>
    page.locator(".outline-table-cell.is-active").evaluate((cell) => {
      const { x, y } = cell.getBoundingClientRect();
      return cell.contains(document.elementFromPoint(x + 4, y + 4));
    });
  await expect.poll(isInSight).toBe(true);
  await page.setViewportSize({ width: 1280, height: 720 });
});

test("options are chosen and made by typing, rows are sorted, and all of it is there after a crash", async () => {
  await beginTable("Books");
  await press(page, "emma", "Enter", "dune", "Enter");
  await page.getByText("Column 1").click();
  await choose("Type", "Single select");
  const rows = page.locator(".outline-table-body .outline-table-row");
  await rows.nth(0).locator(".outline-table-cell").nth(1).click();
  await press(page, "good", "Tab");
  await page.locator(".outline-table-option", { hasText: "good" }).waitFor();
  await rows.nth(1).locator(".outline-table-cell").nth(1).click();
  await page.getByLabel("Change this option").click();
  await choose("New option below");
  await press(page, "bad", "Enter");
  await page.locator(".outline-table-option", { hasText: "bad" }).waitFor();
  await page.locator(".outline-table-header-cell").first().click();
  await choose("Sort A to Z");
  const sorted = [expect.stringMatching("dune.*bad"), expect.stringMatching("emma.*good")];
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  await press(page, "Control+z");
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted.toReversed());
  await press(page, "Control+Shift+z");
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  const file = `${notesFolderIn(application.homeFolder)}/kessaro.db`;
  const sortedTables = "SELECT _id FROM quanta WHERE doc ->> '$.table_sort' IS NOT NULL";
  await expect.poll(() => storedColumn(file, sortedTables)).toHaveLength(1);
  await application.restart();
  page = await application.window();
  await page.locator(".outline-table").getByText("dune").waitFor();
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  await page.locator(".outline-table-option", { hasText: "good" }).click();
  await page.getByLabel("Change this option").click();
  await choose("Open");
  await page.locator(".outline-title", { hasText: "good" }).waitFor();
  expect(await page.getByRole("dialog", { name: "Options" }).count()).toBe(0);
});

test("several values of a cell are typed one behind the other, and one more Enter leads to the cell below", async () => {
  await beginTable("Crews");
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Multi select");
  await press(page, "ArrowDown", "ann", "Enter", "bob", "Enter", "Enter", "bob", "Enter", "Enter");
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob|", "|*|");
  // So it does for who has taken one away, or what was typed.
  await press(page, "Control+ArrowUp", "Enter", "Backspace", "x", "Backspace", "Enter");
  await shown("Name|Column 1|Column 2", "|ann|", "|bob*|", "||");
  // And for who has only looked.
  await press(page, "Enter", "Enter");
  await shown("Name|Column 1|Column 2", "|ann|", "|bob|", "|*|");
  await press(page, "Control+ArrowUp", "Enter", "bob", "Enter", "Enter", "Control+ArrowUp", "ArrowUp", "Enter");
  await choose("Type", "Single select");
  await press(page, "ArrowDown", "Enter", "Enter");
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob*|", "||");
  // What was typed also stays for who goes on by a click.
  const pressed = page.locator(".outline-table-body .outline-table-cell");
  await press(page, "eve");
  await pressed.first().click();
  await shown("Name|Column 1|Column 2", "*|annbob|", "|eve|", "||");
  // Where there is one, somebody may only have looked for another.
  await pressed.nth(4).click();
  await press(page, "ann");
  await pressed.first().click();
  await shown("Name|Column 1|Column 2", "*|annbob|", "|eve|", "||");
  // A double click opens one list: in another below it, the next Enter would choose the former value again.
  await page.locator(".outline-table-option", { hasText: "eve" }).dblclick();
  await press(page, "bob");
  const fields = page.getByPlaceholder("Find or create an option");
  await expect.poll(() => fields.evaluateAll((all) => all.map((each) => each.matches(":focus")))).toEqual([true]);
  await press(page, "Enter");
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob|", "|*|");
});

test("values are chosen where their note stands, and stand there as their column says", async () => {
  await beginTable("Novels");
  await press(page, "middlemarch", "Escape");
  const chooseForColumn = async (column: number, ...path: string[]) => {
    await page.locator(".outline-table-header-cell").nth(column).click({ button: "right" });
    await choose(...path);
  };
  await chooseForColumn(1, "Type", "Single select");
  await chooseForColumn(2, "Show in notes", "Beside the note");

  await writeDocument(page, "Reading", "nostromo");
  await withNotes(page, ["middlemarch", "nostromo"], async (book, line) => {
    const [tag] = await book!.typeParentZibAsync();
    await line!.addTypeParent(tag);
    const [status, place] = await tag!.slotsOfThisTagAsync();
    await line!.setSlotValue(status!._id, ["unread"]);
    await line!.setSlotValue(place!._id, ["on the desk"]);
  });
  const values = page.locator("[data-test='Property Value']");
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk", "unread"]);
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo", "  Column 1→unread"]);
  await values.nth(1).click();
  await page.getByPlaceholder("Find or create an option").waitFor();
  await press(page, "read", "Enter");
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk", "read"]);
  await values.first().click();
  await page.locator("[aria-label=Preview] .outline-title:focus").waitFor();
  await press(page, "End", " at home", "Escape");
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk at home", "read"]);
  expect(await indentedLines(page)).toEqual(["nostromo", "  Column 1→read"]);

  await page.locator("aside [data-row]", { hasText: "Novels" }).click();
  await expect.poll(async () => (await cells()).at(-1)).toBe("nostromo|read|on the desk at home");
  await chooseForColumn(1, "Show in notes", "Only in tables");
  await page.locator("aside [data-row]", { hasText: "Reading" }).click();
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo"]);
  await page.locator(".outline-text", { hasText: "nostromo" }).click();
  await press(page, "Shift+ArrowDown", "Control+c");
  await writeDocument(page, "Copied", "");
  await press(page, "Control+v");
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo"]);
  await page.locator("aside [data-row]", { hasText: "Reading" }).click();

  await values.first().click();
  await page.locator("[aria-label=Preview] .outline-title:focus").waitFor();
  await press(page, "End", "Enter", "below the lamp");
  await expect
    .poll(() => page.locator("[aria-label=Preview] .outline-text").allTextContents())
    .toEqual(["below the lamp"]);
});

test("undo takes back on screen what a menu has changed about a column", async () => {
  await beginTable("Undone");
  const heads = () => page.locator(".outline-table-header-cell").allTextContents();
  await press(page, "emma", "Tab", "good", "Escape");
  for (const path of [["Move right"], ["Type", "Created"]]) {
    const before = [await heads(), (await cells())[1]!.replace("*", "")];
    const now = async () => [await heads(), (await cells())[1]!.replace("*", "")];
    await page.locator(".outline-table-header-cell").nth(1).click({ button: "right" });
    await choose(...path);
    await expect.poll(now).not.toEqual(before);
    await press(page, "Control+z");
    await expect.poll(now).toEqual(before);
  }
});

test("the name of a table is typed at once after a click on it, and no cell is written over", async () => {
  await beginTable("Named");
  await press(page, "emma", "Escape");
  const title = page.locator(".outline-table-title");
  await title.click();
  await press(page, "novels", "Enter");
  await expect.poll(() => title.textContent()).toBe("novels");
  expect((await cells())[1]).toContain("emma");
});

async function pasteNineTables(): Promise<void> {
  const table = (number: number) =>
    `<p>Line ${number}</p><table>${Array.from({ length: 9 }, (_, row) => `<tr><td>${number}.${row}</td><td>b</td></tr>`).join("")}</table>`;
  await paste(page, { "text/html": Array.from({ length: 9 }, (_, number) => table(number)).join("") });
  await page.locator(".outline-table").first().waitFor();
}

test("a document with tables opens where it was read last, though their heights are not known yet", async () => {
  await writeDocument(page, "Timetables", "");
  await pasteNineTables();
  const cell = page.locator(".outline-table-cell", { hasText: "8.1" });
  const top = async () => Math.round((await cell.boundingBox())?.y ?? -1);
  await expect
    .poll(async () => {
      await page.locator(".outline-line").last().hover();
      await page.mouse.wheel(0, 3000);
      return cell.count();
    })
    .toBe(1);
  // A caret out of sight would be brought into view.
  await page.locator(".outline-text", { hasText: "Line 8" }).click();
  await cell.hover();
  await page.mouse.wheel(0, -300);
  await page.waitForTimeout(1500);
  const left = await top();
  await reload(page);
  await expect.poll(top).toBe(left);
});

test("what is composed of several keys comes whole into cells and into new rows, in the order in which it was written", async () => {
  await beginTable("Accents");
  const input = await page.context().newCDPSession(page);
  const compose = async (begun: string, text: string) => {
    await input.send("Input.imeSetComposition", { text: begun, selectionStart: 1, selectionEnd: 1 });
    await input.send("Input.insertText", { text });
  };
  await press(page, "zab", "Tab");
  await compose("´", "á");
  await press(page, "rbol", "Tab");
  await compose("に", "日本");
  await press(page, "Enter", "ArrowDown", "ana", "Enter");
  // The row is still being made.
  await compose("´", "Á");
  await press(page, "ngel", "Enter", "zo");
  await compose("´", "é");
  await shown("Name|Column 1|Column 2", "zab|árbol|日本", "||", "ana||", "Ángel||", "zoé*||");
});

test("who writes on below the last value of a column gets new rows, and who has filled it gets none", async () => {
  await beginTable("Amounts");
  await press(page, "ArrowRight", "1", "Enter", "2", "Enter", "3", "Enter");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3*|");
  await press(page, "45", "Enter");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45*|");
  await paste(page, { "text/plain": "6" });
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|6*|");
  // Pasted or changed anew, it is this value that is meant.
  await press(page, "7");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|7*|");
  await press(page, "Enter", "Backspace", "8");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|8*|");
  // Each row begins where the one before began.
  await press(page, "Tab", "paid", "Enter", "9");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|8|paid", "|9*|");
  // So does each that is corrected, also by somebody who goes back once more.
  await press(page, "Escape", "Control+ArrowUp", "10", "Tab", "no", "Enter");
  await press(page, "20", "Tab", "no", "Shift+Tab", "21", "Tab", "yes", "Enter", "30");
  await shown("Name|Column 1|Column 2", "|10|no", "|21|yes", "|30*|", "|45|", "|8|paid", "|9|");
});

test("Enter at a box leads on, at the end of a row that is typed and behind a blank that ticked it", async () => {
  await beginTable("Fees");
  await press(page, "ArrowRight", "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Checkbox");
  await press(
    page,
    "ArrowDown",
    "Home",
    "ann",
    "Tab",
    "5",
    "Tab",
    " ",
    "Enter",
    "bob",
    "Tab",
    "6",
    "Tab",
    "Enter",
    "cat",
  );
  await shown("Name|Column 1|Column 2", "ann|5|", "bob|6|", "cat*||");
  const ticked = page.locator(".outline-table [role=checkbox]");
  const ticks = () => ticked.evaluateAll((boxes) => boxes.map((box) => box.getAttribute("aria-checked")).join(" "));
  await expect.poll(ticks).toBe("true false false");
  await press(page, "Escape", "Control+ArrowUp", "End", " ", "Enter", " ", "Enter", " ");
  await expect.poll(ticks).toBe("false true true");
  await press(page, "Enter");
  await expect.poll(ticks).toBe("false true true");
  await press(page, "ArrowUp", "Enter");
  await expect.poll(ticks).toBe("false false true");
  // Who goes from box to box ticks them by it.
  await page.getByText("Column 1").click();
  await choose("Type", "Checkbox");
  await press(page, "ArrowDown", "Enter", "Tab", "Enter");
  // Where a number stood, there is a box as soon as it is ticked.
  await expect.poll(ticks).toBe("true true false false true");
});

test("a column is named by keys from its name, where letters write over none of its cells, and by a double click", async () => {
  await beginTable("Columns");
  await press(page, "abc", "Tab", "def", "ArrowUp", "date");
  await shown("Name|Column 1|Column 2", "abc|def*|", "||", "||");
  await press(page, "Enter", "Enter", "year", "Enter");
  await shown("Name|year|Column 2", "abc|def*|", "||", "||");
  await page.locator(".outline-table-column-name", { hasText: "year" }).dblclick();
  // Letters that would choose "Delete column" in the menu of the first click.
  await press(page, "definition", "Enter");
  await shown("Name|definition|Column 2", "abc|def*|", "||", "||");
});

test("the page of the day stays at its end, where one goes on writing, while its tables are drawn", async () => {
  const today = page.locator("aside").getByText("Today", { exact: true });
  await today.click();
  await page.locator(".outline-title", { hasNotText: "Timetables" }).waitFor();
  await page.locator("main .outline-text:focus").waitFor();
  await pasteNineTables();
  await page.locator("main").hover();
  await page.mouse.wheel(0, 300);
  await page.waitForTimeout(500);
  await page.locator("aside [data-row]", { hasText: "Timetables" }).click();
  await page.locator(".outline-title", { hasText: "Timetables" }).waitFor();
  await today.click();
  const caret = page.locator("main .outline-text:focus, main .outline-table-cell.is-active");
  await caret.waitFor();
  // The tables have their heights by then.
  await page.waitForTimeout(1500);
  const place = await caret.boundingBox();
  expect(place?.y).toBeGreaterThan(0);
  expect(place?.y).toBeLessThan(await page.evaluate(() => innerHeight));
});

test("a long table stands still where it was left, though it is taken to be lower now", async () => {
  await writeDocument(page, "Long", "");
  const row = `<tr><td>a</td><td>${"many words ".repeat(40)}</td></tr>`;
  await paste(page, { "text/html": `<table>${row.repeat(100)}</table>` });
  const table = page.locator(".outline-table");
  await table.hover();
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 2000);
      return table.evaluate((element) => element.getBoundingClientRect().bottom < innerHeight);
    })
    .toBe(true);
  await page.locator("aside [data-row]", { hasText: "Timetables" }).click();
  await page.locator(".outline-title", { hasText: "Timetables" }).waitFor();
  await page.locator("aside [data-row]", { hasText: "Long" }).click();
  await table.waitFor();
  await page.waitForTimeout(1000);
  const drawn = await table.elementHandle();
  await page.waitForTimeout(500);
  expect(await drawn!.evaluate((element) => element.isConnected)).toBe(true);
});

test("on the way up a long table, no cell is below the names of the columns that stay in sight", async () => {
  await writeDocument(page, "Upwards", "");
  const active = page.locator(".outline-table-cell.is-active");
  const header = `<tr><td>${"long name ".repeat(30)}</td><td>b</td></tr>`;
  await paste(page, { "text/html": `<table>${header}${"<tr><td>a</td><td>b</td></tr>".repeat(60)}</table>` });
  await active.waitFor();
  await press(page, "Escape", "Control+ArrowDown", ...Array(30).fill("ArrowUp"));
  const names = page.locator(".outline-table-sticky-inside");
  const gap = async () => {
    const above = (await names.boundingBox())!;
    return (await active.boundingBox())!.y - above.y - above.height;
  };
  await expect.poll(gap).toBeGreaterThanOrEqual(0);
});

test("days are typed into selected cells and into open calendars, and the arrow keys choose there", async () => {
  await beginTable("Deeds");
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Date");
  await press(page, "ArrowDown", "3 may 1791", "Enter", "12 march 1799", "Tab", "500", "Enter");
  await shown("Name|Column 1|Column 2", "|May 3rd, 1791|", "|March 12th, 1799|500", "|*|");
  await press(page, "Enter", "6 june 1801");
  // A press beside it takes the words, too.
  await page.locator(".outline-table-body .outline-table-cell").first().click();
  await press(page, "Tab", "Enter", "ArrowRight", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791*|", "|March 12th, 1799|500", "|June 6th, 1801|");
  // What is no day stays as it was written, and can be corrected.
  await press(page, "ArrowDown", "c. 1450", "Enter", "May 1756", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450|500", "|May 1756*|");
  await press(page, "ArrowUp", "Enter", " AD", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|May 1756*|");
  await press(page, "ArrowUp", "Enter", "?", "Escape", "Enter", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|May 1756*|");
  // An emptied field has neither.
  await press(page, "Enter", "Control+a", "Delete", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|*|");
  await press(page, "05/1756", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|05/1756*|");
  // Escape gives up the words in a filter, and not the filter.
  await page.locator(".outline-table-bar").getByText("Filter").click();
  const filter = page.getByRole("dialog");
  await filter.getByText("Name", { exact: true }).click();
  await choose("Column 1");
  await filter.getByText("Choose a day").click();
  await choose("Pick a day…");
  await press(page, "1 jan 1800", "Escape");
  await expect.poll(() => filter.count()).toBe(1);
  expect(await filter.getByText("Choose a day").count()).toBe(1);
  await press(page, "Escape");
});

test("right after a start, a table is copied with the days that nobody has looked at since", async () => {
  await beginTable("Loans");
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Date");
  await press(page, "ArrowDown", "ArrowLeft");
  // Keys wait while the type is changed. A paste that comes from no keyboard does not.
  await expect.poll(async () => (await cells())[1]).toBe("*||");
  // Only the last ones come on screen again.
  const rows = Array.from({ length: 100 }, (_, i) => `book ${i}\t${1900 + i}-06-15`).join("\n");
  await paste(page, { "text/plain": rows });
  await page.locator(".outline-table-cell.is-active", { hasText: "1999" }).waitFor();
  await reload(page);
  await page.locator(".outline-table-cell", { hasText: "book 99" }).click();
  await press(page, "Escape", "Control+a", "Shift+ArrowLeft");
  // Until the rows are read there is no copy. The first one has to be whole: a moment later the days may have come by themselves.
  let copied: string | undefined;
  await expect.poll(async () => (copied = (await copy())["text/plain"])).toBeDefined();
  expect(copied).toBe(rows);
});

test("a column that is longer than a full table shows is not pasted: the rest would stand beside no names", async () => {
  await beginTable("Stock");
  const column = (word: string) => Array.from({ length: 3001 }, (_, i) => `${word} ${i}`).join("\n");
  await press(page, "Escape");
  await paste(page, { "text/plain": column("item") });
  await page.locator(".outline-table-cell.is-active", { hasText: "item 3000" }).waitFor();
  await press(page, "Control+ArrowUp");
  await page.locator(".outline-table-cell.is-active", { hasText: "item 0" }).waitFor();
  await reload(page);
  await page.locator(".outline-table-cell", { hasText: "item 0" }).click();
  await press(page, "Escape", "ArrowRight");
  await paste(page, { "text/plain": column("price") });
  await page.getByText("Nothing was pasted").waitFor();
  expect((await cells())[1]).toBe("item 0|*|");
});

test("a picture that is dropped on a cell is in it, and one on a day comes below the table", async () => {
  await beginTable("Finds");
  const drop = (column: number) =>
    page
      .locator(".outline-table-body .outline-table-cell")
      .nth(column)
      .evaluate(async (cell) => {
        const dataTransfer = new DataTransfer();
        const canvas = new OffscreenCanvas(40, 30);
        canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
        dataTransfer.items.add(new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }));
        const { x: clientX, y: clientY } = cell.getBoundingClientRect();
        cell.dispatchEvent(new DragEvent("drop", { dataTransfer, clientX, clientY, bubbles: true, cancelable: true }));
      });
  await drop(2);
  await page.locator(".outline-table-cell.is-active img").waitFor();
  await press(page, "ArrowLeft", "ArrowUp", "Enter");
  await choose("Type", "Date");
  await drop(1);
  await page.locator(".outline-text img").waitFor();
  expect(await page.locator(".outline-table-cell img").count()).toBe(1);
});
