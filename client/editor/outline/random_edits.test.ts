/*
 * Runs random sequences of edits on an outline and checks that its rows end up matching the notes.
 * The first test mixes the outline's own edits with changes made directly in the notes, without
 * waiting for one step to finish before the next, and compares once at the end. The second moves
 * lines between a document and its portals and compares after each edit. Both get their outline
 * from `open` and let pending work run out in `settle` before they compare.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { provide } from "#libs/shared/service.ts";
import { lineTexts } from "../line/needs.ts";
import { flushAllTextCaches } from "../line/zib_text_cache.ts";
import { HierarchyEditorTreeController } from "./controller.ts";
import { MemoryNotes, outlineBelow } from "./notes/memory_notes.ts";
import type { NotesPort } from "./notes/notes_port.ts";
import { ZibNotes } from "./notes/zib_notes.ts";
import { EditorNodeType, type EditorTreeNode, isWithinAny, placeOf } from "./tree/editor_tree_node.ts";

type Edit = (outline: HierarchyEditorTreeController, node: EditorTreeNode, other: EditorTreeNode) => unknown;

/**
 * None of these takes a node: the tests put the focus on one just before the call.
 */
const unasked: Edit[] = [
  (outline) => outline.onPressedEnter(),
  (outline) => outline.indent(),
  (outline) => outline.outdent(),
  (outline) => outline.shift(1),
  (outline) => outline.shift(-1),
  (outline) => outline.mergeOnBackspace(-1),
  (outline) => outline.mergeOnBackspace(1),
  (outline) => outline.toggleCollapse(),
];
const own: Edit[] = [...unasked, (outline) => outline.removeZibs()];

/** What another window does meanwhile, to the lines at two random rows. */
const foreign: ((notes: NotesPort, id: string, otherId: string) => unknown)[] = [
  (notes, id) => notes.create(notes.draft({ key: ["new"] }), { portalId: "doc", parentId: id }),
  (notes, id, otherId) => {
    // Climbs from the target to the top. Meeting the moved line on the way means it would end up
    // below itself, as with a moved to a1, so nothing is done. The same id twice is caught in the
    // first round.
    for (let above: string | undefined = otherId; above; above = notes.parentOf(above)) if (above === id) return;
    return notes.move([id], { portalId: "doc" }, { portalId: "doc", parentId: otherId });
  },
  (notes, id) => notes.remove([id], "doc"),
  (notes, id) => notes.writeText(id, { key: ["changed"] }),
];

/**
 * `edit` counts through both lists: 0 to 8 pick from `own`, 9 to 12 from `foreign`, so 10 becomes
 * `foreign[1]`, the move.
 */
const step = fc.record({
  row: fc.nat(40),
  otherRow: fc.nat(40),
  offset: fc.nat(4),
  edit: fc.nat(own.length + foreign.length - 1),
  pause: fc.boolean(),
});

const OUTLINE = "doc\n  a\n    a1\n    a2\n  b\n  c\n    c1\n      c11\n  d";

test.each<[over: string, numRuns: number, open: () => Promise<NotesPort>]>([
  ["made-up notes", 100, async () => MemoryNotes.fromOutline(OUTLINE, { delay: () => Math.random() * 2 })],
  ["the model", 20, async () => new ZibNotes((await openOutline(OUTLINE))("doc").owner)],
])(
  "whatever happens here and in other windows, the outline comes to show what is stored in %s",
  async (_, numRuns, openNotes) => {
    await fc.assert(
      fc.asyncProperty(fc.array(step, { minLength: 1, maxLength: 25 }), async (steps) => {
        // Each run needs notes of its own, since the steps change them; that also holds for the
        // shorter runs fast-check tries after a failure.
        const notes = await openNotes();
        const outline = await open(notes);
        for (const { row, otherRow, offset, edit, pause } of steps) {
          // Row 0 is the root, which no step may touch. With the nine rows of the start, 10 gives
          // 1 + 10 % 8 = 3, the row of a2. With the root alone it gives row 1, which doesn't
          // exist.
          const nodeAt = (at: number) => outline.nodesAsList[1 + (at % Math.max(1, outline.nodesAsList.length - 1))];
          const [node, other] = [nodeAt(row), nodeAt(otherRow)];
          if (!node || !other) break;
          outline.focus.focusOn(node, offset);
          // Not awaited, so the next step can meet an edit whose writing is still under way.
          if (edit < own.length) own[edit](outline, node, other);
          else if (![node, other].some(({ zibId }) => notes.isDraft?.(zibId)))
            // Other windows know nothing of a line before it is stored.
            foreign[edit - own.length](notes, node.zibId, other.zibId);
          // Some steps thus leave time for timers and answers, while others follow within the same
          // task.
          if (pause) await new Promise((resolve) => setTimeout(resolve, 3));
        }
        await settle(outline);
        const rows = outline.nodesAsList.slice(1);
        const text = (id: string) => outline.texts.richTextOf(id).join("");
        // The indent comes from each node's depth, so a line in the right row but at the wrong
        // level fails too.
        expect(rows.map((node) => `${"  ".repeat(node.depth - 1)}${text(node.zibId)}\n`).join("")).toBe(
          outlineBelow(notes, "doc"),
        );
        // The tree renumbers rows itself on each splice and finds nodes through these numbers, so
        // a wrong one would break later edits even where the text looks right.
        expect(rows.map((node) => node.row)).toEqual(rows.map((_, i) => i + 1));
        outline.dispose();
      }),
      { numRuns },
    );
  },
);

