/*
 * Runs the whole application and checks what becomes of written notes through undo, restarts,
 * copying and a second window. The tests depend on their order: documents such as "cells", "lab
 * notes", "pages" and "closed" are written by one test and used again by later ones, and so are
 * the caret and the selection. A restart replaces the window, so `page` is assigned again each
 * time, and the helpers read that variable when they are called.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { clickNewDocument, indentedLines } from "./written_notes.ts";

/**
 * Tells the type checker about a function that exists inside the application's page. It can be
 * called only in code passed to `evaluate`.
 */
declare const waitUntilChangesAreStored: (reason: string) => Promise<void>;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().click();
  // Leaves the caret in the title of a new document, where the first test goes on typing.
  await page.locator(".outline-title").click();
});
afterAll(() => application?.stop());

const lines = () => indentedLines(page);

test("what is typed without a pause is there after a kill, five seconds later", async () => {
  await press(page, "cells", "Enter", "one", "Enter", "two", "Enter", "three", "Tab", "Enter", "four");
  // "cells" became the title and is not among the lines. Tab indents "three", and Enter keeps that
  // level for "four".
  const written = ["one", "two", "  three", "  four"];
  expect(await lines()).toEqual(written);
  await page.waitForTimeout(5000);
  // Called without a signal, unlike the restarts that pass SIGTERM and let the application end in
  // order. What was not stored within the five seconds is lost.
  await application.restart();
  page = await application.window();
  await page.getByText("cells").first().click();
  await expect.poll(lines).toEqual(written);
});

