/*
 * Checks that filters change which lines an outline shows while the stored document keeps its
 * order and folding. Each test starts from a fresh small outline, narrows it with `showOnly` or a
 * setting, and compares the drawing from `shownIn`, in which "|" marks the caret. Reading that
 * drawing also waits for the outline to take in changes of the notes. Edits, moves, removals and
 * finished to-dos are each tried under a filter.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createBlankTable } from "#client/model/tables/new_tables.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import type { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { provideOutline } from "../provide_outline.ts";
import { openTestOutline, shownIn } from "../test_outline.ts";
import { markLineToShow } from "../view/glow.ts";
import { lineFilters } from "./filtered_lines.ts";

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

async function open(): Promise<void> {
  // Filters are kept for the whole module by document id, and each test calls its document "doc",
  // so one left over would apply to the next test.
  lineFilters.clear();
  ({ outline, zib } = await openTestOutline());
}

const shown = () => shownIn(outline);

test("a filter shows lines with what they stand in, and leaves what is stored", async () => {
  provideOutline();
  // Folded in the notes, yet the filter has to show a1 below it; the last expectation finds it
  // folded again.
  await zib("a").portalContext("doc").setIsCollapsed(true);
  await outline.notes.create("a2", { portalId: "doc", parentId: "a", afterId: "a1" });
  outline.showOnly(["a1", "c"]);
  expect(await shown()).toBe("a\n  a1\nc");
  outline.focusOnChild("doc", "a1");
  outline.onPressedEnter();
  // The new line matches nothing that was looked for, but has to stay visible for whoever is
  // typing in it. a2 stays hidden.
  expect(await shown()).toBe("a\n  a1\n  |\nc");
  await outline.writes.whenIdle();
  // As undo makes it do, and other windows.
  outline.sync.recheck(outline.nodesAsList);
  // Reading the children anew from the notes must not drop the new line.
  expect(await shown()).toBe("a\n  a1\n  |\nc");
  await outline.outdent();
  outline.sync.recheck(outline.nodesAsList);
  expect(await shown()).toBe("a\n  a1\n|\nc");
  outline.showOnly(undefined);
  expect(await shown()).toBe("a\n|\nb\nc");
});

test("a filter shows what comes from another document, and no longer what has gone there", async () => {
  provideOutline();
  const away = await createZib(zib("doc").owner);
  const there = { portalId: away._id, parentId: away._id };
  outline.showOnly(["a1", "c"]);
  await outline.notes.move(["c"], { portalId: "doc" }, there);
  expect(await shown()).toBe("a\n  a1");
  // The filter still counts c as found after it left, so c shows up again, though now below a.
  await outline.notes.move(["c"], there, { portalId: "doc", parentId: "a", afterId: "a1" });
  expect(await shown()).toBe("a\n  a1\n  c");
});

test("a table stands open in a filter, whose rows may live elsewhere, and is folded again afterwards", async () => {
  provideOutline();
  const { _id: table } = await createBlankTable(zib("doc"), 0, false);
  // Waits until the new table has its row, without which `nodesOf` would find nothing to fold.
  await shown();
  await outline.moves.toggleCollapse(outline.tree.nodesOf(table), false, "collapse");
  // Asked before, during and after a filter that finds the table: folded, open, folded.
  const isFolded = [undefined, [table], undefined].map((found) => {
    outline.showOnly(found);
    return outline.notes.isFolded(table, "doc");
  });
  expect(isFolded).toEqual([true, false, true]);
});

test("what a filter leaves out stays in its column, or is named before it goes", async () => {
  provideOutline();
  // Both now stand below a1, so a filter for b hides c.
  await outline.notes.move(["b", "c"], { portalId: "doc" }, { portalId: "doc", parentId: "a1" });
  outline.showOnly(["b"]);
  // The answer no keeps all lines in place for the second half of the test.
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  await outline.removeZibs(outline.tree.nodesOf("a"));
  expect(ask.mock.calls[0]?.[0]).toBe("1 line that the filter hides would go, too.");
  ask.mockRestore();

  await zib("a").addPowerupByCode(BuiltInPowerupCode.Columns);
  await zib("a1").addPowerupByCode(BuiltInPowerupCode.SingleColumn);
  outline.showOnly(["b"]);
  // On screen b was the last line of its column, while the hidden c is still in it. The column
  // stays and gets an empty line for the caret.
  await outline.removeZibs(outline.tree.nodesOf("b"));
  expect(await shown()).toBe("a\n  a1\n    |");
  await outline.removeZibs(outline.tree.nodesOf(outline.focus.focusedZibId!));
  outline.showOnly(undefined);
  // c has survived both removals. The pattern wants an empty line before it, with or without the
  // caret.
  expect(await shown()).toMatch(/^a\n {2}a1\n {4}\|?\n {4}c$/);
});

test("finished to-dos are left out for who wants that, but not the moment they are ticked", async () => {
  const isWanted = new ReactiveVar(false);
  vi.spyOn(settingsTable.collapseCompletedTodos, "get").mockImplementation(() => isWanted.get());
  // The outline from `beforeEach` was opened before the setting was replaced, so another is opened
  // that reads the mock from the start.
  await open();
  await zib("b").setTodoStatus("Finished");
  isWanted.set(true);
  await expect.poll(shown).toBe("a\n  a1\nc");
  outline.focusOnChild("doc", "c");
  // Catches the timer of 2000 ms that ticking a to-do starts, so that its callback can be called
  // at once instead of waited for.
  const timers = vi.spyOn(globalThis, "setTimeout");
  await zib("c").setTodoStatus("Finished");
  const [leave] = timers.mock.calls.findLast(([, ms]) => ms === 2000)!;
  timers.mockRestore();
  // Somebody writes on in it.
  leave();
  // The time is up, but the caret is still in c, which keeps it; it goes once the caret moves to
  // a.
  expect(await shown()).toBe("a\n  a1\nc|");
  outline.focusOnChild("doc", "a");
  await expect.poll(shown).toBe("a|\n  a1");
  // Who looks for it has it, and who is led there.
  outline.showOnly(["b"]);
  await expect.poll(shown).toBe("b");
  outline.showOnly(undefined);
  await expect.poll(shown).toBe("a|\n  a1");
  // Being led to b shows it although it is finished, while c, finished too, stays out.
  markLineToShow("doc", "b");
  await expect.poll(shown).toBe("a|\n  a1\nb");
  FastSession.activeClickReferenceGlowAnchor.set(undefined);
  isWanted.set(false);
  await expect.poll(shown).toBe("a|\n  a1\nb\nc");
});
