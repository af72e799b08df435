/*
 * Checks the frame around the notes: tabs, panes, sidebar, menus, focus, several windows, undo of
 * deletions and the layout of a phone. One application is started for the whole file, and the
 * tests build on each other in their order. Documents such as Cell biology and Genetics, the open
 * tabs, a second window and the size of the window pass from one test to the next, so a test that
 * is moved or run alone may not find what it needs. The steps go mostly through mouse and
 * keyboard, and results are polled, since the page follows a key with some delay.
 */
import type { Locator, Page, Route } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { storedTexts } from "./stored_notes.ts";
import { tablesOn } from "./table_steps.ts";
import { indentedLines, untilNewDocument } from "./written_notes.ts";

// What every window offers on its console.
declare const UserDataStore: typeof import("#client/settings/user_data_store.ts").UserDataStore;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

const title = (page: Page) => page.locator(".outline-title");
const tabTitles = (page: Page) => page.getByRole("tab").allTextContents();

/**
 * The first line becomes the title. Enter comes before each line but the first, so no empty line
 * is left at the end. At least one line is needed, because the sidebar is watched for it.
 */
async function writeDocument(page: Page, ...lines: string[]): Promise<void> {
  await page.keyboard.press("Control+n");
  await untilNewDocument(page);
  for (const [i, line] of lines.entries()) {
    if (i > 0) await page.keyboard.press("Enter");
    await page.keyboard.type(line);
  }
  await page.locator("aside").getByText(lines[0]).waitFor();
}

test("the first start makes a knowledge base, and what is written in it is there again after the next", async () => {
  let page = await application.window();
  await page.getByText("Write your first note").waitFor();
  await reload(page);
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Cell biology", "Mitochondria", "Ribosomes");
  await writeDocument(page, "Genetics", "Genes");
  // Both documents were written in one tab, which now shows Genetics. The new tab lists all notes,
  // and Cell biology opens in it, which gives the order that is expected after the restart.
  await page.keyboard.press("Control+t");
  await page.locator("main").getByText("Cell biology").click();
  await page.locator("main").getByText("Ribosomes").waitFor();
  const stored = () => [...storedTexts(application.homeFolder).values()];
  // The restart has to wait for this, so that what the next start shows can come from the disk.
  await expect.poll(stored).toEqual(expect.arrayContaining(["Ribosomes", "Genes"]));

  await application.restart();
  page = await application.window();
  await page.locator("main").getByText("Ribosomes").waitFor();
  expect(await tabTitles(page)).toEqual(["Genetics", "Cell biology"]);
  expect(application.pageErrors).toEqual([]);
});

test("panes, the way back and the tabs survive a reload", async () => {
  const page = await application.window();
  await page
    .locator("aside")
    .getByText("Genetics")
    .click({ modifiers: ["Shift"] });
  await page.locator(".outline-text:focus", { hasText: "Genes" }).waitFor();
  // Out of the text, which would take the focus back.
  await page.keyboard.press("F6");
  const separator = page.getByRole("separator", { name: "Size of the panes" });
  // The new size is waited for before the reload. The same 55 must be there afterwards, which
  // shows that the size was remembered.
  await separator.press("ArrowRight");
  await expect.poll(() => separator.getAttribute("aria-valuenow")).toBe("55");
  await reload(page);
  await page.locator("main").getByText("Genes").waitFor();
  expect(await title(page).allTextContents()).toEqual(["Cell biology", "Genetics"]);
  expect(await separator.getAttribute("aria-valuenow")).toBe("55");

  // Opening a pane is a step in the history: Back removes Genetics from the side and Forward
  // brings it again. The tabs stay as they are throughout.
  await page.getByRole("button", { name: "Back" }).click();
  await expect.poll(() => title(page).allTextContents()).toEqual(["Cell biology"]);
  await page.getByRole("button", { name: "Forward" }).click();
  await page.locator("main").getByText("Genes").waitFor();
  expect(await tabTitles(page)).toEqual(["Genetics", "Cell biology"]);
});

test("a document is dragged into another, and comes back after its folder was deleted", async () => {
  const page = await application.window();
  const row = (text: string) => page.locator("aside").getByText(text, { exact: true });
  // Both places are measured before the button goes down, as rows may shift during a drag. The
  // five steps give the page several pointer moves instead of one jump, and a value for aside
  // moves the drop to the right of the row.
  const drag = async (from: string, to: string, aside = 0) => {
    const [start, end] = await Promise.all([row(from).boundingBox(), row(to).boundingBox()]);
    await page.mouse.move(start!.x + 5, start!.y + 9);
    await page.mouse.down();
    await page.mouse.move(end!.x + 5 + aside, end!.y + 9, { steps: 5 });
    await page.mouse.up();
  };
  // Out into the text is no place for it.
  await drag("Genetics", "Cell biology", 400);
  // Cell biology now lies inside Genetics, and the path above the open document names its new
  // parent.
  await drag("Cell biology", "Genetics");
  await page.getByRole("navigation").getByText("Genetics").waitFor();

  await row("Genetics").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // Deleting Genetics takes the document inside it along. One Undo has to bring back both, and the
  // text of the open one too.
  await expect.poll(() => row("Cell biology").count()).toBe(0);
  await page.getByRole("button", { name: "Undo" }).click();
  await row("Cell biology").waitFor();
  await page.locator("main").getByText("Ribosomes").waitFor();
});