test("undo takes back one action at a time and leaves the caret in the outline", async () => {
  await page.locator(".outline-text", { hasText: "two" }).click();
  // "two" has lines below it, so Enter at its end makes the new line its first child. Shift+Tab
  // moves it out and the undo takes back just that, which leaves "new" indented.
  await press(page, "End", "Enter", "new", "Shift+Tab", "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  new", "  three", "  four"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  ", "  three", "  four"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
  // The typed sign proves that the caret is back at the end of "two", where Enter was pressed.
  await press(page, "!");
  await expect.poll(lines).toEqual(["one", "two!", "  three", "  four"]);
  // Each is awaited: the first and the last leave the same lines.
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
  await press(page, "Control+Shift+z");
  await expect.poll(lines).toEqual(["one", "two!", "  three", "  four"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
});

test.each(["Alt+Enter", "Control+Shift+Enter"])("one undo brings back the line that %s has cut in two", async (key) => {
  const before = await lines();
  // Control+ArrowLeft goes back over one word, so the key cuts in front of "theme" and leaves "a
  // dark " with its space.
  await press(page, "End", "Enter", "a dark theme", "Control+ArrowLeft", key);
  await expect.poll(lines).toEqual(expect.arrayContaining([expect.stringMatching(/^ *a dark $/)]));
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(expect.arrayContaining([expect.stringMatching(/^ *a dark theme$/)]));
  // The new line and its words are one step or two, as they were written.
  await press(page, "Control+z");
  await expect.poll(lines).not.toEqual(expect.arrayContaining([expect.stringMatching(/a dark theme/)]));
  // If the line is still there without its words, the outline is one longer than before, and
  // another undo is needed.
  if ((await lines()).length > before.length) await press(page, "Control+z");
  await expect.poll(lines).toEqual(before);
});

test("undo and redo put the caret where it was", async () => {
  await press(page, "Home", "ArrowRight", "Enter", "x");
  await expect.poll(lines).toEqual(["one", "t", "  xwo", "  three", "  four"]);
  await page.waitForTimeout(700);
  await press(page, "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
  // Enter was pressed behind the "t", so the sign must appear there. The next tests count on the
  // line "t!wo" that this leaves.
  await press(page, "!");
  await expect.poll(lines).toEqual(["one", "t!wo", "  three", "  four"]);
});

test("undo goes back to where typing began, also if the browser had not told yet that the caret is there", async () => {
  await page.locator(".outline-text", { hasText: "one" }).click();
  await press(page, "End");
  await page.waitForTimeout(100);
  // Moving the caret, the key and the letter happen in one go inside the page. The browser reports
  // a changed selection only later, so the editor has to find the caret's place by itself.
  await page.evaluate(() => {
    getSelection()!.modify("move", "backward", "lineboundary");
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "w", bubbles: true }));
    document.execCommand("insertText", false, "w");
  });
  await expect.poll(lines).toContain("wone");
  // The caret has left the line before the undo. The plus sign in front of "one" shows that it
  // returned to the start, not to the end where the click and End had put it.
  await press(page, "ArrowDown", "Control+z", "+");
  await expect.poll(lines).toContain("+one");
  await press(page, "Control+z");
  await expect.poll(lines).toContain("one");
});

test("undo of a joining, and of typing in a line that has been left, goes back to where it began", async () => {
  await page.locator(".outline-text", { hasText: "four" }).click();
  // Backspace joins "four" to the line above and the undo parts them again, with the caret at the
  // start of "four". The question mark is typed there, the line is left, and the second undo must
  // come back to the same place for the plus sign.
  await press(page, "Home", "Backspace", "Control+z", "?", "ArrowUp", "Control+z", "+");
  await expect.poll(lines).toEqual(["one", "t!wo", "  three", "  +four"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "t!wo", "  three", "  four"]);
});

test("keys pressed before undo has ended act where it leaves the caret", async () => {
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
  await page.locator(".outline-text", { hasText: "four" }).click();
  await press(page, "End", "Shift+Tab");
  await expect.poll(lines).toEqual(["one", "two", "  three", "four"]);
  const keyboard = await page.context().newCDPSession(page);
  // `text` is what a key writes, so it is given for letters and Enter and left out for keys that
  // only act.
  const down = (key: string, windowsVirtualKeyCode: number, more: { text?: string; modifiers?: number } = {}) =>
    keyboard.send("Input.dispatchKeyEvent", { type: "keyDown", key, windowsVirtualKeyCode, ...more });
  // Nobody waits for the answer to a key before the next one.
  await Promise.all([
    down("z", 90, { modifiers: 2 }),
    down("ArrowUp", 38),
    down("Home", 36),
    down("a", 65, { text: "a" }),
    down("ArrowRight", 39),
    down("Backspace", 8),
    down("Enter", 13, { text: "\r" }),
    down("b", 66, { text: "b" }),
  ]);
  // Undo puts "four" back below "two". Then ArrowUp and Home lead to the start of "three", "a"
  // makes "athree", the "t" is passed and deleted, Enter cuts behind the "a", and "b" begins the
  // rest: "a" and "bhree". Keys that ran ahead of the undo would have landed elsewhere.
  await expect.poll(lines).toEqual(["one", "two", "  a", "  bhree", "  four"]);
  // One undo each for the "b", the cut, the deletion and the "a".
  await press(page, "Control+z", "Control+z", "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["one", "two", "  three", "  four"]);
});

test("undo brings back what was written over or deleted right after it was typed", async () => {
  await clickNewDocument(page);
  await press(page, "shopping", "Enter", "Buy more milk", "Shift+Home", "bye", "Control+z");
  await expect.poll(lines).toEqual(["Buy more milk"]);
  // " and tea" has eight characters, so the ninth Backspace also takes the "k" of "milk". One undo
  // must bring back all nine.
  await press(page, "End", " and tea", ...Array(9).fill("Backspace"), "Control+z");
  await expect.poll(lines).toEqual(["Buy more milk and tea"]);
});

test("after a restart portals and tags are filled, and a document shows who refers to it", async () => {
  // Enter chooses from the list only once the list is there; pressed earlier it would go to the
  // line itself.
  const type = async (text: string) => {
    await press(page, text);
    await page.getByRole("option").first().waitFor();
    await press(page, "Enter");
  };
  await clickNewDocument(page);
  await press(page, "lab notes", "Enter", "tagged ");
  await type("##Organelle");
  await press(page, "Enter", "about ");
  await type("[[cells");
  await press(page, "Enter");
  await type("((three");
  const shown = () => page.locator(".outline-portal .outline-text").allTextContents();
  await expect.poll(shown).toEqual(["three"]);
  // The restart below ends the application without warning, so the test first waits until
  // everything is stored.
  await page.evaluate(() => waitUntilChangesAreStored("test"));
  await application.restart();
  page = await application.window();
  await page.getByText("lab notes").first().click();
  await expect.poll(shown).toEqual(["three"]);
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Organelle"]);

  await page.getByText("cells").first().click();
  const backlink = page.locator("[data-test=Backlinks] .outline-text");
  await backlink.click();
  // The line is edited where it is listed as a backlink. The exclamation mark shows later that the
  // edit reached the line in "lab notes", and the next test finds the line by it.
  await press(page, "End", "! /portal");
  const commands = page.getByRole("option").locator("[data-test=command-name]");
  await expect.poll(() => commands.allTextContents()).toContain("Copy Portal");
  // It is in none.
  expect(await commands.allTextContents()).not.toContain("Remove From Portal");
  await press(page, "Escape");
  await page.locator("[data-test=Backlinks] .outline-portal-origin").click();
  await expect.poll(() => page.locator(".outline-text", { hasText: "about cells!" }).count()).toBe(1);
});

test("undo of a reference leads to where it stood, not into the list that it has left", async () => {
  await page.locator(".outline-text", { hasText: "about cells!" }).click();
  await press(page, "End", "Enter", "more [[cells");
  await page.getByRole("option").first().waitFor();
  await press(page, "Enter");
  await page.waitForTimeout(700);
  await page.getByText("cells").first().click();
  await expect.poll(() => page.locator("[data-test=Backlinks] .outline-text").count()).toBe(2);
  await press(page, "Control+z");
  // Undoing the reference removes its line from the backlinks on view, so the undo has to open the
  // document in which it was written.
  await expect.poll(title).toBe("lab notes");
});

test("lines side by side stay so after a restart, until one column has no line left", async () => {
  const leftOf = async (text: string) => (await page.locator(".outline-row", { hasText: text }).boundingBox())!.x;
  await clickNewDocument(page);
  await press(page, "pages", "Enter", "/col2");
  await page.getByRole("option", { name: "Two Columns" }).or(page.getByText("Two Columns")).first().click();
  await expect.poll(() => page.locator(".outline-column").count()).toBe(2);
  // ArrowDown leads from the only line of the first column into the second.
  await press(page, "recto", "ArrowDown", "verso");
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  await page.getByText("pages").first().click();
  await expect.poll(() => page.locator(".outline-column").count()).toBe(2);
  expect(await leftOf("verso")).toBeGreaterThan((await leftOf("recto")) + 100);
  await page.locator(".outline-text", { hasText: "verso" }).click();
  // The first Backspace empties the line, the second removes it. With its last line the column
  // goes too, and the line of the other one stands alone again.
  await press(page, "Shift+Home", "Backspace", "Backspace");
  await expect.poll(() => page.locator(".outline-column").count()).toBe(0);
  expect(await lines()).toEqual(["recto"]);
});

async function writeDocument(title: string, ...keys: string[]): Promise<void> {
  await clickNewDocument(page);
  await press(page, title, "Enter", ...keys);
}

const textOf = (text: string) => page.locator(".outline-text", { hasText: text }).first();
const title = () => page.locator(".outline-title").textContent();

test("a closed line is copied with all below it, also when that has never been read", async () => {
  await writeDocument(
    "closed",
    "top",
    "Enter",
    "Tab",
    "middle",
    "Enter",
    "Tab",
    "bottom",
    "Control+Home",
    "Control+ArrowUp",
  );
  // The closed state must have arrived before the restart, or the lines below "top" would be shown
  // and read afterwards.
  await expect.poll(() => page.locator(".is-collapsed").count()).toBe(1);
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  // Looks in the sidebar, since the same word may also stand in a text.
  await page.locator("aside").getByText("closed").click();
  await textOf("top").click();
  await press(page, "Shift+ArrowDown", "Control+c");
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/top\s+- middle\s+- bottom/);
});

test("cut lines are not pasted into themselves, and stay marked", async () => {
  // "top" is still selected from the test before. After the cut it is opened, so that "middle" can
  // be reached; its bullet then opens it as a document of its own.
  await press(page, "Control+x", "ArrowRight", "Control+ArrowDown");
  await page.locator(".outline-row", { hasText: "middle" }).locator(".outline-bullet").click();
  await expect.poll(title).toBe("middle");
  await press(page, "Control+v");
  await page.getByText("cannot be moved below themselves").waitFor();
  await page.locator("aside").getByText("closed").click();
  // The refused paste must not use up what was cut: the marks are still on the line and on those
  // below it.
  await expect.poll(() => page.locator(".is-cut").allTextContents()).toEqual(["top", "middle", "bottom"]);
});

test("undo leads back to the document in which it changes something, also without a caret", async () => {
  await textOf("bottom").click();
  // One key: between two a busy machine may pause so long that each is a step of its own.
  await press(page, "Escape", "End", "s");
  await page.locator("aside").getByText("pages").click();
  await expect.poll(lines).toEqual(["recto"]);
  // Without focus no line can tell where the undo belongs, so the last change itself has to
  // decide, and it was made in another document.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await press(page, "Control+z");
  await expect.poll(title).toBe("closed");
  await expect.poll(lines).toEqual(["top", "  middle", "    bottom"]);
});

test("a line that a portal shows from elsewhere is not deleted without a question", async () => {
  await page.locator("aside").getByText("lab notes").click();
  await textOf("three").click();
  const question = page.getByText("Also stands in “cells”.");
  // "three" belongs to "cells" and is only shown here, so deleting it would reach further than
  // this document.
  await press(page, "Shift+ArrowDown", "Delete");
  await question.waitFor();
  // The bar beside selected lines may come later than the question.
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
  // Escape answers the question with no, so the line is there to be clicked again and deleted by
  // the other key.
  await press(page, "Escape");
  await question.waitFor({ state: "detached" });
  await textOf("three").click();
  await press(page, "Control+Shift+Backspace");
  await question.waitFor();
  await page.getByRole("button", { name: "Remove From Portal" }).click();
  await expect.poll(() => page.locator(".outline-portal").count()).toBe(0);
  // The portal with the caret is gone, so the focus must have moved to a line that remains.
  await expect.poll(() => page.locator(".outline-text:focus").count()).toBe(1);
  await page.locator("aside").getByText("cells").click();
  await textOf("three").waitFor();
  // The same question from the other side: this line stands in "lab notes" and is listed here as a
  // backlink.
  await page.locator("[data-test=Backlinks] .outline-text", { hasText: "about cells" }).click();
  await press(page, "Shift+ArrowDown", "Delete");
  await page.getByText("Also stands in “lab notes”.").waitFor();
  await press(page, "Escape");
});

test("a search below a closed line opens the way to what is chosen, and hides nothing", async () => {
  await writeDocument("below", "top", "Enter", "Tab", "first", "Enter", "second", "Control+Home", "Control+ArrowUp");
  await press(page, "End", " /sbb");
  await page.getByText("Search Below This Bullet").click();
  await page.getByRole("option", { name: "second" }).click();
  await expect.poll(() => page.locator(".outline-text:focus").allTextContents()).toEqual(["second"]);
  // "top " keeps the space typed before the slash. Both children are there, since the search opens
  // the line and does not filter what is below it.
  expect(await lines()).toEqual(["top ", "  first", "  second"]);
});

test("an option of a card shows as a tag on its line, and is taken off there", async () => {
  await press(page, " /tia");
  await page.getByText("Type In Answer").click();
  await page.locator(".outline-powerup", { hasText: "Type in Answer" }).click();
  await page.getByText("Remove tag").click();
  await expect.poll(() => page.locator(".outline-powerup").count()).toBe(0);
});

test("a line that is opened in a portal opens there in another window too", async () => {
  await writeDocument("watched", "((top");
  await page.getByRole("option", { name: /^top/ }).first().click();
  await page.locator(".outline-portal .outline-text").click();
  await application.openWindow();
  const other = (await application.windows(2)).find((each) => each !== page)!;
  // The second window opens the same address, so both show the same portal, at first with its
  // closed line alone.
  await other.goto(page.url());
  const linesThere = other.locator(".outline-portal .outline-text");
  await expect.poll(() => linesThere.count()).toBe(1);
  await page.bringToFront();
  await press(page, "Control+ArrowDown");
  await expect.poll(() => linesThere.count()).toBeGreaterThan(1);
  await press(page, "Control+ArrowUp");
  await expect.poll(() => linesThere.count()).toBe(1);
});

test("the beginning of a long document takes edits while the rest is read, and all ends in its order", async () => {
  // Every fifth line stands at the top level and the four after it one level below.
  const texts = Array.from({ length: 2500 }, (_, line) => `${line % 5 === 0 ? "" : "  "}line ${line}`);
  await writeDocument("long read");
  await paste(page, { "text/plain": texts.join("\n") });
  const storedTexts = () =>
    page.evaluate(`currentFocusedDocument().descendantsInViewSortedAsync().then((zibs) =>
      zibs.map((zib) => "  ".repeat(zib.getAncestors().length - 2) + zib.getKeyAsString()))`);
  await expect.poll(storedTexts).toEqual(texts);
  await page.locator(".outline-title").scrollIntoViewIfNeeded();
  // Leaves the long document before the restart, so that it is opened only after the answers can
  // be held back.
  await writeDocument("elsewhere");
  await page.evaluate(`waitUntilChangesAreStored("test")`);
  await application.restart();
  page = await application.window();
  await page.waitForFunction(() => "currentFocusedDocument" in globalThis);

  // The database answers nothing more once the first lines are there.
  await page.evaluate(() => {
    const { fetch } = globalThis;
    const { send } = WebSocket.prototype;
    // The promise stays open until the test calls `answer`, which is put on the global object at
    // once.
    const answering = new Promise((answer) => Object.assign(globalThis, { answer }));
    // Queries pass freely until the first line is on the page; those after it wait. Other messages
    // are never held back.
    const isMeant = (text: unknown) => String(text).includes("runQueries") && document.querySelector(".outline-line");
    globalThis.fetch = async (address, options) => {
      if (isMeant(options?.body)) await answering;
      return fetch(address, options);
    };
    // A plain function and not an arrow, because `this` must be the socket that sends. For
    // messages that need not wait it sends before it returns, so their order stays.
    WebSocket.prototype.send = async function (data) {
      if (isMeant(data)) await answering;
      send.call(this, data);
    };
  });
  await page.locator("aside").getByText("long read").click();
  await textOf("line 5").click();
  const height = () => page.locator(".outline").evaluate((outline) => outline.clientHeight);
  // A low height shows that the rest has not been read yet when the editing begins.
  expect(await height()).toBeLessThan(10_000);
  await press(page, "End", "!", "Tab", "ArrowUp", "End", "Enter", "new");
  const edited = texts.toSpliced(5, 5, "  new", "  line 5!", ...texts.slice(6, 10).map((text) => `  ${text}`));
  await page.evaluate("answer()");
  await expect.poll(storedTexts).toEqual(edited);
  await press(page, "Control+End");
  // Only lines near the view are on the page, so the end and the beginning are compared
  // separately, each after going there.
  await expect.poll(async () => (await lines()).slice(-6)).toEqual(edited.slice(-6));
  await press(page, "Control+Home");
  await expect.poll(async () => (await lines()).slice(0, 12)).toEqual(edited.slice(0, 12));
  expect(await height()).toBeGreaterThan(60_000);
});

test("signs that became a card or a cloze can be taken back to text", async () => {
  await clickNewDocument(page);
  await press(page, "signs", "Enter", "std::", "Control+z");
  // The two colons had turned the line into a card, and the undo leaves them as plain signs.
  await expect.poll(lines).toEqual(["std::"]);
  await press(page, " a{{", "b");
  await page.waitForTimeout(700);
  await press(page, "Control+z");
  // The undo takes back the "b" and what it turned the braces into, but not the braces themselves.
  await expect.poll(lines).toEqual(["std:: a{{"]);
});

test("what is typed while paragraphs are selected stands below them", async () => {
  await clickNewDocument(page);
  await press(page, "essay", "Enter", "one", "Enter", "two", "Enter", "three");
  await press(page, "ArrowUp", "Shift+ArrowUp", "Shift+ArrowUp", "9 new words");
  // "two" and "one" are selected from the bottom up. The words replace neither and go into a new
  // line below the lower one.
  await expect.poll(lines).toEqual(["one", "two", "9 new words", "three"]);
});

test("a closed line is copied with the tags and the names in the lines below it right after a start", async () => {
  await writeDocument("interviews", "spring", "Enter", "Tab", "told by [[Warsaw");
  // Found anew at each use, so the same locator serves the list for the name and later the one for
  // the tag.
  const create = page.getByText("Create").first();
  await create.waitFor();
  await press(page, "Enter", " ##Town");
  await create.waitFor();
  await press(page, "Enter", "Control+Home", "Control+ArrowUp");
  await expect.poll(() => page.locator(".is-collapsed").count()).toBe(1);
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  await page.locator("aside").getByText("interviews").click();
  await textOf("spring").click();
  await press(page, "Shift+ArrowDown", "Control+c");
  // The name in the line is a reference to another note, so the copy has to wait for that note too
  // and not leave a gap in its place.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/spring\s+- told by Warsaw/);
  await writeDocument("their copy");
  await press(page, "Control+v");
  // The tag is not in the plain text checked above, so the paste shows that it was copied as well.
  await page.locator(".outline-tag", { hasText: "Town" }).waitFor();
});
