/*
 * Drives one running application through Playwright with keys, clicks and paste events, and checks
 * how cells, lines, cards and pictures survive copying, cutting, pasting and undo. What is seen is
 * compared as one string per table row, with cells divided by "|" and "*" at the active cell; a
 * few tests read the stored cards from the database file instead. The window and its notes are
 * shared by the whole run, and several tests begin in the document that the one before left open,
 * so their order matters. Since the application settles in its own time, expectations are mostly
 * polled.
 */
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste, pastePicture } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { tablesOn } from "./table_steps.ts";
import { indentedLines, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
// Leaves the page at the empty start screen. The first test writes its document straight away, so
// the window has to be ready for input before this returns.
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
// The optional call keeps a failed start from being followed by a second error here: if start()
// throws, nothing was assigned.
afterAll(() => application?.stop());

/**
 * The helpers get a function and not the page itself, because this line runs while the file is
 * loaded, before beforeAll has assigned the page.
 */
const { cells, shown, choose, beginTable, copy } = tablesOn(() => page);

test("a grid is typed into like a spreadsheet, and undo leads back to where each step was made", async () => {
  await writeDocument(page, "Grid", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "name", "Tab", "age", "Enter", "ann", "Tab", "7", "Enter");
  // Enter after a row filled with Tab goes back to the column where the row was begun: from "age"
  // to "ann", and from "7" to the first cell of the third row.
  await shown("name|age|", "ann|7|", "*||", "||");
  // Who comes back to a value goes on below it.
  await press(page, "ArrowUp", "ArrowRight", "8", "Enter");
  // The same key goes straight down here, from the second cell of "ann" to the second cell below,
  // because no Tab led to the value.
  await shown("name|age|", "ann|8|", "|*|", "||");
  await press(page, "Control+z");
  // Undo restores the 7 and also makes its cell active again, though the caret had moved on to the
  // row below.
  await shown("name|age|", "ann|7*|", "||", "||");
  // Beside names that are there already, one fills in a column.
  await press(page, "Escape", "ArrowLeft", "ArrowUp", "Tab", "age", "Enter");
  // Typing "age" over "age" changes no text, so only the star tells where Enter went: below the
  // column, and not back to "ann" as in the first round.
  await shown("name|age|", "ann|7*|", "||", "||");
});

test("cells that are cut go where they are pasted", async () => {
  // Goes on in the grid of the test before, where "7" is active. Typing on a cell after Escape
  // writes over its value, so "ann|7|" becomes "x|y|" before both are cut.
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
  // Source and target overlap by one cell: x and y stood in columns 0 and 1 and go to 1 and 2. The
  // middle cell has to end up with x, so clearing what was cut must not wipe what has just been
  // pasted.
  await shown("name|age|", "|x|y*", "||", "||");
  await press(page, "Control+z");
  // The star is taken out, since only the values matter here and undo may leave any of the cells
  // active.
  await expect.poll(async () => (await cells())[1]!.replace("*", "")).toBe("x|y|");
  // The first name belongs to the table itself.
  await press(page, "Control+ArrowUp", "Home", "Control+x", "ArrowDown", "ArrowDown", "Control+v");
  // The name has left the first row for the third, and the row between them is as it was.
  await shown("|age|", "x|y|", "name*||", "||");
});

test("the right button copies cells and selected words, and cut cells go where it pastes them", async () => {
  await beginTable("By menu");
  // The words are made bold so that the double click further down can find them by their mark.
  await press(page, "Tab", "big words", "Control+a", "Control+b", "Enter");
  // Counts through the body only, three cells to a row: 1 is Column 1 of the first row, 4 is
  // Column 1 of the second, and 6 is the name of the third.
  const cell = (number: number) => page.locator(".outline-table-body .outline-table-cell").nth(number);
  const chooseAt = async (number: number, label: string) => {
    // Playwright would click the middle of the cell, which can lie beside short text. Near the
    // upper left corner the click comes to where the text begins.
    await cell(number).click({ button: "right", position: { x: 12, y: 12 } });
    await choose(label);
  };
  await chooseAt(1, "Copy");
  await chooseAt(2, "Paste");
  await shown("Name|Column 1|Column 2", "|big words|big words*", "||", "||");
  // A double click selects one word, so the next Copy takes "big" alone and not the whole cell.
  await cell(2)
    .locator(".mark-bold")
    .dblclick({ position: { x: 5, y: 5 } });
  await chooseAt(2, "Copy");
  await chooseAt(4, "Paste");
  await shown("Name|Column 1|Column 2", "|big words|big words", "|big*|", "||");
  // A click has put the caret into both.
  await cell(1).click();
  await chooseAt(1, "Cut");
  await cell(6).click();
  await chooseAt(6, "Paste");
  // The cut cell is empty only now that its words have arrived in the names column; the copies
  // made before stay.
  await shown("Name|Column 1|Column 2", "||big words", "|big|", "big words*||");
  // The exclamation mark comes behind the words because the caret is in the text. On a cell that
  // is merely selected it would have replaced them.
  await press(page, "!");
  await shown("Name|Column 1|Column 2", "||big words", "|big|", "big words!*||");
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
  // The card is written to the file some time after the keys, so the query is repeated until there
  // is one.
  await expect.poll(() => cards().length).toBe(1);
  // Each row of the query is "card cell" in one string. The space divides the two ids, which are
  // kept for comparison with the state after the move.
  const [id, cell] = cards()[0]!.split(" ");
  await press(page, "Control+x", "ArrowDown", "Control+v");
  // First waits until the card points to another cell. Only then does the comparison of ids below
  // say anything: the same card was moved, and none was made anew in its place.
  await expect.poll(() => cards()[0]!.endsWith(cell!)).toBe(false);
  expect(cards().map((card) => card.split(" ")[0])).toEqual([id]);
});

test("what was learnt of a value goes along with its row", async () => {
  await beginTable("Cut row");
  await press(page, "emma", "Tab", "austen", "Escape");
  // Among the header cells 0 is Name, so 1 is Column 1, where the second word was typed.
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
  // The query finds the card by the value of its cell. It therefore still finds it after the move,
  // when the value stands in a cell with another id.
  await expect.poll(cards).toHaveLength(1);
  const [id, cell] = cards()[0]!.split(" ");
  await page.locator(".outline-table-cell", { hasText: "austen" }).click();
  await press(page, "Escape", "Shift+ArrowLeft", "Control+x", "ArrowDown", "Control+v");
  // Row 0 is the header, so the slice takes the row that was cut from and the one pasted into. The
  // pattern leaves the end of the second open, where a star may stand.
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(["||", expect.stringMatching(/^emma\|austen/)]);
  // The lookahead demands the old card id followed by anything but the old cell id. With card "c1"
  // and cell "q1", "c1 q2" passes, while "c1 q1" and "c9 q2" fail.
  await expect.poll(cards).toEqual([expect.stringMatching(`^${id} (?!${cell})`)]);
});

test("a row that is cut into another table is asked in both directions if that asks so", async () => {
  await beginTable("To come");
  // No flashcards were chosen in this table, so the cards counted at the end can only come from
  // the setting of the table that the row is pasted into.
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
  // Both directions are stored as cards of the same cell, the one with the second word, so this
  // one query has to give two.
  await expect.poll(asked).toHaveLength(2);
});

test("what refers to a row follows it into another table, and back with undo", async () => {
  await beginTable("Running");
  await press(page, "lift permit", "Tab", "due", "Escape");
  await beginTable("Shelved");
  // From the table's last row one more ArrowDown leads out to the line below, where the reference
  // is written. The reference is thus in neither of the two rows that the test moves.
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
  // The selection covers the name and the value beside it, and the third cell of the row is empty.
  await press(page, "Escape", "Shift+ArrowRight", "Control+x");
  await open("Shelved");
  await reference.waitFor();
  await firstCell.click();
  await press(page, "Escape", "Control+v");
  await shown("Name|Column 1|Column 2", "lift permit|due*|", "||", "||");
  // A reference shows the name of what it refers to. If the paste had made a new row and dropped
  // the old one, it would have nothing left to take its text from.
  expect(await reference.allTextContents()).toEqual(["lift permit"]);
  await press(page, "Control+z");
  await shown("Name|Column 1|Column 2", "*||", "||", "||");
  expect(await reference.allTextContents()).toEqual(["lift permit"]);
  await press(page, "Control+Shift+z");
  await shown("Name|Column 1|Column 2", "lift permit*|due|", "||", "||");
  await open("Running");
  // Two rows are left of three: a row that goes to another table leaves its old one altogether,
  // and no empty row stays behind.
  await shown("Name|Column 1|Column 2", "||", "||");
});

test("cells that are cut in one table leave it when they are pasted in another, also after a reload", async () => {
  await writeDocument(page, "Two grids", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "red", "Escape", "Control+ArrowDown", "ArrowDown", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter");
  // cells() gives the rows of both grids in one list. The numbers of the rows with "red" tell the
  // grid as well: 0 is the first row of the upper one, 4 the first row of the lower one.
  const reds = () => cells().then((rows) => rows.flatMap((row, at) => (row.includes("red") ? at : [])));
  // Waits for four rows from each grid, so that the numbers used below mean what they should.
  await expect.poll(async () => [(await cells()).length, await reds()]).toEqual([8, [0]]);
  await page.locator(".outline-table-cell", { hasText: "red" }).click();
  await press(page, "Escape", "Control+x");
  await reload(page);
  // The mark of a cut cell comes back after the reload. Waiting for it makes sure that the cut is
  // known again before anything is pasted.
  await page.locator(".is-cut", { hasText: "red" }).waitFor();
  await page.locator(".outline-table").nth(1).locator(".outline-table-cell").first().click();
  await press(page, "Escape", "Control+v");
  await expect.poll(reds).toEqual([4]);
  await press(page, "Control+z");
  // One undo works across both grids: the word leaves the lower one and is back in the upper one.
  await expect.poll(reds).toEqual([0]);
});

test("arrow keys lead through a table into the lines around it", async () => {
  // Still in the document with the two grids. The word goes into the line after the lower one, and
  // ArrowUp from there has to reach that grid's last row.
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
  // Reads the second cell of the second row, the one clicked below as number 4: three cells of the
  // first row, then one more.
  const firstCell = async () => (await cells())[1]!.split("|")[1]!.replace("*", "");
  await linesWith("one").click();
  // The first Shift+ArrowDown takes the line itself, so three of them select three lines.
  // ArrowRight then gives up the selection, while the cut goes on waiting.
  await press(page, "Shift+ArrowDown", "Shift+ArrowDown", "Shift+ArrowDown", "Control+x", "ArrowRight");
  await linesWith("two").click();
  await press(page, "Shift+ArrowDown", "Delete");
  await linesWith("two").waitFor({ state: "detached" });
  await page.locator(".outline-table-cell").nth(4).click();
  await press(page, "Control+v");
  // "two" was deleted after the cut and is pasted all the same: the text comes from what was taken
  // at the cut, not from the lines that are left.
  await expect.poll(firstCell).toBe("onetwothree");
  await expect.poll(dimmed).toEqual([]);
  expect(await linesWith("one").count()).toBe(1);
  await press(page, "Control+z");
  await expect.poll(firstCell).toBe("");
  // The two lines are back and marked as cut once more. "two" is not among them, since it was
  // deleted in a step of its own that is not undone here.
  await expect.poll(dimmed).toEqual(["one", "three"]);
  await press(page, "Control+v", "Escape", "Control+z");
  await expect.poll(dimmed).toEqual(["one", "three"]);
  await expect.poll(firstCell).toBe("");
  await press(page, "x");
  await expect.poll(firstCell).toBe("x");
  await press(page, "Control+z");

  await page.locator(".outline-table-cell").nth(5).click();
  await press(page, "cell", "Escape", "Control+x");
  // A new cut takes the place of the one that was waiting: "one" and "three" are no longer marked.
  await expect.poll(dimmed).toEqual(["cell"]);
  await linesWith("three").click();
  await press(page, "End", "Control+v");
  await linesWith("threecell").waitFor();
  await page.getByText("still in its place").waitFor();
  // Words put into the midst of a line leave the cell where it is, and the cut is over with that.
  // What is pasted next is a plain copy.
  expect(await dimmed()).toEqual([]);
  await page.locator(".outline-table-cell").nth(7).click();
  await press(page, "Escape", "Control+v");
  // Splitting at a word that occurs twice gives three parts: the cell that was never emptied and
  // the copy in cell 7. "threecell" is a line and does not count.
  await expect.poll(async () => (await cells()).join().split("cell").length).toBe(3);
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
  // Goes on in "Heads": from the head with the picture to the one beside it, which gets the link.
  await press(page, "Escape", "ArrowRight", "see [[Heads");
  await page.getByRole("option", { name: "Heads" }).first().waitFor();
  await press(page, "Enter", "Escape", "Control+a", "Control+a");
  // Other programs get what one sees, and nothing of a picture that may be cut off or painted over.
  await expect.poll(async () => (await copy())["text/html"]).toMatch(/^<table [\w-]+="[\w-]+"><tbody>.*see Heads/);
  // The copy() above only hands back the entries. Control+v reads the clipboard itself, so that is
  // filled with the keys here.
  await press(page, "Control+c");
  await writeDocument(page, "Heads again", "");
  await press(page, "Control+v");
  const table = page.locator(".outline-table");
  await table.locator(".reference", { hasText: "Heads" }).waitFor();
  // The picture is looked for in the header, so the first row has to arrive as a head and not as
  // an ordinary row.
  await table.locator(".outline-table-header img").waitFor();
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
  // One picture in the whole table: it has come to the Image column and has left the text column.
  await expect.poll(() => page.locator(".outline-table img").count()).toBe(1);
  // A column of numbers has no place for it.
  await page.getByText("Column 1").click();
  await choose("Type", "Number");
  await cell(0).click();
  await press(page, "Escape", "ArrowRight", "ArrowRight", "Control+x", "ArrowLeft", "Control+v");
  // Column 1 must hold some text and be active, whatever the words are. The next line checks the
  // other half: the picture stays in Column 2, for text alone is no move.
  await expect.poll(async () => (await cells())[1]).toMatch(/^\|[^*|]+\*\|/);
  expect(await cell(2).locator("img").count()).toBe(1);
});

test("a picture that is pasted where an empty cell asks for one comes there once", async () => {
  await beginTable("Photos");
  await page.getByText("Column 1").click();
  await choose("Type", "Image");
  await page.locator(".outline-table-body .outline-table-cell").nth(1).click();
  await page.getByRole("dialog", { name: "Image" }).waitFor();
  // Puts a real picture on the clipboard from within the page, because the keys that follow paste
  // from there. The rectangle gives the canvas something to show.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
    await navigator.clipboard.write([new ClipboardItem({ "image/png": canvas.convertToBlob() })]);
  });
  const pictures = page.locator(".outline-table img");
  await press(page, "Control+v");
  await pictures.first().waitFor();
  await press(page, "Control+z");
  // A single undo leaves no picture at all. Had the cell and its open dialog both taken the paste,
  // one could remain.
  await expect.poll(() => pictures.count()).toBe(0);
  // Also behind the name that somebody has begun with.
  await press(page, "nest", "Control+v");
  await pictures.first().waitFor();
  await press(page, "Enter");
  // The picture adds nothing to the text of the row, so the name has to stand there unchanged, and
  // Enter has taken the star to another row.
  await expect.poll(async () => (await cells())[1]).toBe("|nest|");
});