test("the caret goes with its note into a pane beside, and back out of it", async () => {
  const page = await application.window();
  // Answers the text of the line that has the caret. The selection is anchored in a text node,
  // which has no closest(), so the search starts at its parent.
  const caret = () =>
    page.evaluate(() => getSelection()?.anchorNode?.parentElement?.closest("[contenteditable]")?.textContent);
  await page.locator("main").getByText("Ribosomes").click();
  await page.keyboard.press("Control+Alt+.");
  await expect.poll(() => title(page).allTextContents()).toEqual(["Cell biology", "Ribosomes"]);
  await page.keyboard.press("End");
  await page.keyboard.type("!");
  await expect.poll(caret).toBe("Ribosomes!");
  // The right pane goes up from the note to its document, so both panes show Cell biology.
  // Backspace then removes the "!" typed before, which proves that the caret moved along and still
  // stands behind it.
  await page.keyboard.press("Control+,");
  await expect.poll(() => title(page).allTextContents()).toEqual(["Cell biology", "Cell biology"]);
  await page.keyboard.press("Backspace");
  await expect.poll(caret).toBe("Ribosomes");
  await page.getByRole("button", { name: "Close pane" }).last().click({ force: true });
  await expect.poll(() => title(page).count()).toBe(1);
});

test("in a narrow window the current tab can be read, and a menu leads to the others", async () => {
  const page = await application.window();
  await page.setViewportSize({ width: 525, height: 600 });
  const current = page.getByRole("tab", { selected: true });
  // A text wider than its box has a scrollWidth above its clientWidth, which is the case when the
  // title is clipped.
  const isCutOff = () => current.locator("span").evaluate((text) => text.scrollWidth > text.clientWidth);
  for (const name of ["Genetics", "Cell biology"]) {
    await page.getByRole("button", { name: "All tabs" }).click();
    await page.getByRole("menuitemradio", { name }).click();
    await expect.poll(() => current.textContent()).toBe(name);
    expect(await isCutOff()).toBe(false);
    await expect.poll(() => title(page).first().textContent()).toBe(name);
  }
  // The window is shared, so the tests that follow get the wide layout back.
  await page.setViewportSize({ width: 1050, height: 780 });
});

test("a tab gets a title of its own while the caret waits in the text", async () => {
  const page = await application.window();
  await page.locator("main").getByText("Ribosomes").click();
  await page.getByRole("tab", { selected: true }).dblclick();
  await page.keyboard.type("Exam");
  await page.keyboard.press("Enter");
  await expect.poll(() => tabTitles(page)).toContain("Exam");
  // The caret was in this line when the title was typed. Had the keys for the title gone there
  // too, the line would not read "Ribosomes" any more.
  expect(await page.locator(".outline-text").allTextContents()).toContain("Ribosomes");
  await page.getByRole("button", { name: "My notes" }).click();
  await page.getByRole("menuitem", { name: "New knowledge base" }).click();
  // Escape in the name field must give the caret back to the line, as the "?" typed next shows.
  // Backspace then restores the text for the tests to come.
  await page.getByRole("textbox", { name: "Name" }).press("Escape");
  await page.keyboard.press("End");
  await page.keyboard.type("?");
  await page.locator(".outline-text").getByText("Ribosomes?").waitFor();
  await page.keyboard.press("Backspace");
  await page.getByRole("tab", { name: "Exam" }).dblclick();
  await page.getByRole("button", { name: "Remove custom title" }).click();
  await page.keyboard.press("Escape");
  // A double click opens the tab first.
  await page.keyboard.press("Control+t");
  // This tab was in the background, so there was no caret in its text yet. After the renaming is
  // called off, a line must have the focus all the same.
  await page.getByRole("tab", { name: "Cell biology" }).dblclick();
  await page.keyboard.press("Escape");
  await page.locator(".outline-text:focus").waitFor();
  // A click with the middle button closes the tab that was opened for this.
  await page.getByRole("tab", { name: "All notes" }).click({ button: "middle" });
});

test("a document that cannot be drawn leaves the rest of the window in use", async () => {
  const page = await application.window();
  await page.evaluate(async () => {
    const { qa } = globalThis as any;
    // The id of the open document is the last piece of the path: "/d/local-elsewhere/abc" is split
    // at slashes and hyphens and gives "abc".
    let methods = await qa(location.pathname.split(/[/-]/).at(-1));
    // Climbs to the prototype that defines the method. Replaced there, it also changes for
    // Genetics, not just for the object that was asked for.
    while (!Object.hasOwn(methods, "referencedZibIdsAsyncReactive")) methods = Object.getPrototypeOf(methods);
    const { referencedZibIdsAsyncReactive: ask } = methods;
    // A function and not an arrow, because it needs the object it is called on, both to read the
    // key and to pass the call on. Documents other than Genetics are drawn as before.
    methods.referencedZibIdsAsyncReactive = function (this: any) {
      if (this.getKeyAsString() === "Genetics") throw new Error("cannot be drawn");
      return ask.call(this);
    };
    (globalThis as any).mend = () => Object.assign(methods, { referencedZibIdsAsyncReactive: ask });
  });
  await page
    .locator("aside")
    .getByText("Genetics")
    .click({ modifiers: ["Shift"] });
  await page.getByText("This could not be shown").waitFor();
  await page.locator("main").getByText("Ribosomes").waitFor();
  await page.locator("aside").getByText("All notes").click();
  await page.getByRole("heading", { name: "All notes" }).waitFor();
  // The page is not reloaded here, so the replaced method has to be put back for the tests that
  // follow.
  await page.evaluate(() => (globalThis as any).mend());
});

