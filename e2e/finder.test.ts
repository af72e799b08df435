/*
 * Searches, filters, replaces, tags and moves notes by keyboard, and checks after each operation
 * which lines are visible and where the next typed character lands. The tests share one page and
 * build on each other: documents such as "Cell biology", "Shopping list" and "Notes on cells" are
 * used again by later tests, so their order matters. The small readers at the top return what is
 * on screen at that moment, which is why they are mostly polled. Where something must not change
 * later, the code waits first and reads once.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { storedTexts } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

/**
 * With two panes open there are two titles, and this takes the first. `lines` in contrast collects
 * the lines of every pane, in page order.
 */
const title = () => page.locator(".outline-title").first();
const lines = () => page.locator(".outline-text").allTextContents();
const matches = () => page.locator("[data-num-matches]").textContent();
const results = () => page.getByRole("option").allTextContents();
/**
 * Found words are painted through the browser's highlight registry and leave no elements to look
 * for. The ranges of all highlights are flattened, and turning a range into a string gives the
 * text it covers.
 */
const painted = () => page.evaluate(() => [...CSS.highlights.values()].flatMap((each) => [...each].map(String)));

test("a line written a moment ago is found by keyboard alone, opened, and left again with Back", async () => {
  await writeDocument(page, "Cell biology", "Mitochondria make energy", "Ribosomes build proteins");
  await writeDocument(page, "Shopping list", "bread");
  await press(page, "Control+p");
  await page.getByRole("textbox", { name: "Find a note" }).waitFor();
  await expect.poll(results).toContain("Cell biology");
  await press(page, "ribos");
  // A result's text is the line followed directly by the document it is in, without a space. The
  // offer to create a note comes last.
  await expect.poll(results).toEqual(["Ribosomes build proteinsCell biology", "Create “ribos”"]);
  // The "!" has no click before it, so it only ends up behind "proteins" if opening the result
  // puts the caret at the end of that line.
  await press(page, "Enter", "!");
  await expect.poll(() => title().textContent()).toBe("Cell biology");
  await page.getByText("Ribosomes build proteins!").waitFor();
  await page.getByRole("button", { name: "Back" }).click();
  await expect.poll(() => title().textContent()).toBe("Shopping list");
});

test("Enter without a pause takes the first hit for what was typed", async () => {
  // Nothing waits for the results between typing and Enter. "mito" occurs in "Mitochondria make
  // energy", so the document of that line has to open.
  await press(page, "Control+p", "mito", "Enter");
  await expect.poll(() => title().textContent()).toBe("Cell biology");
});

test("a whole document opens where one writes on: in its title the next words would rename it", async () => {
  await press(page, "Control+p", "shopping", "Enter");
  await expect.poll(() => page.locator(".outline-text:focus").allTextContents()).toEqual(["bread"]);
});

test("the paste of the right mouse button's menu goes into the search, and not into the line behind it", async () => {
  const [menu] = page.context().serviceWorkers();
  // Instead of opening the browser's menu, this dispatches its click event inside the extension's
  // service worker, together with the tab that shows the notes.
  const pasteByMenu = () =>
    menu.evaluate(`chrome.tabs.query({}).then((tabs) => {
      const tab = tabs.find(({ url }) => url.includes("kessaro"));
      chrome.contextMenus.onClicked.dispatch({ menuItemId: "paste-all-in-one-bullet" }, tab);
    })`);
  await writeDocument(page, "Pasted", "a ");
  await page.evaluate(() => navigator.clipboard.writeText("word"));
  await pasteByMenu();
  await expect.poll(lines).toContain("a word");
  await press(page, "Control+p");
  const field = page.getByRole("textbox", { name: "Find a note" });
  await field.waitFor();
  await pasteByMenu();
  await expect.poll(() => field.inputValue()).toBe("word");
  // After Escape the "!" has to follow "a word" directly. Had the second paste gone into the line
  // too, the text would be longer.
  await press(page, "Escape");
  await field.waitFor({ state: "detached" });
  await press(page, "!");
  await expect.poll(lines).toContain("a word!");
});

test("what is not there can be made", async () => {
  // No note matches, so Enter takes the offer to create one, and it opens with the typed words as
  // its title.
  await press(page, "Control+p", "heat engines", "Enter");
  await expect.poll(() => title().textContent()).toBe("heat engines");
});