test("a table is copied with the lines around it, though its rows stand elsewhere", async () => {
  await beginTable("Copied");
  await press(page, "emma", "Tab", "5", "Escape", "Control+ArrowDown", "ArrowDown", "behind");
  await press(page, "Control+a", "Control+a", "Control+c");
  await writeDocument(page, "Copies", "");
  await press(page, "Control+v");
  // Only the line counts as one here. The rows of the table are no lines of the document and are
  // compared separately below.
  await expect.poll(() => indentedLines(page)).toEqual(["behind"]);
  await expect.poll(async () => (await cells()).slice(0, 2)).toEqual(["Name|Column 1|Column 2", "emma|5|"]);
  // It is no table of texts alone, which would have no cards.
  await page.locator("main .outline-table-column-type").first().waitFor();
});

test("a card stays one in a cell of texts, and is words in one of numbers", async () => {
  await writeDocument(page, "Cards", "France >>Paris");
  await press(page, "Control+a", "Control+a", "Control+c");
  await beginTable("Words");
  await press(page, "ArrowRight", "Control+v");
  // The arrow with no space behind it is how a card in a cell reads. Where the card has become
  // plain words, as at the end of this test, a space follows it.
  await shown("Name|Column 1|Column 2", "|France →Paris*|", "||", "||");
  // A second line makes no text of it when it goes.
  await press(page, "End", "Enter", "Backspace", "!", "Escape");
  await shown("Name|Column 1|Column 2", "|France →Paris!*|", "||", "||");
  // After Escape the cell is selected and not its text, so bold applies to the whole content, and
  // the card has to outlast that too.
  await press(page, "Control+b");
  await page.locator(".outline-table-cell .mark-bold", { hasText: "Paris!" }).waitFor();
  await shown("Name|Column 1|Column 2", "|France →Paris!*|", "||", "||");
  await page.getByText("Column 2").click();
  await choose("Type", "Number");
  await press(page, "Escape");
  await page.locator(".outline-table-body .outline-table-cell").nth(5).click();
  await press(page, "Control+v", "Escape");
  // The clipboard still holds the line copied at the beginning, hence no exclamation mark. Cell 5
  // is Column 2 of the second row, now a column of numbers.
  await shown("Name|Column 1|Column 2", "|France →Paris!|", "||France → Paris*", "||");
});