test("practice goes on while a note stands beside it", async () => {
  const page = await application.window();
  await page.locator("aside").getByText("Flashcards").click();
  await expect.poll(() => tabTitles(page)).toContain("Flashcards");
  await page
    .locator("aside")
    .getByText("Genetics")
    .click({ modifiers: ["Shift"] });
  // During practice a Shift-click opens the note in a region beside the cards. The tab of the
  // flashcards stays, where an ordinary click in the sidebar would lead away.
  const beside = page.getByRole("complementary", { name: "Notes" });
  await beside.getByText("Genes").waitFor();
  expect(await tabTitles(page)).toContain("Flashcards");
  await beside.getByRole("button", { name: "Close" }).click();
  await beside.waitFor({ state: "detached" });
  await page.locator("aside").getByText("Cell biology").click();
});

test("what is typed before the page is ready, or with the caret there already, is written", async () => {
  const page = await application.window();
  // Hides the imported helper of the same name on purpose of this test: it returns as soon as the
  // page records early keys. The navigation is awaited from before the reload, so that the event
  // cannot be missed.
  const reload = async () => {
    const begun = page.waitForEvent("framenavigated");
    await page.evaluate(() => location.reload());
    await begun;
    // Nothing is on screen yet.
    await page.waitForFunction(() => "earlyKeys" in window, undefined, { polling: 10 });
  };
  await reload();
  // Pressed before the page is drawn, and the page is loaded again right afterwards. The call for
  // a new document has to outlast that, or the next keys have no title to go into.
  await page.keyboard.press("Control+n");
  // As when a part of it didn't arrive.
  await reload();
  // "Fungj" loses its last letter to Backspace and gets an "i", so the title must read "Fungi".
  // Order and editing keys both have to be kept for that.
  for (const key of "Fungj") await page.keyboard.press(key);
  for (const key of ["Backspace", "i", "Enter", "Y", "e", "a", "s", "t"]) await page.keyboard.press(key);
  await page.locator(".outline-text").getByText("Yeast").waitFor();
  await expect.poll(() => title(page).allTextContents()).toContain("Fungi");

  await page.locator("aside").getByText("Today").click();
  const lines = page.locator("main .outline-text");
  await page.keyboard.type("Lecture");
  await lines.getByText("Lecture").waitFor();
  // The document is open already and has the caret. Opening it again must leave the caret behind
  // "Lecture", or " at ten" would land elsewhere.
  await page.locator("aside").getByText("Today").click();
  await page.keyboard.type(" at ten");
  await lines.getByText("Lecture at ten").waitFor();
  await page.locator("aside").getByText("Cell biology").click();
});

test("a key that reaches a page on its way out is written by the next one, where the caret was", async () => {
  const page = await application.window();
  const line = page.locator("main .outline-text", { hasText: "Mitochondria" });
  await line.click();
  await page.keyboard.press("End");
  // The made-up key arrives while the page is already leaving, too late to be written by it.
  await page.evaluate(() =>
    addEventListener("beforeunload", () => dispatchEvent(new KeyboardEvent("keydown", { key: "!" }))),
  );
  // As on a busy computer.
  const answerLate = (route: Route) => page.waitForTimeout(2000).then(() => route.continue());
  // Holds back the next page for two seconds, once, so that there is a long gap in which the key
  // belongs to no page.
  await page.route(page.url(), answerLate, { times: 1 });
  await page.keyboard.press("Control+r");
  await expect.poll(() => line.textContent()).toBe("Mitochondria!");
  // This removes the "!" only if the caret stands right behind it, and it leaves the line as other
  // tests know it.
  await page.keyboard.press("Backspace");
  await expect.poll(() => line.textContent()).toBe("Mitochondria");
});

test("what the toolbar inserts is one step for undo", async () => {
  const page = await application.window();
  const lines = () => page.locator("main .outline-line").allTextContents();
  // Hides the imported press(): here a name stands for a button of the toolbar. The exact match
  // keeps a name from also hitting longer ones.
  const press = (name: string) => page.getByRole("toolbar").getByRole("button", { name, exact: true }).click();
  await page.locator("main").getByText("Ribosomes").click();
  const before = await lines();
  await page.mouse.move(600, 400);
  await press("Numbered list");
  // Two lines come with one click. A single Undo has to take away both, so the list afterwards
  // must equal the one from before.
  await expect.poll(lines).toEqual([...before, "1.First Item", "2.Second Item"]);
  await press("Undo");
  await expect.poll(lines).toEqual(before);
});