test("everything is found after a kill", async () => {
  await writeDocument(page, "Last words");
  // The restart must not begin before the text is in the stored file, or there would be nothing
  // for the search to find.
  await expect.poll(() => [...storedTexts(application.homeFolder).values()]).toContain("Last words");
  await application.restart();
  // The old page ended with the old process. This test and those after it need the page of the new
  // one.
  page = await application.window();
  await page.getByRole("button", { name: "Search" }).click();
  await press(page, "last wo");
  await expect.poll(results).toContain("Last words");
  await press(page, "Escape");
  expect(application.pageErrors).toEqual([]);
});

test("finds and replaces text in the open document", async () => {
  // Upper and lower case count alike: one match in the first line, and "cell" and "Cell" in the
  // second, makes three. The last line has none.
  await writeDocument(page, "Notes on cells", "a cell divides", "cells have Cell walls", "nothing here");
  await press(page, "Control+f", "cell");
  await expect.poll(matches).toBe("1 of 3");
  // Two steps forward from match 1 lead to match 3.
  await press(page, "Enter", "Enter");
  await expect.poll(matches).toBe("3 of 3");
  await expect.poll(painted).toEqual(["cell", "cell", "Cell"]);

  // Pressed again while the bar is open, the shortcut changes its mode. This one hides the lines
  // without a match.
  await press(page, "Control+f");
  await expect.poll(lines).toEqual(["a cell divides", "cells have Cell walls"]);
  // The next mode has a field for the replacement, which Tab reaches. Control+Enter replaces all
  // matches, and a capital is kept: "Cell" becomes "Unit".
  await press(page, "Control+f", "Tab", "unit");
  await press(page, "Control+Enter");
  await page.getByText("Replaced in 3 places").waitFor();
  await page.getByText("units have Unit walls").waitFor();
  // A single undo has to bring back all three places.
  await press(page, "Escape", "Control+z");
  await page.getByText("cells have Cell walls").waitFor();
  await expect.poll(lines).toEqual(["a cell divides", "cells have Cell walls", "nothing here"]);
  // The bar, where the step was made, is gone. The caret stays where it was since.
  await press(page, "!");
  await expect.poll(lines).toEqual(["a cell divides", "cells have Cell walls", "nothing here!"]);
});

test("after a search the caret is in a line that one sees, and comes back from another pane", async () => {
  await writeDocument(page, "Week", "Tuesday", "review pull requests");
  // Tab puts the second line below "Tuesday", ArrowUp goes to "Tuesday", and Control+ArrowUp
  // collapses it, so only one line is left to see.
  await press(page, "Tab", "ArrowUp", "Control+ArrowUp");
  await expect.poll(lines).toEqual(["Tuesday"]);
  await press(page, "Control+Shift+f", "pull");
  await expect.poll(lines).toEqual(["Tuesday", "review pull requests"]);
  // Closing the search collapses the line that held the match again. The caret may not stay in a
  // hidden line, so "!" goes to its visible parent.
  await press(page, "Tab", "Control+Shift+f", "Escape", "!");
  await expect.poll(lines).toEqual(["Tuesday!"]);
  // Shift opens the document in a second pane, and from here `lines` lists the left pane's lines
  // before the right one's.
  await page
    .locator("aside")
    .getByText("Notes on cells")
    .click({ modifiers: ["Shift"] });
  await page.locator(".outline-line", { hasText: "nothing here" }).click();
  await press(page, "Control+f", "cell");
  await expect.poll(matches).toBe("1 of 3");
  // The focus is in the find bar when the pane is left. Both question marks must reach the lines
  // that had the caret, not the search field or the match.
  await press(page, "Control+Alt+ArrowLeft", "?", "Control+Alt+ArrowRight", "?");
  await expect.poll(lines).toEqual(["Tuesday!?", "a cell divides", "cells have Cell walls", "nothing here!?"]);
  await press(page, "Control+z");
  await page.getByRole("button", { name: "Close pane" }).last().click();
});

