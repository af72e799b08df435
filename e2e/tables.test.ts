/*
 * Drives the tables of an outline by keys, clicks and pastes in a running application, and
 * compares the cells on screen with strings in which "|" parts the cells and a star marks the
 * active one. The first string is the row of column names. Nearly all expectations are polled,
 * because the screen follows the input with a delay. The tests share one application and page, and
 * some go on in a document that an earlier one has left, so their order matters.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { tablesOn } from "./table_steps.ts";
import { indentedLines, withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
/**
 * Assigned anew after the restart in one of the tests. What is made from it, such as a locator,
 * must therefore be made inside a test and not kept beside it.
 */
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
// Without a successful start there is nothing to stop, and the question mark keeps a second error
// from covering the first.
afterAll(() => application?.stop());

const { cells, shown, choose, beginTable } = tablesOn(() => page);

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
  // The rows are joined by a comma, so "krebs,calvin" means that krebs ends one row and calvin
  // begins the next. Tab has thus led from the last cell of a row to the first one below, right
  // after a reference was chosen.
  await expect.poll(async () => (await cells()).join()).toMatch(/\|krebs,calvin\|x/);
  await page.locator(".outline-table-cell .reference").first().click();
  // The title "Days" has no digit, so a digit shows that the page of the named day has opened.
  await expect.poll(() => page.locator(".outline-title").textContent()).toMatch(/\d/);
});

test("the sign of a tag gives one to the row, and that of a portal is words in a cell", async () => {
  await beginTable("Signs");
  await press(page, "a ##b", "Enter", "Enter", "((c", "Enter");
  // "##b" has left the text, and the name is "a " with the blank that stood before the sign. "((c"
  // stays as it was typed, and its Enter leads straight to the third row.
  await expect.poll(async () => (await cells()).slice(1)).toEqual(["a ||", "((c||", "*||"]);
});

test("a row that is a to-do is ticked beside its name, also while somebody writes in that", async () => {
  // Goes on in the table of the test before, and finds its row by the blank that was left behind
  // the "a".
  await page.locator(".outline-table-cell", { hasText: /^a / }).click();
  await press(page, "End", "/todo", "Enter");
  const box = page.getByRole("checkbox");
  await box.click();
  await expect.poll(() => box.ariaSnapshot()).toContain("[checked]");
  // One undo may take back just the tick. If it took the to-do as well, there would be no box left
  // whose state could be read.
  await press(page, "Control+z");
  await expect.poll(() => box.ariaSnapshot()).not.toContain("[checked]");
});

test("the lines of a cell are written in like any others, and a search leads to each of them", async () => {
  await beginTable("Lists");
  await press(page, "emma", "Tab", "one", "Escape", "F2", " /ctl");
  await page.getByText("Turn Cell Into List").waitFor();
  await press(page, "Enter", "two", "Enter", "three", "Tab", "Escape");
  // The texts of the lines run together: "one " with the blank from before the slash, then "two"
  // and "three". The star shows that Tab does not leave a cell whose list is being written.
  await shown("Name|Column 1|Column 2", "emma|one twothree*|", "||", "||");
  // ArrowDown leaves the cell first. When the star is in the first row again after the search, it
  // is the search that has brought it there.
  await press(page, "ArrowDown", "Control+f", "three");
  await expect.poll(() => page.locator("[data-num-matches]").textContent()).toBe("1 of 1");
  await press(page, "Escape");
  await expect.poll(async () => (await cells())[1]).toBe("emma|one twothree*|");
  // Backspace makes a text of the last line again.
  await press(page, "Enter", "Control+a", "Control+a", "Backspace", "four", "Home", "Backspace", "x", "Escape");
  // The x stands before "four" because the caret was still at the start of the line when its list
  // was given up.
  await expect.poll(async () => (await cells())[1]).toBe("emma|xfour*|");
  await press(page, "F2", " /ctl");
  await page.getByText("Turn Cell Into List").waitFor();
  await press(page, "Enter", "Control+z", "y", "Escape");
  // What stands between the blank and the y is left open. What counts is that after the undo the
  // caret is still in this cell, behind its text, and that the y is not lost.
  await expect.poll(async () => (await cells())[1]).toMatch(/^emma\|xfour .*y\*\|$/);
});

