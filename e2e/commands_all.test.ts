/*
 * Drives the running application by keyboard to check that commands change the stored notes and
 * that a single undo restores them. It then compares the list of shortcut actions with what the
 * key dialog, the client's sources and the command lists really hold. The lists of actions and the
 * source texts are computed once while the module loads, before any window is open. All tests
 * share one application and one page, so whatever a test writes or leaves open is there for the
 * next.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type CommandId, commandTable } from "#client/editor/commands/command_table.ts";
import { commandIds, rowOfCommand } from "#client/editor/commands/slash_command_controller.ts";
import { type ShortcutActionId, shortcutActionIds } from "#client/editor/keys/default_keys.ts";
import { provideFeatures } from "#client/start/features.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { storedNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().waitFor();
});
// The question mark matters when the start itself failed: then there is nothing to stop, and the
// first error stays the one that is reported.
afterAll(() => application?.stop());

/**
 * Puts the caret at the end of the first line that contains the text. The click lands near the
 * line's left edge, and End then moves the caret, so the result doesn't depend on how long the
 * line is.
 */
async function goToLine(text: string): Promise<void> {
  await page
    .locator(".outline-line .outline-text", { hasText: text })
    .first()
    .click({ position: { x: 4, y: 8 } });
  await press(page, "End");
}

describe("a command changes the notes, and one undo takes all of it back", () => {
  const notes = () => storedNotes(page);

  // The lines "plain " and "pump " end in a space because the slash is typed directly behind them.
  // Tab moves "below" one level in, under the plain line, so that commands such as collapse have a
  // child to work on.
  const write = async () => {
    await writeDocument(page, "heart", "above", "plain ", "below", "the {{left}} and {{right}} side>>pump ", "last");
    await goToLine("below");
    await press(page, "Tab");
    await expect.poll(async () => JSON.stringify(await notes())).toContain("last");
  };
  // Each case leaves the document as it was.
  let written: Promise<void> | undefined;
  // The promise is kept, not its result: the first case starts the writing, and later ones await
  // the same promise. If the writing fails, every case fails with that error instead of writing
  // again.
  beforeEach(() => (written ??= write()));

  const onPlainLine: CommandId[] = [
    ...(["basicCard", "multiLineCard", "listCard", "multipleChoice", "cardItem", "extraDetail"] as const),
    ...(["listItem", "hideBullet", "quote", "callout", "codeBlock", "todo", "heading3", "highlightBlue"] as const),
    ...(["document", "folder", "private", "concept", "descriptor", "tagWithParent"] as const),
    ...(["indent", "moveUp", "moveDown", "collapse", "collapseAll", "addChild", "deleteBullet"] as const),
    ...(["divider", "twoColumns", "pinDocument", "hideBullets", "wideLayout"] as const),
  ];
  // These need a card, so they run on the line with two clozes and an answer; the others run on
  // the plain line.
  const onCard: CommandId[] = [
    ...(["typeInAnswer", "enableCards", "forwardCard", "backwardCard", "hideAllTestOne"] as const),
    ...(["cardCluster", "mergeClozes"] as const),
  ];
  test.each([...onPlainLine, ...onCard])("%s", async (id) => {
    await goToLine(onCard.includes(id) ? "pump" : "plain");
    const before = await notes();
    await press(page, `/${commandTable[id].quickCode}`, "Enter");
    // Waiting for the change has to come before the undo. Without it the last comparison could
    // succeed at once, on notes that the command had not touched yet.
    await expect.poll(notes).not.toEqual(before);
    await press(page, "Control+z");
    await expect.poll(notes).toEqual(before);
  });
});

/** They have names, so that keys chosen elsewhere are kept, and nothing in this window that listens to them. */
const absentActions: ReadonlySet<string> = new Set<ShortcutActionId>([
  // For developers
  "OpenTestRecorder",
  // In a browser, where tabs are the browser's
  ...(["AddNewTabBrowser", "CloseTabBrowser"] as const),
  // With a backend
  ...(["ToggleAiChat", "NewAiChat", "OpenAiTutorFullScreen"] as const),
  // Nowhere
  ...(["QueueDontImport", "ToggleDefaultDocument"] as const),
  ...(["HierarchicalSearchOnlyConcepts", "HierarchicalSearchPinContext"] as const),
]);
provideFeatures();
const presentActions = shortcutActionIds().filter((action) => !absentActions.has(action));
/**
 * Gives the first command whose row names the action as its keycode, or undefined for an action
 * that has no command.
 */
const commandOf = (action: ShortcutActionId) =>
  commandIds()
    .map(rowOfCommand)
    .find(({ keycode }) => keycode === action);

/** All of the page but the tables that only list actions. */
const sources = readdirSync("client", { recursive: true, encoding: "utf8" })
  .filter((file) => /\.tsx?$/.test(file) && !/(\.test|default_keys|command_table|shortcut_groups)\.ts$/.test(file))
  .map((file) => readFileSync(path.join("client", file), "utf8"))
  // The table of grades lies below the keys, and knows only their names.
  .filter((source) => /ShortcutActionId|matchesShortcutAction|QueueDontKnowIt/.test(source));

/**
 * Looks for the action as a whole word in the text of the sources. For SwitchToTab3 the digit is
 * dropped and the search is for SwitchToTab, which a template such as `SwitchToTab${n}` satisfies,
 * because the dollar sign ends the word.
 */