test("the next words go behind a word that was found in a table, and behind what was selected when a document was left", async () => {
  const cells = () => page.locator(".outline-table-text").allTextContents();
  await writeDocument(page, "Options", "");
  // The pasted Markdown turns into a table, whose cells have a class of their own and are read by
  // `cells` instead of `lines`.
  await paste(page, { "text/plain": "| name | meaning |\n|---|---|\n| port | to listen on |" });
  await expect.poll(cells).toContain("to listen on");
  await press(page, "Control+f", "listen");
  await expect.poll(matches).toBe("1 of 1");
  await press(page, "Escape", "!");
  await expect.poll(cells).toContain("to listen! on");

  await writeDocument(page, "Commands", "npm test");
  // The whole line is selected when the document is left. If that selection came back, "!" would
  // replace "npm test" instead of following it.
  await press(page, "Control+a", "Control+p", "options");
  // While the list is still empty the first entry is undefined, the assertion fails, and the poll
  // tries again. Enter is pressed once the wanted document stands first.
  await expect.poll(async () => (await results())[0]).toContain("Options");
  await press(page, "Enter");
  await expect.poll(() => title().textContent()).toBe("Options");
  await press(page, "Control+p", "commands");
  await expect.poll(async () => (await results())[0]).toContain("Commands");
  await press(page, "Enter", "!");
  await expect.poll(lines).toEqual(["npm test!"]);
});

test("a formula is marked as often as it is counted", async () => {
  await writeDocument(page, "Sums", "stand-in");
  // The text becomes a formula followed by plain words, with one "z" in each, which makes two
  // matches. The annotation holds the formula's source once more and must not be painted as a
  // third.
  await withNotes(page, ["stand-in"], (line) => line.update({ key: [{ i: "x", text: "z^2" }, " and z"] }));
  await page.locator(".formula annotation").waitFor({ state: "attached" });
  await press(page, "Control+f", "z");
  await expect.poll(matches).toBe("1 of 2");
  await expect.poll(painted).toHaveLength(2);
  await press(page, "Escape");
});

test("a filter shows lines in collapsed ones too, and whatever is written among them stays", async () => {
  await writeDocument(page, "My garden", "roses need sun", "tools");
  // "rose scissors" becomes a child of "tools", and "weeds" follows on the outer level. Two steps
  // up lead to "tools", which is then collapsed.
  await press(page, "Enter", "Tab", "rose scissors", "Enter", "Shift+Tab", "weeds", "ArrowUp", "ArrowUp");
  await press(page, "Control+ArrowUp");
  await expect.poll(lines).toEqual(["roses need sun", "tools", "weeds"]);
  await press(page, "Control+f", "rose");
  await page.getByText("1 result in a collapsed bullet.").click();
  // "tools" has no match itself but stays as the parent of one, while "weeds" is hidden.
  await expect.poll(lines).toEqual(["roses need sun", "tools", "rose scissors"]);

  await page.getByText("roses need sun").click();
  await press(page, "End", "Enter", "and water");
  // The notes were written, and the search has looked at them again.
  await page.waitForTimeout(1500);
  // Read once, without polling: a line that vanished in the meantime has to fail here. "and water"
  // does not contain "rose" and is still expected.
  expect(await lines()).toEqual(["roses need sun", "and water", "tools", "rose scissors"]);
  await page.getByRole("button", { name: "Done" }).click();
  await expect.poll(lines).toEqual(["roses need sun", "and water", "tools", "weeds"]);
});

test("a line is moved by keyboard, and the caret goes on in the next one", async () => {
  await writeDocument(page, "In tray", "call the plumber", "buy stamps");
  // ArrowUp leads from "buy stamps" to the line above, which is the one that moves to the shopping
  // list.
  await press(page, "ArrowUp", "Control+Shift+m", "shopping", "Enter");
  await expect.poll(() => page.locator(".outline-text:focus").allTextContents()).toEqual(["buy stamps"]);
  await press(page, "Control+p", "plumber", "Enter");
  await expect.poll(() => title().textContent()).toBe("Shopping list");
});