test("words of another knowledge base stand among those of a cell, with their cloze, and are one step for undo", async () => {
  await beginTable("Foreign");
  await press(page, "ArrowRight", "see ");
  // The visible text is only "moss"; the cloze is described in the attribute. The entries are
  // written by hand because no second knowledge base runs here.
  const words = `<span data-kessaro-knowledge-base="other" data-kessaro-rich-text='[{"i":"m","text":"moss","cId":"c"}]'>moss</span>`;
  await paste(page, { "text/html": words, "text/plain": "moss" });
  await page.locator(".outline-table-cell .mark-cloze", { hasText: "moss" }).waitFor();
  await expect.poll(async () => (await cells())[1]).toBe("|see moss*|");
  await press(page, "Control+z");
  // One undo takes away the words together with their cloze and stops at "see ", which was typed
  // before the paste.
  await expect.poll(async () => (await cells())[1]).toBe("|see *|");
  await press(page, "Control+Shift+z", "Escape");
  await expect.poll(async () => (await cells())[1]).toBe("|see moss*|");
});

test("cells from a spreadsheet become a table, and a copy of that a table of its own", async () => {
  await writeDocument(page, "Prices", "");
  const html =
    "<style>td {color: red}</style><table><tr><td>tea</td><td>price</td></tr><tr><td rowspan=2>green</td><td><b>3</b></td></tr><tr><td>4</td></tr></table>";
  await paste(page, { "text/html": html, "text/plain": "tea\tprice\ngreen\t3\n\t4" });
  // "green" spans two rows and is written into the first of them only, so the last row begins with
  // an empty cell. The style rule in front leaves no text.
  await shown("tea*|price", "green|3", "|4");
  // Goes to the line below the table and selects upwards from there, which takes the table as a
  // whole and not some of its cells.
  await press(page, "Escape", "Control+ArrowDown", "ArrowDown", "Shift+ArrowUp", "Shift+ArrowUp");
  // Kept outside the poll because it is pasted twice: into another document, and again once the
  // original is deleted.
  let copied: Record<string, string> = {};
  // Keys wait while the table is settling. A copy that comes from no keyboard does not.
  await expect.poll(async () => (copied = await copy())["text/plain"]).toBe("tea\tprice\ngreen\t3\n\t4");
  await writeDocument(page, "More prices", "");
  await paste(page, copied);
  await shown("tea*|price", "green|3", "|4");
  await press(page, "coffee", "Escape");
  // Without the exact match "Prices" would also find "More prices", as Playwright otherwise looks
  // for parts of a text and ignores case.
  await page.locator("aside").getByText("Prices", { exact: true }).click();
  // "coffee" was typed over the pasted table only. If both shared their cells, it would show up
  // here.
  await shown("tea|price", "green|3", "|4");
  // It comes as it was also when it is there no longer.
  await page.locator(".outline-line .outline-text").last().click();
  await press(page, "Control+a", "Control+a", "Delete");
  await page.locator(".outline-table").waitFor({ state: "detached" });
  await paste(page, copied);
  await shown("tea*|price", "green|3", "|4");
  await page.locator(".outline-table-cell .mark-bold", { hasText: "3" }).waitFor();
});