function isReadByName(action: ShortcutActionId): boolean {
  // The keys of numbered tabs are read in one loop.
  const name = new RegExp(`\\b${action.replace(/^(SwitchToTab)\d+$/, "$1")}\\b`);
  return sources.some((source) => name.test(source));
}

test("every action can be called by a key, which the user can choose", async () => {
  await press(page, "F1");
  const rows = page.getByRole("dialog").locator("section [data-test]");
  await rows.first().waitFor();
  const listed = await rows.evaluateAll((all) => (all as HTMLElement[]).map((row) => row.dataset.test));
  await press(page, "Escape");
  const absent = shortcutActionIds().filter((action) => absentActions.has(action));
  // The three lists are compared in one object, so that a failure names the actions of all three
  // at once. The last one keeps the set of absent actions honest: an entry that gets a key row or
  // a mention in the sources has to leave the set.
  expect({
    withoutKey: presentActions.filter((action) => !listed.includes(action)),
    withoutListener: presentActions.filter((action) => !commandOf(action) && !isReadByName(action)),
    noLongerAbsent: absent.filter((action) => listed.includes(action) || isReadByName(action)),
  }).toEqual({ withoutKey: [], withoutListener: [], noLongerAbsent: [] });
});

// The set of missing commands shrinks from scene to scene: each call of look crosses off what is
// offered there, and the scenes between the calls bring about the selection, panes, tabs, tags and
// references on which offers depend. What is left at the end was offered nowhere.
test("every action with a command is offered somewhere, and at a caret the slash finds it by its code", async () => {
  // Only beside a recording, on a sound, with a backend, for cards that were made of a source, and with styles of one's own.
  const elsewhere = [
    ...["Play What Was Said", "Turn Sound Into Recording", "Explain Selection", "Show in Source"],
    "Toggle Custom CSS",
  ];
  // Actions without a command pass here with an empty name, and drop out in the next step, where
  // they add nothing to the set.
  const offered = presentActions.filter((action) => !elsewhere.includes(commandOf(action)?.name ?? ""));
  const missing = new Set(offered.flatMap((action) => commandOf(action) ?? []));
  const labels = page.getByRole("option").locator("[data-test=command-name]");
  const look = async ({ atCaret = true } = {}) => {
    await press(page, "Control+/");
    await labels.first().waitFor();
    const names = await labels.allTextContents();
    await press(page, "Escape");
    // The list must be gone before a code is typed, or the labels read below could still be those
    // of the old list.
    await labels.first().waitFor({ state: "detached" });
    // The loop runs over a copy, since commands are deleted from the set on the way. A command
    // therefore has its code tried at most once, in the first scene that offers it.
    for (const command of [...missing].filter(({ name }) => names.includes(name))) {
      missing.delete(command);
      if (!atCaret || command.isOmnibarOnly) continue;
      const typed = `/${command.quickCode}`;
      await press(page, typed);
      await expect.poll(() => labels.first().textContent(), { message: typed, interval: 10 }).toBe(command.name);
      // One Backspace for each typed character, four for "/con", leaves the line as it was for the
      // next code.
      await press(page, "Escape", ...Array<string>(typed.length).fill("Backspace"));
    }
  };

  await writeDocument(page, "lung", "the {{left}} and {{right}} one>>breathe ##Organ", "", "lobe ", "bronchus");
  await press(page, "Tab");
  await goToLine("breathe");
  await press(page, " ", "Control+Shift+e", "Enter");
  await look();
  // Selects the word before the caret. Typing a code would replace the selection, so being listed
  // is enough here.
  await press(page, "Control+Shift+ArrowLeft");
  await look({ atCaret: false });

  await goToLine("lobe");
  await press(page, "/con", "Enter", "/twp", "Enter");
  await page.locator(".outline-tag", { hasText: "lung" }).first().waitFor();
  await look();
  // The number of visible titles tells how many documents are open side by side: two after the
  // split, none in a new tab.
  const numTitles = () => page.locator(".outline-title").count();
  await press(page, "Control+Alt+.");
  await expect.poll(numTitles).toBe(2);
  await press(page, "Control+t");
  // An empty tab could not be opened again.
  await expect.poll(numTitles).toBe(0);
  await page.locator("aside").getByText("lung").click();
  await expect.poll(numTitles).toBe(1);
  // Closing the tab brings back the one with two titles, and leaves a closed tab behind that could
  // be opened again.
  await press(page, "Control+w");
  await expect.poll(numTitles).toBe(2);
  await goToLine("bronchus");
  await page.locator(".outline-title").last().click();
  await press(page, "End");
  await look();
  await press(page, "Control+Alt+w");

  await writeDocument(page, "airways", "((lobe");
  // Enter takes the suggested reference only once the suggestion is there.
  await page.getByRole("option", { name: /^lobe/ }).first().waitFor();
  await press(page, "Enter");
  await goToLine("lobe");
  await look();
  await press(page, "Control+ArrowDown");
  await goToLine("bronchus");
  await press(page, " ");
  await look();
  await page.evaluate("currentFocusedDocument().zoomIntoZibInSidebar()");
  await look({ atCaret: false });

  expect([...missing].map(({ name }) => name)).toEqual([]);
}, 120_000);