test("the keyboard goes from pane to pane, and finds its caret where it was, after a reload too", async () => {
  const page = await application.window();
  await page.locator("main").getByText("Mitochondria").click();
  // The caret is put at the beginning on purpose. The "!" typed further down must land before
  // "Mitochondria", which shows that this very position was found again.
  await page.keyboard.press("Home");
  await page
    .locator("aside")
    .getByText("Fungi")
    .click({ modifiers: ["Shift"] });
  await page.locator(".outline-text:focus", { hasText: "Yeast" }).waitFor();
  await page.keyboard.press("Alt+ArrowLeft");
  await page.locator(".outline-text:focus", { hasText: "Mitochondria" }).waitFor();
  await page.keyboard.press("Alt+ArrowRight");
  // Pressed in the sidebar, a document that is there already takes the place of no other.
  await page.locator("aside").getByText("Cell biology").click();
  // Cell biology is open in the left pane, so the click moves the caret there and leaves Fungi in
  // its place on the right.
  await page.locator(".outline-text:focus", { hasText: "Mitochondria" }).waitFor();
  expect(await title(page).allTextContents()).toEqual(["Cell biology", "Fungi"]);
  await page.locator("main").getByText("Yeast").click();
  // Closes the pane that has the caret, here Fungi. The caret has to return to the remaining pane,
  // to the beginning of its line.
  await page.keyboard.press("Control+Alt+w");
  await expect.poll(() => title(page).allTextContents()).toEqual(["Cell biology"]);
  await page.keyboard.type("!");
  await page.locator("main").getByText("!Mitochondria").waitFor();
  // The driver answers "leave" to a page that asks to stay until it has stored, and is sometimes quicker than the shell.
  await page.evaluate(`sleep(700).then(() => waitUntilChangesAreStored("test"))`);
  await reload(page);
  await page.locator(".outline-text:focus").waitFor();
  // After the reload the caret must stand between "!" and "Mitochondria". At any other place
  // Backspace would not restore the old line.
  await page.keyboard.press("Backspace");
  await page.locator("main").getByText("Mitochondria", { exact: true }).waitFor();
});

test("a second window has tabs of its own, and both count in one setting without losing anything", async () => {
  const page = await application.window();
  const before = await tabTitles(page);
  await application.openWindow();
  const second = await application.window(1);
  await second.locator("aside").getByText("Genetics").click();
  await second.locator("main").getByText("Genes").waitFor();
  // Opening a document in the second window gives it one tab, and the first window keeps its own
  // list unchanged.
  expect([await tabTitles(page), await tabTitles(second)]).toEqual([before, ["Genetics"]]);

  await second.waitForFunction(() => "UserDataStore" in globalThis);
  const count = (device: string) => UserDataStore.numberOfActionsInQueueByDevice.setNested(device, 1);
  // Both windows write at the same time into one setting, each under its own key. If a window
  // stored the whole setting as it knew it, the other key would be lost.
  await Promise.all([page.evaluate(count, "one"), second.evaluate(count, "two")]);
  const counted = () => Object.keys(UserDataStore.numberOfActionsInQueueByDevice.getNestedDict() ?? {}).sort();
  // Both keys must arrive in both windows, which also shows that each hears of the other's change.
  for (const window of [page, second]) await expect.poll(() => window.evaluate(counted)).toEqual(["one", "two"]);
});

test("while notes are brought up to date all windows wait, and then show what they showed", async () => {
  const [page, second] = await application.windows(2);
  const history = () => second.evaluate(() => sessionStorage.getItem("pageHistory"));
  const before = await history();
  // The progress is set in the first window alone, yet both have to show the waiting screen.
  // Without an argument the value becomes undefined, which ends the waiting.
  const setProgress = (progress?: number) =>
    page.evaluate(
      (value) => (globalThis as any).TabSyncedSession.powerupMigrationPageProgress.set(value, "test"),
      progress,
    );
  await setProgress(0.5);
  for (const window of [page, second]) await window.getByText("Preparing your notes").waitFor();
  await setProgress();
  await page.locator("main").getByText("Ribosomes").waitFor();
  await second.locator("main").getByText("Genes").waitFor();
  // The waiting screen must not count as a page that was visited, so the history of the second
  // window is the same as before.
  expect(await history()).toBe(before);
});

test("after the first download a window waits until its notes can be found", async () => {
  const page = await application.window();
  const id = await page.evaluate(() => sessionStorage.getItem("lastKnowledgeBaseId"));
  // The state is pasted into the source of the script, so "true" and "null" arrive as values and
  // not as strings.
  const setDownload = (state: string) => page.evaluate(`TabSyncedSession.initialLoginDownload("${id}").set(${state})`);
  const inWorker = (name: string) =>
    page.evaluate(
      `getHeavyWorker().then((worker) => worker.runHeavyWorkerFunctionAndWaitForWrites("${name}", ["${id}"]))`,
    );
  const waiting = page.getByText("Getting your notes");
  await setDownload("true");
  await waiting.waitFor();
  // The index is emptied while the download still counts as running. When the download is declared
  // over, the search is thus not ready, and the window has a reason to go on waiting.
  await inWorker("emptySearchIndex");
  await expect.poll(() => page.evaluate(`!TabSyncedSession.loadedSearchCache("${id}").get()`)).toBe(true);
  await setDownload("null");
  // Gives a notice that goes away too early the time to do so. Looked at immediately, it would be
  // there in either case.
  await page.waitForTimeout(500);
  expect(await waiting.count()).toBe(1);
  // With the index ready again the window has to show the notes by itself, without a reload.
  await inWorker("prepareSearchIndex");
  await page.locator("main").getByText("Ribosomes").waitFor();
});