test("a table whose cells were emptied after it was copied is pasted as it was", async () => {
  await beginTable("Runs");
  await press(
    page,
    "first",
    "Tab",
    "5",
    "Escape",
    "Control+ArrowDown",
    "ArrowDown",
    "Control+a",
    "Control+a",
    "Control+c",
  );
  await page.locator(".outline-table-cell", { hasText: "first" }).click();
  await press(page, "Escape", "Delete", "ArrowRight", "Delete");
  // Makes sure that the cells are empty before the document is left, so that the paste cannot find
  // the old values in them.
  await expect.poll(async () => (await cells())[1]!.replaceAll("*", "")).toBe("||");
  await writeDocument(page, "Former runs", "");
  await press(page, "Control+v");
  await expect.poll(async () => (await cells())[1]!.replaceAll("*", "")).toBe("first|5|");
});

test("a list of names becomes the names of rows, and none in the midst of a name", async () => {
  await beginTable("Guests");
  await paste(page, { "text/plain": "Anna\nBen\nCarla\nDora" });
  // Four names for three rows: the table gets another row, and the last name pasted is the active
  // one.
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Dora*||");
  // Starts on the active "Dora", which is replaced. The empty paragraph in between makes no row,
  // so the second name follows directly.
  await paste(page, { "text/plain": "Emil\n\nFranz", "text/html": "<p>Emil</p><p></p><p><b>Franz</b></p>" });
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emil||", "Franz*||");
  // F2 puts the caret into the name. Several lines cannot go there, and the refusal has to leave
  // the name whole.
  await press(page, "F2");
  await paste(page, { "text/plain": "Gerd\nHans" });
  await page.getByText("Cannot paste multiple Zibs into table header cells.").waitFor();
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emil||", "Franz*||");
  // Nor over the name below.
  await press(page, "Escape", "ArrowUp", "F2", "Control+a");
  await paste(page, { "text/plain": "Gerd\nHans" });
  // The letter shows that the selected name was neither replaced nor deleted. It also gives the
  // check something new to wait for, as the rows would look right before the paste was handled.
  await press(page, "End", "a");
  await shown("Name|Column 1|Column 2", "Anna||", "Ben||", "Carla||", "Emila*||", "Franz||");
});