test("a to-do in a cell has its box, and is ticked without going into its list", async () => {
  await writeDocument(page, "To-dos", "buy milk", "/todo");
  await page.getByRole("option", { name: "To-do" }).first().waitFor();
  await press(page, "Enter", "call anna");
  await page.locator("[data-todo]", { hasText: "call anna" }).first().waitFor();
  // Both lines have to be in the clipboard, and the paste below shows that they were: "buy milk"
  // and "call anna" arrive as two lines of one cell.
  await press(page, "Control+a", "Control+a", "Control+c");
  await beginTable("Chores");
  await press(page, "ArrowRight", "Control+v");
  await shown("Name|Column 1|Column 2", "|buy milkcall anna*|", "||", "||");
  // Leaves the pasted list, so that the click on the box comes from outside of it.
  await press(page, "Escape", "Escape");
  const box = page.locator(".outline-table-list-line").getByRole("checkbox");
  await box.click();
  await expect.poll(() => box.getAttribute("aria-checked")).toBe("true");
  // The undo has to work right after the click, without a caret in the line of the box.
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
  // The last two lines have become one, and a cell with a single text needs no list: "one " and
  // "two" give "one two", and no line element remains in the table.
  await expect.poll(() => lines.count()).toBe(0);
  await press(page, "Control+z");
  await expect.poll(() => lines.allTextContents()).toHaveLength(2);
  // The redo has to do the whole step again, too: both the joining and the change from a list to a
  // text.
  await press(page, "Control+Shift+z");
  await expect.poll(() => lines.count()).toBe(0);
  await shown("Name|Column 1|Column 2", "one|one two*|", "||", "||");
});

test("a row that is made under a filter stays while it is written, and without the filter all rows are in order", async () => {
  await beginTable("Shelf");
  // A new table has three rows.
  await press(page, "emma", "Enter", "dune", "Enter", "ulysses", "Enter", "ivanhoe", "Escape");
  // Keys that still wait would be for the filter.
  await shown("Name|Column 1|Column 2", "emma||", "dune||", "ulysses||", "ivanhoe*||");
  const filter = page.locator(".outline-table-bar button[aria-label=Filter]");
  await filter.click();
  await page.locator("[data-test='Query Word']").click();
  await choose("ends with");
  await press(page, "ne");
  // Of the four names, "dune" alone ends with "ne".
  await expect.poll(async () => (await cells()).slice(1)).toEqual(["dune||"]);
  await press(page, "Escape");
  await page.locator(".outline-table-add-row").click();
  // The row of names, "dune" and the new row make three. The new one has no name yet and so does
  // not fit the filter, but it must not vanish before it can be written.
  await expect.poll(async () => (await cells()).length).toBe(3);
  await press(page, "walden");
  await filter.click();
  await page.locator("[data-test='Query Text']").fill("");
  // An empty word filters nothing, so all five rows are back, with "walden" before "ivanhoe". The
  // star is removed, as it does not matter here where the user is.
  await expect
    .poll(async () => (await cells()).slice(1).map((row) => row.replace("*", "")))
    .toEqual(["emma||", "dune||", "ulysses||", "walden||", "ivanhoe||"]);
  await press(page, "Escape");
});

test("a new row stands where it was asked for, while the table lists by itself what is new", async () => {
  const first = page.locator(".outline-table-body .outline-table-row").first();
  // Goes on with the table of the test before. Both rows are inserted below the first one, "emma",
  // so the later one pushes the earlier down: after "three" and then "two", the order is emma,
  // two, three.
  for (const name of ["three", "two"]) {
    await first.hover();
    await first.locator(".outline-table-row-handle").click();
    await choose("Insert row below");
    await press(page, name, "Escape");
  }
  // That above the table begins with its name, wherever the user was.
  await press(page, "Tab");
  // This row comes to the top, before "emma", while the two above were put below a certain row.
  await page.locator(".outline-table-bar button[aria-label='New row']").click();
  await press(page, "hamlet", "Escape");
  const names = ["hamlet", "emma", "two", "three", "dune", "ulysses", "walden", "ivanhoe"];
  await expect
    .poll(async () => (await cells()).slice(1).map((row) => row.split("|")[0]!.replace("*", "")))
    .toEqual(names);
});