test("several lines move in one step, to the day's page or to the top level, and never below themselves", async () => {
  await writeDocument(page, "Errands", "fetch parcel", "fetch keys", "fetch bike", "rest");
  await withNotes(page, ["fetch bike", "rest"], () => {});
  await press(page, "ArrowUp", "Shift+ArrowUp", "Shift+ArrowUp", "Shift+ArrowUp", "Control+Shift+m");
  await page.getByText("1 more...").waitFor();
  // Only the lines being moved contain "fetch". No results means that they are not offered as
  // their own destination.
  await press(page, "fetch");
  await page.getByText("No results").waitFor();
  await press(page, "Control+a", "today", "Enter");
  // Takes the first hit of the page's own search and returns the id of its parent, or "top" if it
  // has none. Without a hit the destructuring throws.
  const parentOf = (text: string) =>
    page.evaluate(`search("${text}", null).then(async ([{ q }]) => (await q.parentZibAsync())?._id ?? "top")`);
  // "rest" was not selected and stays, so its parent is the place to which the other three have to
  // return.
  const home = await parentOf("rest");
  await expect.poll(() => parentOf("fetch parcel")).not.toBe(home);
  const day = await parentOf("fetch parcel");
  // The three must share one new parent, and it must be a note, not the top level.
  expect([day === "top", await parentOf("fetch keys"), await parentOf("fetch bike")]).toEqual([false, day, day]);

  await press(page, "Control+z");
  await expect.poll(() => Promise.all(["fetch parcel", "fetch bike"].map(parentOf))).toEqual([home, home]);
  await page.getByText("rest", { exact: true }).click();
  await press(page, "Control+Shift+m", "top level", "Enter");
  // The key behind the choice is not lost while the line moves.
  await writeDocument(page, "After the move");
  await expect.poll(() => parentOf("rest")).toBe("top");
});

test("finds by a tag only what has it here, and counts no line that is gone", async () => {
  await writeDocument(page, "Elsewhere", "urgent", "other task");
  await writeDocument(page, "Tasks", "first task", "second task", "third task");
  const texts = ["urgent", "other task", "first task", "third task"];
  // "other task" gets the tag as well but is in another document, so a search for the tag here may
  // count two lines and not three.
  await withNotes(page, texts, (tag, ...tagged) => tag.addTypeChildren(tagged));
  await press(page, "Control+f", "##urg");
  await page.getByRole("option", { name: "#urgent" }).waitFor();
  await press(page, "Enter");
  await expect.poll(matches).toBe("1 of 2");
  // Backspace takes the tag out of the field, so "task" alone now matches all three lines.
  await press(page, "Backspace", "task");
  await expect.poll(matches).toBe("1 of 3");
  // The line is removed while the search is open, and the count has to fall without anything being
  // typed.
  await withNotes(page, ["second task"], (line) => line.remove("test"));
  await expect.poll(matches).toBe("1 of 2");
  expect(await page.getByText("collapsed bullet").count()).toBe(0);
});

test("who goes round all modes of the find bar finds the same again, and all lines are back, in each pane", async () => {
  const texts = ["Danube power", "Danube delta", "Nile power", "Rhine power"];
  await writeDocument(page, "Rivers", ...texts);
  await writeDocument(page, "Tag", "in Europe");
  await withNotes(page, ["in Europe", "Danube power", "Rhine power"], (tag, ...tagged) => tag.addTypeChildren(tagged));
  await press(page, "Control+p", "rivers", "Enter");
  await expect.poll(() => title().textContent()).toBe("Rivers");
  // The same document is now open in two panes, so its four lines are expected twice.
  await withNotes(page, ["Rivers"], (zib) => zib.zoomIntoZib({ openInNewPane: true }));
  await expect.poll(lines).toEqual([...texts, ...texts]);
  await page.getByText("Nile power").first().click();
  await press(page, "Control+f", "##in Eur");
  await page.getByRole("option", { name: "#in Europe" }).waitFor();
  await press(page, "Enter", "power");
  // Tag and word must both fit: "Danube delta" lacks the word and "Nile power" lacks the tag.
  await expect.poll(matches).toBe("1 of 2");
  // Three presses lead to the mode that filters, and it applies to both panes. The fourth press
  // completes the round and brings the lines back.
  await press(page, "Control+f", "Control+f", "Control+f");
  const found = ["Danube power", "Rhine power"];
  await expect.poll(lines).toEqual([...found, ...found]);
  await press(page, "Control+f");
  await expect.poll(lines).toEqual([...texts, ...texts]);
  await expect.poll(matches).toBe("1 of 2");
  // Nothing is shown late.
  await press(page, "Control+f", "Control+f", "Control+f", "Control+f");
  // Four quick presses pass through the filter once more. After a second's rest a single read
  // shows whether a late result has still hidden lines.
  await page.waitForTimeout(1000);
  expect(await lines()).toEqual([...texts, ...texts]);
  await press(page, "Escape");
});