test("each window stays with its knowledge base, and a link into an unknown one costs no tab", async () => {
  const [page, second] = await application.windows(2);
  await second.getByRole("button", { name: "My notes" }).click();
  await second.getByRole("menuitem", { name: "New knowledge base" }).click();
  await second.getByRole("textbox", { name: "Name" }).fill("Work");
  await second.keyboard.press("Enter");
  // The new knowledge base has no notes, so this window shows the first-start text again, while
  // the other one must stay with the old notes even after a reload.
  await second.getByText("Write your first note").waitFor();

  await page.locator("aside").getByText("All notes").click();
  await reload(page);
  await page.locator("main").getByText("Cell biology").click();
  await page.locator("main").getByText("Ribosomes").waitFor();
  const before = await tabTitles(page);
  // Leaves one window, so that the link started next can be looked for there.
  await second.close();

  await application.startAgain({ args: ["kessaro://d/local-elsewhere/abc"] });
  await page.getByText("This knowledge base is not on this computer.").waitFor();
  await page.getByRole("button", { name: "Back to my notes" }).click();
  await page.locator("main").getByText("Ribosomes").waitFor();
  // The unknown link was shown in the window, but going back must restore the tabs exactly, with
  // none added and none replaced.
  expect(await tabTitles(page)).toEqual(before);
});

test("knowledge bases change their order only when one is dropped on another", async () => {
  const page = await application.window();
  await page.getByRole("button", { name: "My notes" }).click();
  // On its way down the pointer may open the menu of themes.
  const rows = page.getByRole("menuitemradio", { name: /My notes|Work/ });
  await rows.first().hover();
  const storedOrder = () => page.evaluate(() => UserDataStore.knowledgeBasesOrder.get());
  // Takes numbers of rows and moves to the middle of each. With rows 30 high, row 1 lies 45 below
  // the top of the first row, which is the middle of the second.
  const dragFirstRow = async (...stops: number[]) => {
    const { x, y, height } = (await rows.first().boundingBox())!;
    await page.mouse.move(x + 40, y + height / 2);
    await page.mouse.down();
    for (const row of stops) await page.mouse.move(x + 40, y + height * (row + 0.5), { steps: 3 });
    await page.mouse.up();
  };
  // Passes over the second row but lets go far below the list. Neither the shown order nor the
  // stored one may change.
  await dragFirstRow(1, 12);
  expect([await rows.allTextContents(), await storedOrder()]).toEqual([["My notes", "Work"], []]);
  await dragFirstRow(1);
  await expect.poll(() => rows.allTextContents()).toEqual(["Work", "My notes"]);
  // The order is stored after the first real change, and then names both knowledge bases.
  expect(await storedOrder()).toHaveLength(2);
  await page.keyboard.press("Escape");
});

test("a stored tab whose screen this version does not have leads to all notes", async () => {
  const page = await application.window();
  await page.evaluate(() => {
    const key = `tabs.${sessionStorage.getItem("lastKnowledgeBaseId")}`;
    const [tab] = JSON.parse(sessionStorage.getItem(key)!).tabs;
    // Keeps the first stored tab but gives it a path that no screen has.
    sessionStorage.setItem(key, JSON.stringify({ tabs: [{ ...tab, windowString: "", screenPath: "/gone" }] }));
    // The address must not name a screen either, or the reload could follow it instead of the
    // stored tab.
    history.replaceState(null, "", "/");
  });
  await reload(page);
  await page.getByRole("heading", { name: "All notes" }).waitFor();
  expect(await tabTitles(page)).toEqual(["All notes"]);
});

// The pairs show the limits: 20 is raised to 50, 900 is lowered to 500, and a text that is no
// number gives 300.
test.each([
  ["20", "50px"],
  ["900", "500px"],
  ["abc", "300px"],
])("the loader keeps the place of a sidebar of width %s", async (stored, width) => {
  const page = await application.window();
  await page.evaluate((value) => localStorage.setItem("leftSidebarWidth", value), stored);
  await reload(page);
  // Reads the property from the style of the root element, where it can still be found after the
  // loader itself has gone.
  const shown = () => document.documentElement.style.getPropertyValue("--kessaro-loader-sidebar-width");
  expect(await page.evaluate(shown)).toBe(width);
});

// With one window: each tells the main process its own count, and the last one stands.
test("the icon counts the cards of the day only for who wants that, the menu always", async () => {
  const page = await application.window();
  // The icon cannot be read from the page, so its number is taken from the log: the last match
  // counts, as text. Before the first message the answer is undefined.
  const badge = () => [...application.debugLog().matchAll(/due cards badge to (\d+)/g)].at(-1)?.[1];
  const setBadge = (isOn: boolean) => page.evaluate((value) => UserDataStore.enableDueCardsBadge.set(value), isOn);
  // Each of the two lines becomes one card through ">>", and both are due at once, hence the "2".
  await writeDocument(page, "Capitals", "France>>Paris", "Italy>>Rome");
  await expect.poll(badge).toBe("2");
  await setBadge(false);
  await expect.poll(badge).toBe("0");
  await page.keyboard.press("Alt");
  // The icon shows 0 at this point, but the menu must go on naming the two cards.
  await page.getByText("Flashcards due: 2").waitFor();
  await page.keyboard.press("Escape");
  await setBadge(true);
  await expect.poll(badge).toBe("2");
});