test("options are chosen and made by typing, rows are sorted, and all of it is there after a crash", async () => {
  await beginTable("Books");
  await press(page, "emma", "Enter", "dune", "Enter");
  await page.getByText("Column 1").click();
  await choose("Type", "Single select");
  const rows = page.locator(".outline-table-body .outline-table-row");
  await rows.nth(0).locator(".outline-table-cell").nth(1).click();
  // Typing a word that no option has yet makes the option, and Tab takes it into the cell.
  await press(page, "good", "Tab");
  await page.locator(".outline-table-option", { hasText: "good" }).waitFor();
  await rows.nth(1).locator(".outline-table-cell").nth(1).click();
  // The list of the second row offers "good" by now, and the new option is made from the menu of
  // that one instead of by typing its name into the field.
  await page.getByLabel("Change this option").click();
  await choose("New option below");
  await press(page, "bad", "Enter");
  await page.locator(".outline-table-option", { hasText: "bad" }).waitFor();
  await page.locator(".outline-table-header-cell").first().click();
  await choose("Sort A to Z");
  // Patterns, because a cell may also contain a star or other text around the name of its option.
  const sorted = [expect.stringMatching("dune.*bad"), expect.stringMatching("emma.*good")];
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  // Sorting is a step of its own in the history: undone, the rows stand in the order in which they
  // were typed, and the options stay.
  await press(page, "Control+z");
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted.toReversed());
  await press(page, "Control+Shift+z");
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  const file = `${notesFolderIn(application.homeFolder)}/kessaro.db`;
  const sortedTables = "SELECT _id FROM quanta WHERE doc ->> '$.table_sort' IS NOT NULL";
  // The restart must not come before the sorting is in the database file. The number 1 counts over
  // all documents, so a test that runs earlier and leaves a sorted table would break this one.
  await expect.poll(() => storedColumn(file, sortedTables)).toHaveLength(1);
  await application.restart();
  // The helpers ask for the page at each call, so from here on they work in the new window without
  // being made again.
  page = await application.window();
  await page.locator(".outline-table").getByText("dune").waitFor();
  await expect.poll(async () => (await cells()).slice(1, 3)).toEqual(sorted);
  await page.locator(".outline-table-option", { hasText: "good" }).click();
  await page.getByLabel("Change this option").click();
  await choose("Open");
  await page.locator(".outline-title", { hasText: "good" }).waitFor();
  // Opening the page of an option must also close the list from which it was opened.
  expect(await page.getByRole("dialog", { name: "Options" }).count()).toBe(0);
});

test("a sorted column that becomes one of numbers has their order at once", async () => {
  await beginTable("Weights");
  await press(page, "a", "Tab", "-5 kg", "Enter", "b", "Tab", "10 kg", "Enter", "c", "Tab", "-20 kg", "Escape");
  const column = page.locator(".outline-table-header-cell").nth(1);
  // Takes the second cell of the first three rows, without the star: "a|-5 kg|" becomes "-5 kg".
  const weights = async () => (await cells()).slice(1, 4).map((row) => row.split("|")[1]!.replace("*", ""));
  await column.click();
  await choose("Sort A to Z");
  // As texts, the minus is a mere sign that comes before the digits, and the digits behind it are
  // compared by their value: "-5" stands before "-20", and both before "10".
  await expect.poll(weights).toEqual(["-5 kg", "-20 kg", "10 kg"]);
  await column.click();
  await choose("Type", "Number");
  // As numbers, -20 is less than -5, so the first two change places. Nobody sorts again between
  // the two checks: the new type alone has to bring the new order.
  await expect.poll(weights).toEqual(["-20 kg", "-5 kg", "10 kg"]);
});