const amongPortals: Edit[] = [
  ...unasked,
  ({ edits }, node) => edits.removeLines([node]),
  (outline, node, other) =>
    outline.writes.add("portal", () => outline.notes.showInPortalAt([node.zibId], placeOf(other))),
  ({ moves, notes }, node, other) => {
    // Taken before the move: the index is the one `other` has while `node` still stands in its old
    // place.
    const place = { parent: other.parentNode!, index: other.nodePositionAmongstSiblings };
    // A line can't go below itself. `other` may be the same Zib in another portal, or stand below
    // it only in the notes, so both the screen and the notes are asked.
    return !isWithinAny(other, new Set([node.zibId]), notes) && moves.moveBefore([node], place, "dragZibs");
  },
];

test("lines that go into portals and out of them show below them what is stored for their new place", async () => {
  // Picks indexes rather than functions, so a failing sequence prints as numbers that can be
  // looked up in the list.
  const steps = fc.array(fc.tuple(fc.constantFrom(...amongPortals.keys()), fc.nat(40), fc.nat(40)), {
    minLength: 5,
    maxLength: 20,
  });
  await fc.assert(
    fc.asyncProperty(steps, async (edits) => {
      const notes = new ZibNotes((await openOutline(OUTLINE))("doc").owner);
      // Now a and c1 are shown after d as well as where they live, so edits meet several nodes of
      // one Zib.
      await notes.showInPortalAt(["a", "c1"], { portalId: "doc", parentId: "doc", afterId: "d" });
      const outline = await open(notes);
      for (const [edit, ...rows] of edits) {
        // Frames of portals are left out, as they never hold the caret.
        const lines = outline.nodesAsList.slice(1).filter(({ nodeType }) => nodeType === EditorNodeType.ZIB);
        const [node, other] = rows.map((row) => lines[row % lines.length]);
        // With no lines left the remainder is NaN, which finds no node.
        if (!node) break;
        outline.focus.focusOn(node, 0);
        await amongPortals[edit](outline, node, other);
        await settle(outline);
        // One string for each node, its own id and then those of its children, such as "c,c1". Two
        // nodes of the same Zib are thus checked separately.
        const shown = outline.nodesAsList.map((each) =>
          [each.zibId, ...each.childrenNodes.map(({ zibId }) => zibId)].join(),
        );
        expect(shown).toEqual(
          outline.nodesAsList.map((each) => [each.zibId, ...outline.grower.readChildren(each)].join()),
        );
      }
      outline.dispose();
    }),
    { numRuns: 150 },
  );
});

async function open(notes: NotesPort): Promise<HierarchyEditorTreeController> {
  // Line texts have to come from the same notes as the tree, or typed text and rows would be
  // compared with different stores.
  provide(lineTexts, {
    read: (id) => notes.text(id),
    write: (id, next) => notes.writeText(id, next),
    triggerExternalTextUpdateVersion() {},
  });
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId });
  await outline.open();
  await outline.grower.whenDone();
  return outline;
}

async function settle({ grower, notes, sync, writes }: HierarchyEditorTreeController): Promise<void> {
  // First, because flushing typed text can cause writes that the waits below have to cover.
  await flushAllTextCaches();
  // A removal looks at the notes first, behind the edits before it.
  await new Promise((resolve) => setTimeout(resolve));
  await writes.whenIdle();
  await sync.whenDone();
  await notes.settled();
  // Again, because changes that arrive while the notes settle may have to be taken into the tree;
  // the lines this adds may then have children to read, so the grower comes last.
  await sync.whenDone();
  await grower.whenDone();
}