/**
 * Ends with the pasted name and day selected and the day active. The type is set before the paste,
 * so that 2026-06-15 is taken for a day and shown as "June 15th, 2026".
 */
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
  // Nothing is selected by hand first: a paste leaves its cells selected, so both come along in
  // this copy.
  const selected = await copy();
  expect(selected["text/plain"]).toBe("rent\t2026-06-15");
  expect(selected["text/html"]).toContain("<td>2026-06-15</td>");
  await press(page, "Escape", "Control+ArrowDown", "ArrowDown", "Shift+ArrowUp", "Shift+ArrowUp");
  const table = await copy();
  // The tab at the end belongs to Column 2, which is empty but part of the table when that is
  // copied whole.
  expect(table["text/plain"]).toContain("rent\t2026-06-15\t");
  expect(table["text/html"]).toContain("<td>2026-06-15</td>");
});

test("the steps to a card are shown in a line, and not to somebody who fills in a table", async () => {
  // Goes on below the table of the test before. The half-written card in the second line brings up
  // the guide.
  await press(page, "ArrowDown", "Escape", "cells::small", "Enter", "Tab", "purpose;;");
  const guide = page.getByRole("note", { name: "Descriptor Cards" });
  await guide.waitFor();
  await page.locator(".outline-table-cell", { hasText: "rent" }).click();
  // End reaches the last column wherever Enter has led, and F2 continues its text, so 450 becomes
  // 4500 and is not replaced by 0.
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
  // The line shows the day written out although the plain text said 2026-06-15, so it has arrived
  // as a day and not as those characters.
  await expect.poll(() => indentedLines(page)).toEqual(["due June 15th, 2026"]);
});