test("several values of a cell are typed one behind the other, and one more Enter leads to the cell below", async () => {
  await beginTable("Crews");
  // The way to the menu of a column by keys, which other tests take too: right to the column, up
  // from its first cell to its name, and Enter opens the menu there.
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Multi select");
  await press(page, "ArrowDown", "ann", "Enter", "bob", "Enter", "Enter", "bob", "Enter", "Enter");
  // Traced: "ann" and "bob" are each taken by an Enter, and the third Enter, with nothing typed,
  // leads down. There "bob" needs one Enter to be taken and one to go on, which ends in the third
  // row.
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob|", "|*|");
  // So it does for who has taken one away, or what was typed.
  await press(page, "Control+ArrowUp", "Enter", "Backspace", "x", "Backspace", "Enter");
  // Backspace in the empty field took away "bob", the second one just the x. The Enter after it
  // found nothing typed and led on to the second row.
  await shown("Name|Column 1|Column 2", "|ann|", "|bob*|", "||");
  // And for who has only looked.
  await press(page, "Enter", "Enter");
  await shown("Name|Column 1|Column 2", "|ann|", "|bob|", "|*|");
  await press(page, "Control+ArrowUp", "Enter", "bob", "Enter", "Enter", "Control+ArrowUp", "ArrowUp", "Enter");
  await choose("Type", "Single select");
  await press(page, "ArrowDown", "Enter", "Enter");
  // A column that becomes a single select does not lose what it had: the first cell keeps both
  // values, even after its list was opened and left by Enter.
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob*|", "||");
  // What was typed also stays for who goes on by a click.
  const pressed = page.locator(".outline-table-body .outline-table-cell");
  await press(page, "eve");
  await pressed.first().click();
  // "eve" was typed on the selected cell and no Enter followed, yet it has taken the place of
  // "bob".
  await shown("Name|Column 1|Column 2", "*|annbob|", "|eve|", "||");
  // Where there is one, somebody may only have looked for another.
  await pressed.nth(4).click();
  await press(page, "ann");
  await pressed.first().click();
  // Here the cell was clicked before "ann" was typed, and the click elsewhere leaves "eve" as it
  // was.
  await shown("Name|Column 1|Column 2", "*|annbob|", "|eve|", "||");
  // A double click opens one list: in another below it, the next Enter would choose the former value again.
  await page.locator(".outline-table-option", { hasText: "eve" }).dblclick();
  await press(page, "bob");
  const fields = page.getByPlaceholder("Find or create an option");
  // The array has one entry for each open field. Two lists would give two entries, and a list
  // without the focus would give false.
  await expect.poll(() => fields.evaluateAll((all) => all.map((each) => each.matches(":focus")))).toEqual([true]);
  await press(page, "Enter");
  await shown("Name|Column 1|Column 2", "|annbob|", "|bob|", "|*|");
});

test("in a column of notes, those that are there are found by typing, and others are made", async () => {
  await writeDocument(page, "Old Mill", "");
  await beginTable("Persons");
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Any notes");
  // Who presses Enter twice has not waited for the search.
  await press(page, "ArrowDown", "Old Mill", "Enter", "Enter", "Sunken Mill", "Enter", "Enter", "Dry Dock", "Tab", "x");
  await shown("Name|Column 1|Column 2", "|Old Mill|", "|Sunken Mill|", "|Dry Dock|x*");
  // One Escape gives up what was begun.
  await press(page, "Escape", "ArrowLeft", "z", "Escape", "ArrowUp");
  await shown("Name|Column 1|Column 2", "|Old Mill|", "|Sunken Mill*|", "|Dry Dock|x");
  // A single entry in the sidebar shows that the typed name has led to the note that was there,
  // and that no second "Old Mill" was made.
  expect(await page.locator("aside [data-row]", { hasText: "Old Mill" }).count()).toBe(1);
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
  // Makes "nostromo", a line in another document, a row of the table: it gets the tag that the row
  // "middlemarch" has, and then a value for each of the two columns.
  await withNotes(page, ["middlemarch", "nostromo"], async (book, line) => {
    const [tag] = await book!.typeParentZibAsync();
    await line!.addTypeParent(tag);
    // The slots come in the order of the columns, so the first belongs to "Column 1", the single
    // select, and the second to "Column 2".
    const [status, place] = await tag!.slotsOfThisTagAsync();
    await line!.setSlotValue(status!._id, ["unread"]);
    await line!.setSlotValue(place!._id, ["on the desk"]);
  });
  const values = page.locator("[data-test='Property Value']");
  // The value beside the note comes first, with the name of its column run together with it. The
  // other stands in a line below the note and is found without its column's name.
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk", "unread"]);
  // Only a value that is shown below its note counts as a line here, so "Column 2" is missing.
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo", "  Column 1→unread"]);
  await values.nth(1).click();
  await page.getByPlaceholder("Find or create an option").waitFor();
  await press(page, "read", "Enter");
  // "unread" contains the typed letters as well, and must still give way to "read".
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk", "read"]);
  await values.first().click();
  await page.locator("[aria-label=Preview] .outline-title:focus").waitFor();
  await press(page, "End", " at home", "Escape");
  // The value is itself a note. Its title was changed in the preview, and the place where it is
  // shown has to follow.
  await expect.poll(() => values.allTextContents()).toEqual(["Column 2on the desk at home", "read"]);
  expect(await indentedLines(page)).toEqual(["nostromo", "  Column 1→read"]);

  await page.locator("aside [data-row]", { hasText: "Novels" }).click();
  // The table lists the note although it was written elsewhere, with both values in their columns,
  // wherever these are shown in the document.
  await expect.poll(async () => (await cells()).at(-1)).toBe("nostromo|read|on the desk at home");
  await chooseForColumn(1, "Show in notes", "Only in tables");
  await page.locator("aside [data-row]", { hasText: "Reading" }).click();
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo"]);
  await page.locator(".outline-text", { hasText: "nostromo" }).click();
  await press(page, "Shift+ArrowDown", "Control+c");
  await writeDocument(page, "Copied", "");
  await press(page, "Control+v");
  // The copy must not bring back the line that the column now hides in documents.
  await expect.poll(() => indentedLines(page)).toEqual(["nostromo"]);
  await page.locator("aside [data-row]", { hasText: "Reading" }).click();

  await values.first().click();
  await page.locator("[aria-label=Preview] .outline-title:focus").waitFor();
  // Enter at the end of the title begins a text under it, so the words go into the note of the
  // value and not into the document behind the preview.
  await press(page, "End", "Enter", "below the lamp");
  await expect
    .poll(() => page.locator("[aria-label=Preview] .outline-text").allTextContents())
    .toEqual(["below the lamp"]);
});