test("Enter begins an empty document that was opened by a click, and undo brings it back beside what was written since", async () => {
  const page = await application.window();
  // A single argument makes a document with a title and no lines, which the Enter below then
  // begins.
  await writeDocument(page, "Lichen");
  await page.locator("aside").getByText("All notes").click();
  await page.locator("main").getByText("Lichen").click();
  await page.getByText("and write").waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("Yeast");
  await page.locator("aside").getByText("Lichen").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // It stays for as long as somebody points at it.
  await page.getByText("“Lichen” is deleted.").hover();
  // Written between the deletion and its undo, so that an undo of the latest change would hit
  // Algae instead of bringing back Lichen.
  await writeDocument(page, "Algae");
  // It takes back the deletion and nothing else.
  await page.getByRole("button", { name: "Undo", exact: true }).click();
  const lichen = page.locator("aside").getByText("Lichen");
  await lichen.waitFor();
  // The window stays with the document that was being written. Lichen returns in the sidebar and
  // has its line again when it is opened.
  await page.locator(".outline-title", { hasText: "Algae" }).waitFor();
  await lichen.click();
  await page.locator(".outline-line", { hasText: "Yeast" }).waitFor();
  await page.locator("aside").getByText("Algae").waitFor();
});

test("what is typed after opening a document goes into its lines, unless the keys are needed elsewhere", async () => {
  const page = await application.window();
  const row = (text: string) => page.locator("aside [data-row]").getByText(text, { exact: true });
  await writeDocument(page, "Moss", "Spores", "Stems");
  await writeDocument(page, "Peat");
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByRole("menuitem", { name: "New folder" }).click();
  await untilNewDocument(page);
  await page.keyboard.type("Plants");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Fern");
  await page.locator("main").getByText("Fern").waitFor();

  // Describes where the keys go: a field as "label: value", a line by its text, anything else by
  // its label. Undefined means that nothing with a name has the focus.
  const focusedText = () =>
    page.evaluate(() => {
      const focused = document.activeElement as HTMLElement;
      return focused instanceof HTMLInputElement
        ? `${focused.ariaLabel}: ${focused.value}`
        : (focused.closest("[contenteditable]")?.textContent ?? focused.ariaLabel ?? undefined);
    });
  // Each case has a way to open something and the text that the focused element must have after a
  // "!" is typed. For Moss that is the end of its first line, "Spores!". Peat has no lines, so the
  // "!" becomes its first one. In a folder the key must not go into any text.
  const cases: Record<string, [open: () => Promise<unknown>, text: string | undefined]> = {
    "from the sidebar": [() => row("Moss").click(), "Spores!"],
    "from all notes": [() => page.locator("main").getByText("Moss").click(), "Spores!"],
    "beside another": [
      () =>
        row("Peat")
          .click()
          .then(() => row("Moss").click({ modifiers: ["Shift"] })),
      "Spores!",
    ],
    // Neither is renamed.
    "without lines": [() => row("Peat").click(), "!"],
    "a folder": [
      () =>
        row("Plants")
          .click()
          .then(() => page.locator("main").getByText("Fern").waitFor()),
      undefined,
    ],
    "then the search": [
      () =>
        row("Moss")
          .click()
          .then(() => page.keyboard.press("Control+p")),
      "Find a note: !",
    ],
  };
  // The cases share their documents. Backspace at the end removes the "!", so the next case finds
  // "Spores" as it was.
  for (const [name, [open, text]] of Object.entries(cases)) {
    // In each tab it is opened for the first time.
    await page.keyboard.press("Control+t");
    await page.getByRole("heading", { name: "All notes" }).waitFor();
    await open();
    await page.keyboard.type("!");
    await expect.poll(focusedText, { message: name }).toBe(text);
    await page.keyboard.press("Backspace");
  }
});

test("what is typed after coming back goes into the lines, though the caret was left in a title or a value", async () => {
  const page = await application.window();
  const row = (text: string) => page.locator("aside [data-row]").getByText(text, { exact: true });
  const shown = (...texts: string[]) =>
    expect.poll(async () => [await title(page).textContent(), ...(await indentedLines(page))]).toEqual(texts);
  // Opens a document through the search. The option is waited for, since Enter before that would
  // have nothing to choose.
  const openByName = async (name: string) => {
    await page.keyboard.press("Control+p");
    await page.keyboard.type(name);
    await page.getByRole("option", { name }).first().waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(() => title(page).textContent()).toBe(name);
  };
  // Escape closes the search that the last case of the test before has left open.
  await press(page, "Escape", "Control+t");
  await writeDocument(page, "Ravine", "Fog");
  await title(page).click();
  // The caret stays behind the title, now "Ravines". After a visit to Peat the typed words must
  // extend the line "Fog" and not the title.
  await press(page, "End", "s");
  await row("Peat").click();
  await row("Ravines").click();
  await press(page, " and wolves");
  await shown("Ravines", "Fog and wolves");

  await tablesOn(() => page).beginTable("Valley");
  await press(page, "Baron Fisk", "Tab", "alive", "Enter");
  await openByName("Baron Fisk");
  // The document has a value but no line of its own yet, so these words must begin one below it
  // instead of going into "alive".
  await press(page, "owns the quarry");
  await shown("Baron Fisk", "Column 1→alive", "owns the quarry");
  await page.locator(".outline-line").getByText("alive").click();
  await press(page, "End", "!");
  // Who only loads the window anew goes on there.
  await reload(page);
  await page.locator(".outline-text:focus").waitFor();
  // The first "!" was typed before the reload and this one after it, which makes "alive!!": a
  // reload keeps the caret in the value. Going to another document and back leads to the lines
  // instead.
  await press(page, "!");
  await openByName("Ravines");
  await openByName("Baron Fisk");
  await press(page, " and a mill");
  await shown("Baron Fisk", "Column 1→alive!!", "owns the quarry and a mill");
});