test("the cells of a page stand beside and below each other as they did there, with their raised signs", async () => {
  // A cell here holds a button, or a paragraph with a list, and the last row has no height. The
  // plain text gives one piece per line, so only the HTML tells which cell each belongs to.
  const html = `<table><tr><th><button>Where</button></th><th>Cells</th></tr><tr><td><p>Room</p><ul><li>5</li></ul></td>
    <td>10<sup>6</sup></td></tr><tr height=0><td></td><td></td></tr></table>`;
  const entries = { "text/html": html, "text/plain": "Where\nCells\nRoom\n5\n106" };
  await writeDocument(page, "Counted", "");
  await paste(page, entries);
  // The paragraph and the list item become two lines of one cell, and the row without height is
  // left out.
  await shown("Where*|Cells", "Room\n5|106");
  await beginTable("Counts");
  await press(page, "a", "Enter", "b", "Enter", "last", "ArrowUp", "ArrowUp");
  await paste(page, entries);
  // The paste covers "a" and "b" only. "last" shows that the row without height did not overwrite
  // anything either.
  await shown("Name|Column 1|Column 2", "Where|Cells|", "Room\n5|106*|", "last||");
  await page.locator(".outline-table .mark-superscript", { hasText: "6" }).waitFor();
  // What was copied in another knowledge base.
  await press(page, "ArrowLeft");
  // The cells named by another owner are not to be had here, so the values come from the other
  // entries. The line break within "a" and "b" must not split the row in two.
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
  // Four values need one column more than the table has. The new one is added to the other rows as
  // well, each of them now with three bars.
  await shown("Name|Column 1|Column 2|Untitled", "a|b|c|d*", "|||", "|||");
});