test("a sound comes behind the name that was typed for it", async () => {
  await beginTable("Calls");
  await press(page, "Tab", "wren", "Escape");
  await page.getByText("Column 1").click();
  await choose("Type", "Audio");
  const cell = page.locator(".outline-table-body .outline-table-cell").nth(1);
  await cell.click();
  // A few bytes of text are enough, as the test never plays them. It looks for the element of the
  // sound and for the name in the cell.
  const sound = { name: "wren.mp3", mimeType: "audio/mpeg", buffer: Buffer.from("a song") };
  await page.locator("input[type=file]").setInputFiles(sound);
  await cell.locator(".line-audio").waitFor();
  // The text from before the column became one of sounds must survive both the change of type and
  // the upload.
  expect(await cell.textContent()).toContain("wren");
});

test("undo takes back on screen what a menu has changed about a column", async () => {
  await beginTable("Undone");
  const heads = () => page.locator(".outline-table-header-cell").allTextContents();
  await press(page, "emma", "Tab", "good", "Escape");
  // Each undo has to restore the table completely, since the second round again looks for its
  // column at index 1.
  for (const path of [["Move right"], ["Type", "Created"]]) {
    const before = [await heads(), (await cells())[1]!.replace("*", "")];
    const now = async () => [await heads(), (await cells())[1]!.replace("*", "")];
    await page.locator(".outline-table-header-cell").nth(1).click({ button: "right" });
    await choose(...path);
    // The change has to be seen before it is undone. Otherwise the last check could already be met
    // by the old state, before the menu had any effect.
    await expect.poll(now).not.toEqual(before);
    await press(page, "Control+z");
    await expect.poll(now).toEqual(before);
  }
});

test("the name of a table is typed at once after a click on it, and no cell is written over", async () => {
  await beginTable("Named");
  // Escape leaves the cell selected, and letters typed now would replace "emma". The click on the
  // title has to take the keys away from the cell at once.
  await press(page, "emma", "Escape");
  const title = page.locator(".outline-table-title");
  await title.click();
  await press(page, "novels", "Enter");
  await expect.poll(() => title.textContent()).toBe("novels");
  expect((await cells())[1]).toContain("emma");
});

async function pasteNineTables(): Promise<void> {
  // A line of text and a table of nine rows, whose first cells name the table and the row: "8.1"
  // is the second row of the last table. No other cell contains that text, so it can be looked up
  // by it.
  const table = (number: number) =>
    `<p>Line ${number}</p><table>${Array.from({ length: 9 }, (_, row) => `<tr><td>${number}.${row}</td><td>b</td></tr>`).join("")}</table>`;
  await paste(page, { "text/html": Array.from({ length: 9 }, (_, number) => table(number)).join("") });
  await page.locator(".outline-table").first().waitFor();
}