test("a new document is called for in the moment in which a question is answered", async () => {
  const page = await application.window();
  await page.keyboard.press("Escape");
  await writeDocument(page, "Scrap");
  await page.locator("aside").getByText("Scrap").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  const answer = page.getByRole("dialog").getByRole("button", { name: "Delete" });
  // Between two keys the browser may run nothing but what the first one has left to do at once.
  await answer.evaluate(async (button: HTMLElement) => {
    // click() runs its handlers before it returns. The twenty awaits then let pending promises go
    // on, but no timer, no drawing and no further event comes before the key is sent.
    button.click();
    for (let i = 0; i < 20; i++) await undefined;
    const key = { key: "n", code: "KeyN", ctrlKey: true, bubbles: true, cancelable: true };
    (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent("keydown", key));
  });
  await page.locator("aside").getByText("Scrap").waitFor({ state: "detached" });
  // The key must not be swallowed by the question that is just closing: Scrap goes away, and a new
  // document comes as well.
  await untilNewDocument(page);
});

test("what was typed into a form or a small field is kept when somebody goes on elsewhere, unless by Escape", async () => {
  const page = await application.window();
  const run = async (command: string) => {
    await page.keyboard.press("Control+/");
    await page.keyboard.type(command);
    await page.getByRole("option", { name: command }).first().waitFor();
    await page.keyboard.press("Enter");
  };
  const eventTitle = page.getByRole("textbox", { name: "Title" });
  await run("New Event");
  await eventTitle.fill("Seminar");
  // A press beside the form closes it without an answer. The title has to be there when the form
  // is opened again, even after a reload.
  await page.mouse.click(5, 600);
  await eventTitle.waitFor({ state: "detached" });
  await reload(page);
  await run("New Event");
  await expect.poll(() => eventTitle.inputValue()).toBe("Seminar");
  await page.keyboard.press("Enter");
  await eventTitle.waitFor({ state: "detached" });

  await run("Open Calendar");
  await page.locator("main").getByRole("button", { name: "Seminar" }).click();
  await eventTitle.fill("Seminar on cells");
  // The new title was not confirmed by Enter. The button leads away from the form, and the notes
  // must carry the changed title nonetheless.
  await page.getByRole("button", { name: "Open its notes" }).click();
  await expect.poll(() => title(page).last().textContent()).toBe("Seminar on cells");

  await run("New To-do");
  await page.keyboard.type("Call Anna");
  // The shortcut leaves the small field while it has text, which must keep "Call Anna". Escape
  // further down is the way to throw a text away.
  await page.keyboard.press("Control+n");
  await untilNewDocument(page);
  await run("New To-do");
  await page.keyboard.type("Call Ben");
  await page.keyboard.press("Escape");
  await page.locator("aside").getByText("To-dos").click();
  await page.getByRole("checkbox", { name: "Call Anna" }).waitFor();
  // Counted after the first to-do has appeared. On a list that is not drawn yet, zero would prove
  // nothing.
  expect(await page.getByRole("checkbox", { name: "Call Ben" }).count()).toBe(0);
});

test("all notes can be searched by name, and a deleted one comes back there by the keys for undo", async () => {
  const page = await application.window();
  await page.keyboard.press("Escape");
  await writeDocument(page, "Botany");
  await page.locator("aside").getByText("Botany").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await page.locator("aside").getByText("All notes").click();
  await page.getByRole("textbox", { name: "Search by name" }).fill("bot");
  await page.getByText("Nothing found").waitFor();
  // Takes the caret out of the search field, so that the keys for undo concern the deleted
  // document and not the typed "bot".
  await page.getByRole("heading", { name: "All notes" }).click();
  await page.keyboard.press("Control+z");
  await page.locator("main").getByRole("button", { name: "Botany" }).waitFor();
  // The search is still in force after the undo, so Botany has to be the one row in the list.
  expect(await page.locator("main [data-row]").count()).toBe(1);
  const field = page.getByRole("textbox", { name: "Search by name" });
  await field.press("Enter");
  await expect.poll(() => title(page).last().textContent()).toBe("Botany");
  await page.locator("aside").getByText("All notes").click();
  // Empties the search, since a later test looks for another document in this list.
  await field.fill("");
});

test("a double click makes one document, and one card at its beginning", async () => {
  const page = await application.window();
  const rows = page.locator("aside [data-row]");
  await rows.getByText("All notes").waitFor();
  // Taken after the sidebar has its rows. From an empty list every old row would later count as
  // added.
  const before = await rows.allTextContents();
  await rows.getByText("New document", { exact: true }).dblclick({ delay: 60 });
  await untilNewDocument(page);
  await page.keyboard.type("Honey");
  await rows.getByText("Honey").waitFor();
  // Rows called "Untitled" are always kept, since a second new document would hide behind an older
  // one of that name. With one "Untitled" before, the result must be Honey and one "Untitled", not
  // two.
  const added = (await rows.allTextContents()).filter((text) => !before.includes(text) || text === "Untitled");
  expect(added).toEqual(["Honey", ...before.filter((text) => text === "Untitled")]);
  await page.getByText("Begin with a flashcard").dblclick({ delay: 60 });
  await press(page, "le miel", "Enter", "der Honig");
  await expect.poll(() => indentedLines(page)).toEqual(["le miel→der Honig"]);
});