test("in a small window the first column leaves the others room to be read", async () => {
  await page.setViewportSize({ width: 640, height: 480 });
  // The table finds out in the next frame how much room it has.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  await press(page, "ArrowLeft");
  await shown("Name|Column 1|Column 2|Untitled", "a|b|c*|d", "|||", "|||");
  // Asks the browser what lies on top just inside the cell's corner. If the first column covered
  // it, that would be another element, and the cell would not contain it.
  const isInSight = () =>
    page.locator(".outline-table-cell.is-active").evaluate((cell) => {
      const { x, y } = cell.getBoundingClientRect();
      return cell.contains(document.elementFromPoint(x + 4, y + 4));
    });
  await expect.poll(isInSight).toBe(true);
  // The window is shared, so the tests that follow need the former size back.
  await page.setViewportSize({ width: 1280, height: 720 });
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
  // The years run from 1900 to 1999, which makes "book 99" with 1999 the last row and the active
  // one after the paste.
  await paste(page, { "text/plain": rows });
  await page.locator(".outline-table-cell.is-active", { hasText: "1999" }).waitFor();
  // The reload drops what the page had in memory, so the days have to be read anew for the copy.
  await reload(page);
  await page.locator(".outline-table-cell", { hasText: "book 99" }).click();
  // Control+a takes in Column 2 as well. Shift+ArrowLeft gives it up again, else the rows would
  // end in a tab and differ from what was pasted.
  await press(page, "Escape", "Control+a", "Shift+ArrowLeft");
  // Until the rows are read there is no copy. The first one has to be whole: a moment later the days may have come by themselves.
  let copied: string | undefined;
  await expect.poll(async () => (copied = (await copy())["text/plain"])).toBeDefined();
  expect(copied).toBe(rows);
});