test("a document with tables opens where it was read last, though their heights are not known yet", async () => {
  await writeDocument(page, "Timetables", "");
  await pasteNineTables();
  const cell = page.locator(".outline-table-cell", { hasText: "8.1" });
  // Rounded to whole pixels, as fractions may differ between two drawings. A cell that is not
  // there gives -1.
  const top = async () => Math.round((await cell.boundingBox())?.y ?? -1);
  await expect
    .poll(async () => {
      // The cell is not in the page until one has scrolled near it. Each attempt therefore starts
      // from the last line drawn so far and goes on from there.
      await page.locator(".outline-line").last().hover();
      await page.mouse.wheel(0, 3000);
      return cell.count();
    })
    .toBe(1);
  // A caret out of sight would be brought into view.
  await page.locator(".outline-text", { hasText: "Line 8" }).click();
  await cell.hover();
  await page.mouse.wheel(0, -300);
  // Nothing on the page tells when the scrolling has settled, so the place is measured after a
  // fixed pause.
  await page.waitForTimeout(1500);
  const left = await top();
  await reload(page);
  await expect.poll(top).toBe(left);
});

test("what is composed of several keys comes whole into cells and into new rows, in the order in which it was written", async () => {
  await beginTable("Accents");
  // Composed input cannot be made with single key presses, so it is sent through the browser's
  // debugging protocol, which Playwright offers for Chromium.
  const input = await page.context().newCDPSession(page);
  // First the unfinished sign is shown as a composition, as an input method does, then the
  // finished text takes its place. For "´" and "á" the cell must end up with "á" alone.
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
  // Enter led from the end of the first row to the start of the second, which ArrowDown passed by,
  // so that one is empty. "Ángel" and "zoé" stand in new rows, and no letter was lost while these
  // were made.
  await shown("Name|Column 1|Column 2", "zab|árbol|日本", "||", "ana||", "Ángel||", "zoé*||");
});

test("who writes on below the last value of a column gets new rows, and who has filled it gets none", async () => {
  await beginTable("Amounts");
  await press(page, "ArrowRight", "1", "Enter", "2", "Enter", "3", "Enter");
  // The Enter behind "3" adds no row, as the column may be complete. The star stays at the last
  // value until something more is written.
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3*|");
  await press(page, "45", "Enter");
  // The "45" has not replaced the "3", though that cell was still the active one: after Enter,
  // typing there means the next value.
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45*|");
  await paste(page, { "text/plain": "6" });
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|6*|");
  // Pasted or changed anew, it is this value that is meant.
  await press(page, "7");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|7*|");
  // After this Enter a digit would begin a sixth row. Backspace turns back to the value itself, so
  // the "8" replaces the "7" and there are still five rows.
  await press(page, "Enter", "Backspace", "8");
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|8*|");
  // Each row begins where the one before began.
  await press(page, "Tab", "paid", "Enter", "9");
  // The fifth row was begun in "Column 1", so the Enter behind "paid" leads there again and not to
  // the cell below "paid".
  await shown("Name|Column 1|Column 2", "|1|", "|2|", "|3|", "|45|", "|8|paid", "|9*|");
  // So does each that is corrected, also by somebody who goes back once more.
  await press(page, "Escape", "Control+ArrowUp", "10", "Tab", "no", "Enter");
  await press(page, "20", "Tab", "no", "Shift+Tab", "21", "Tab", "yes", "Enter", "30");
  // Control+ArrowUp goes to the top of the column. The first two rows are then corrected from
  // "Column 1" on, and Shift+Tab in the second changes "20" to "21" without moving that beginning:
  // "30" lands in "Column 1" of the third row.
  await shown("Name|Column 1|Column 2", "|10|no", "|21|yes", "|30*|", "|45|", "|8|paid", "|9|");
});

test("a number gives way to the one that is typed behind a click on it, and a second click sets the caret", async () => {
  await beginTable("Prices");
  await press(page, "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Number");
  await press(page, "ArrowDown", "45", "Enter");
  const digits = page.locator(".outline-table-text", { hasText: /\d/ });
  // The click is near the left edge of the digits. A caret set there would make "3845" of the
  // number, but "38" is expected.
  await digits.click({ position: { x: 4, y: 4 } });
  await press(page, "38", "Enter");
  await shown("Name|Column 1|Column 2", "|38|", "|*|", "||");
  await digits.dblclick({ position: { x: 4, y: 4 } });
  await press(page, "7");
  await digits.click();
  await press(page, "End", "0", "Enter");
  // The "7" has replaced the whole "38". The next click comes while the number is being written
  // and sets the caret, so the "0" is added behind the "7" and does not replace it.
  await shown("Name|Column 1|Column 2", "|70|", "|*|", "||");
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
  // The blank has ticked the first box, and the Enter behind it led on without taking the tick
  // back. In the second row Enter came straight after Tab, so it left the box empty and led on
  // too.
  await expect.poll(ticks).toBe("true false false");
  await press(page, "Escape", "Control+ArrowUp", "End", " ", "Enter", " ", "Enter", " ");
  // The first blank clears the first box, and the other two tick those below, each reached by the
  // Enter behind a blank.
  await expect.poll(ticks).toBe("false true true");
  await press(page, "Enter");
  await expect.poll(ticks).toBe("false true true");
  await press(page, "ArrowUp", "Enter");
  // Here an arrow key has led to the box, and nothing was typed before the Enter. It therefore
  // changes the box: the second one loses its tick.
  await expect.poll(ticks).toBe("false false true");
  // Who goes from box to box ticks them by it.
  await page.getByText("Column 1").click();
  await choose("Type", "Checkbox");
  await press(page, "ArrowDown", "Enter", "Tab", "Enter");
  // Where a number stood, there is a box as soon as it is ticked.
  await expect.poll(ticks).toBe("true true false false true");
});