test("a double click opens a document or a page, and does nothing to what has come below the pointer", async () => {
  const page = await application.window();
  const lines = Array.from({ length: 9 }, () => "Drones leave the hive on warm afternoons");
  await writeDocument(page, "Swarms", ...lines);
  await page.evaluate(() => {
    const times: number[] = [];
    // Listens in the capture phase, so that a press is recorded even if something further inside
    // stops the event.
    addEventListener("pointerdown", ({ timeStamp }) => times.push(timeStamp), { capture: true });
    Object.assign(window, { msBetweenPresses: () => times.at(-1)! - times.at(-2)! });
  });
  /** A busy machine may take so long for the first press that the second one is no double click any more. */
  const doubleClick = async (opener: Locator, target: Locator) => {
    // Repeats the whole step when the last two presses lie 500 ms or more apart. Presses at 1000
    // and 1620 give 620 and another try, while 1000 and 1200 are accepted.
    do {
      await opener.click();
      await target.dblclick({ delay: 40, position: { x: 20, y: 9 } });
    } while (await page.evaluate("msBetweenPresses() >= 500"));
  };

  // The first press opens the document, so the second one falls on whatever line has come to that
  // place.
  const listed = page.locator("main").getByText("Swarms", { exact: true });
  await doubleClick(page.locator("aside").getByText("All notes"), listed);
  await page.locator("main .outline-text:focus").waitFor();
  await page.keyboard.type("!");
  // Nine equal lines were written and the caret was left in the last. Eight must be unchanged and
  // the ninth must end in "!", so the second press neither moved the caret nor selected a word.
  await expect.poll(() => indentedLines(page)).toEqual([...lines.slice(1), `${lines[0]}!`]);

  await doubleClick(page.locator("aside").getByText("My notes"), page.getByRole("menuitem", { name: "Trash" }));
  await page.waitForURL(/trash$/);
  await page.locator("aside").getByRole("button", { name: "My notes" }).press("Enter");
  await page.getByRole("menuitem", { name: "Trash" }).waitFor();
  await page.keyboard.press("Escape");
});

test("on a phone a document keeps to its room when the keyboard takes half of it", async () => {
  const page = await application.window();
  await writeDocument(page, "Shopping", "Bread");
  // The value is set before the reload, so that the page finds it when it starts. The tests after
  // this one use the same layout.
  await page.evaluate(() => localStorage.setItem("cypressEnvironmentOverride", "mobile"));
  await page.setViewportSize({ width: 390, height: 780 });
  await reload(page);
  const view = page.locator(".tile__document");
  // A length in the style shows that the page has worked out its room, so the change of size below
  // does not come too early.
  await expect.poll(() => view.evaluate(({ style }) => style.paddingBottom)).toMatch("px");
  // The lower window stands for the screen that a keyboard leaves free.
  await page.setViewportSize({ width: 390, height: 400 });
  const room = () => view.evaluate(({ clientHeight, parentElement }) => [clientHeight, parentElement!.clientHeight]);
  // Waits until the surrounding element has shrunk. Before that, equal heights could still be
  // those of the old size. The set then has one member exactly when both heights agree.
  await expect.poll(async () => (await room())[1]).toBeLessThan(400);
  await expect.poll(async () => new Set(await room()).size).toBe(1);
});

test("on a phone lines that stand apart are moved in one go, and undone without touching a line", async () => {
  const page = await application.window();
  await page.setViewportSize({ width: 390, height: 780 });
  await page.locator(".outline-text").getByText("Bread").click();
  await press(page, "End", "Enter", "milk", "Enter", "salt");
  await page.getByRole("button", { name: "Select lines" }).click();
  // The two chosen lines have "milk" between them, so they are no connected range.
  for (const line of ["Bread", "salt"]) await page.locator(".outline-row", { hasText: line }).click();
  await page.getByRole("button", { name: "Move", exact: true }).click();
  await page.getByRole("dialog").getByRole("option", { name: "Today" }).first().click();
  // The chosen lines now stand together in their old order, ahead of "milk". One Undo must restore
  // Bread, milk, salt, although no line was touched and none needs to have the caret.
  await expect.poll(() => indentedLines(page)).toEqual(["Bread", "salt", "milk"]);
  await page.getByRole("toolbar", { name: "Document" }).getByRole("button", { name: "Undo" }).click();
  await expect.poll(() => indentedLines(page)).toEqual(["Bread", "milk", "salt"]);
});

test("a phone has no tabs, and offers none", async () => {
  const page = await application.window();
  await page.getByRole("button", { name: "More" }).click();
  // Waits for an entry that must be there, so that the count below is made on an open menu. The
  // name "tab" matches as a part, so any entry with it would be found.
  await page.getByRole("menuitem", { name: "Open beside" }).waitFor();
  expect(await page.getByRole("menuitem", { name: "tab" }).count()).toBe(0);
});