test("a column that is longer than a full table shows is not pasted: the rest would stand beside no names", async () => {
  await beginTable("Stock");
  // Numbered from 0, so the last of the 3001 lines ends in 3000.
  const column = (word: string) => Array.from({ length: 3001 }, (_, i) => `${word} ${i}`).join("\n");
  // A paste goes to whatever has the focus. While that is still the text of a cell, the lines
  // would count as text for this cell and not as a column.
  const leaveText = () => page.locator(".outline-table-text:focus").waitFor({ state: "detached" });
  await press(page, "Escape");
  await leaveText();
  await paste(page, { "text/plain": column("item") });
  await page.locator(".outline-table-cell.is-active", { hasText: "item 3000" }).waitFor();
  await press(page, "Control+ArrowUp");
  await page.locator(".outline-table-cell.is-active", { hasText: "item 0" }).waitFor();
  // The same number of lines was taken as names, where each brings its own row. After the reload
  // the table shows only part of them, which is the case to be tried.
  await reload(page);
  await page.locator(".outline-table-cell", { hasText: "item 0" }).click();
  await press(page, "Escape", "ArrowRight");
  await leaveText();
  await paste(page, { "text/plain": column("price") });
  await page.getByText("Nothing was pasted").waitFor();
  // The first price would have gone into the active cell, so its being empty shows that the column
  // was refused as a whole and not cut short.
  expect((await cells())[1]).toBe("item 0|*|");
});

test("a picture that is dropped on a cell is in it, and one on a day comes below the table", async () => {
  await beginTable("Finds");
  const drop = (column: number) =>
    page
      .locator(".outline-table-body .outline-table-cell")
      .nth(column)
      .evaluate(async (cell) => {
        // The file is made in the page, since a drop cannot carry one in from the test. The event
        // bubbles to reach listeners above the cell and has coordinates for those that go by the
        // place.
        const dataTransfer = new DataTransfer();
        const canvas = new OffscreenCanvas(40, 30);
        canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
        dataTransfer.items.add(new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }));
        const { x: clientX, y: clientY } = cell.getBoundingClientRect();
        cell.dispatchEvent(new DragEvent("drop", { dataTransfer, clientX, clientY, bubbles: true, cancelable: true }));
      });
  await drop(2);
  await page.locator(".outline-table-cell.is-active img").waitFor();
  // From the dropped picture to the cell beside it and up to its header, where Enter opens the
  // menu for the type.
  await press(page, "ArrowLeft", "ArrowUp", "Enter");
  await choose("Type", "Date");
  await drop(1);
  await page.locator(".outline-text img").waitFor();
  // Still the one from the first drop: the column of days has not taken the second picture.
  expect(await page.locator(".outline-table-cell img").count()).toBe(1);
});