test("an arrow key leads out of Hebrew words to the cell on its side", async () => {
  await beginTable("Verbs");
  // Tabs part the cells of pasted text, so the three words fill the first row and the last of them
  // is active.
  await paste(page, { "text/plain": "קטל\tנקטל\tקוטל" });
  await shown("Name|Column 1|Column 2", "קטל|נקטל|קוטל*", "||", "||");
  // In Hebrew the end of a word is on its left. From there ArrowLeft has no letter left to pass
  // and must lead to the cell on the left, the first column.
  await press(page, "ArrowLeft", "F2", "End", "ArrowLeft");
  await shown("Name|Column 1|Column 2", "קטל*|נקטל|קוטל", "||", "||");
  // The other way round, Home is the right edge of the word, and ArrowRight leads on to the third
  // column.
  await press(page, "ArrowRight", "F2", "Home", "ArrowRight");
  await shown("Name|Column 1|Column 2", "קטל|נקטל|קוטל*", "||", "||");
});

test("the next name stands in the first column, whether the last value is chosen or left for later", async () => {
  await beginTable("Birds");
  await press(page, "ArrowRight", "ArrowRight", "ArrowUp", "Enter");
  await choose("Type", "Single select");
  await press(page, "ArrowDown", "Home", "swift", "Tab", "4", "Tab", "rare", "Enter");
  await press(page, "owl", "Tab", "2", "Tab", "Enter");
  await press(page, "kite", "Tab", "1", "Tab", "F2", "Enter", "Enter", "tit");
  // Three ways to end a row lead to the next name: an option that is typed, a cell that is left
  // empty, and a list opened by F2, from which "rare" is taken by Enter.
  await shown("Name|Column 1|Column 2", "swift|4|rare", "owl|2|", "kite|1|rare", "tit*||");
});

test("a column is named by keys from its name, where letters write over none of its cells, and by a double click", async () => {
  await beginTable("Columns");
  await press(page, "abc", "Tab", "def", "ArrowUp", "date");
  // The keys are at the name of the column by now, while the star still marks the cell below it.
  // The letters of "date" have changed neither of them.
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
  // Needs the document that an earlier test has made. Going there and back makes the page of the
  // day be drawn afresh, with tables whose heights have to be found out again.
  await page.locator("aside [data-row]", { hasText: "Timetables" }).click();
  await page.locator(".outline-title", { hasText: "Timetables" }).waitFor();
  await today.click();
  // The user may be in a line of text or in a cell of a table, so either is accepted.
  const caret = page.locator("main .outline-text:focus, main .outline-table-cell.is-active");
  await caret.waitFor();
  // The tables have their heights by then.
  await page.waitForTimeout(1500);
  const place = await caret.boundingBox();
  // Together with the next check: the upper edge of the caret's line lies inside the window,
  // neither scrolled away above it nor pushed out below it by tables that have grown.
  expect(place?.y).toBeGreaterThan(0);
  expect(place?.y).toBeLessThan(await page.evaluate(() => innerHeight));
});

test("a long table stands still where it was left, though it is taken to be lower now", async () => {
  await writeDocument(page, "Long", "");
  const row = `<tr><td>a</td><td>${"many words ".repeat(40)}</td></tr>`;
  await paste(page, { "text/html": `<table>${row.repeat(100)}</table>` });
  const table = page.locator(".outline-table");
  await table.hover();
  // Scrolls step by step until the lower edge of the table is inside the window, so the place to
  // come back to is the very end.
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 2000);
      return table.evaluate((element) => element.getBoundingClientRect().bottom < innerHeight);
    })
    .toBe(true);
  await page.locator("aside [data-row]", { hasText: "Timetables" }).click();
  await page.locator(".outline-title", { hasText: "Timetables" }).waitFor();
  await page.locator("aside [data-row]", { hasText: "Long" }).click();
  await page.locator(".outline-title", { hasText: "Long" }).waitFor();
  await table.waitFor();
  await page.waitForTimeout(1000);
  // Holds this very element. A locator would look anew each time and would also find a table that
  // had been drawn in place of the first.
  const drawn = await table.elementHandle();
  await page.waitForTimeout(500);
  // False if the table was taken out of the page and drawn again during the pause, even if it
  // looks the same.
  expect(await drawn!.evaluate((element) => element.isConnected)).toBe(true);
});

test("on the way up a long table, no cell is below the names of the columns that stay in sight", async () => {
  await writeDocument(page, "Upwards", "");
  const active = page.locator(".outline-table-cell.is-active");
  // The long name wraps, which makes the row of names tall enough to hide a cell that is scrolled
  // too little.
  const header = `<tr><td>${"long name ".repeat(30)}</td><td>b</td></tr>`;
  await paste(page, { "text/html": `<table>${header}${"<tr><td>a</td><td>b</td></tr>".repeat(60)}</table>` });
  await active.waitFor();
  // First to the last of the many rows, then thirty steps up, so that the page has to scroll
  // upward for the active cell.
  await press(page, "Escape", "Control+ArrowDown", ...Array(30).fill("ArrowUp"));
  const names = page.locator(".outline-table-sticky-inside");
  // The distance from the lower edge of the names to the upper edge of the active cell. With names
  // at 100 that are 40 high, a cell at 150 gives 10, and one at 120 gives -20, which means it is
  // partly covered.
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
  // Tab leads from the first cell to the day beside it, and Enter opens its calendar. ArrowRight
  // goes one day on, from May 3rd to May 4th, and the last Enter takes that day.
  await press(page, "Tab", "Enter", "ArrowRight", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791*|", "|March 12th, 1799|500", "|June 6th, 1801|");
  // What is no day stays as it was written, and can be corrected.
  await press(page, "ArrowDown", "c. 1450", "Enter", "May 1756", "Enter");
  // "May 1756" has a month but no day, so it stays as typed, just like "c. 1450".
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450|500", "|May 1756*|");
  await press(page, "ArrowUp", "Enter", " AD", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|May 1756*|");
  await press(page, "ArrowUp", "Enter", "?", "Escape", "Enter", "Enter");
  // The "?" was given up by Escape and is not in the text. Of the two Enters after it, the last
  // has led on to the third row.
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|May 1756*|");
  // An emptied field has neither.
  await press(page, "Enter", "Control+a", "Delete", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|*|");
  await press(page, "05/1756", "Enter");
  await shown("Name|Column 1|Column 2", "|May 4th, 1791|", "|c. 1450 AD|500", "|05/1756*|");
  // Who thinks again picks another day in the calendar.
  await press(page, "6 june 1801");
  await page.getByRole("dialog").getByRole("button", { name: / 20, / }).click();
  // The year begins with a 2, so it is the day picked in the calendar that counts, and not the
  // typed one in 1801.
  await expect.poll(async () => (await cells()).at(-1)).toMatch(/ 20th, 2/);
  // Who clicks on a day means to correct it, and not to read its page.
  await page.locator(".outline-table-cell .reference").first().click();
  await press(page, "9 may 1791", "Enter");
  // The first row has the corrected day and the table is still on screen, so the click did not
  // lead to the page of the day.
  await expect.poll(async () => (await cells())[1]).toBe("|May 9th, 1791|");
  // Escape gives up the words in a filter, and not the filter.
  await page.locator(".outline-table-bar").getByText("Filter").click();
  const filter = page.getByRole("dialog");
  await filter.getByText("Name", { exact: true }).click();
  await choose("Column 1");
  await filter.getByText("Choose a day").click();
  await choose("Pick a day…");
  await press(page, "1 jan 1800", "Escape");
  // The locator matches every open dialog, so one means that the filter is still there and the
  // calendar above it is gone.
  await expect.poll(() => filter.count()).toBe(1);
  expect(await filter.getByText("Choose a day").count()).toBe(1);
  await press(page, "Escape");
});
