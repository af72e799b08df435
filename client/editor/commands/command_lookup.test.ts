/*
 * Runs real commands on small outlines and reads back which notes they changed. Each test makes
 * notes from indented text, opens an outline on them, focuses or selects lines, and only then
 * makes a `CommandLookup`, because the lookup takes its lines from the outline at that moment.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { BacklinkNotes } from "../backlinks/backlink_notes.ts";
import { HierarchyEditorTreeController } from "../outline/controller.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";
import { CommandLookup } from "./command_lookup.ts";
import { usableAction } from "./slash_command_controller.ts";

test("a command changes the lines of the knowledge base that the outline shows, which need not be the current one", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("doc\n  a\n  b");
  const outline = new HierarchyEditorTreeController({
    notes: getZibNotes(zib("doc").owner),
    rootId: "doc",
    focusId: [],
  });
  await outline.open();
  // The rows have to be in the tree before one of them can be focused.
  await outline.grower.whenDone();
  outline.focusOnChild("doc", "b");
  const lookup = new CommandLookup(outline);
  await usableAction("quote", lookup)?.run(lookup);
  // The line that was not focused is checked too, so a command that changed the whole document
  // would fail.
  expect(["a", "b"].map((id) => outline.notes.look(id, "doc").isQuote === true)).toEqual([false, true]);
});

test("bullets go from all selected lines, and not from those of other documents that a portal shows", async () => {
  const portal = {
    [ZibFieldKeys.TYPE]: ZibType.PORTAL,
    [ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]: { elsewhere: { d: "a0" } },
  };
  const zib = await openOutline("other\n  elsewhere\ndoc\n  a\n    b\n  portal", { portal });
  const notes = getZibNotes(zib("doc").owner);
  const outline = new HierarchyEditorTreeController({ notes, rootId: "doc", focusId: [] });
  await outline.open();
  await outline.grower.whenDone();
  outline.selection.globalCtrlASelectAll();
  const lookup = new CommandLookup(outline);
  // Makes sure that the selection does reach into the portal. Otherwise the `false` at the end
  // would prove nothing.
  expect(lookup.selectedRangeRecursively.map(({ zibId }) => zibId)).toContain("elsewhere");
  await usableAction("hideBullet", lookup)?.run(lookup);
  expect(["a", "b", "elsewhere"].map((id) => zib(id).getIsIndividualNoBullet())).toEqual([true, true, false]);
});

test("selected portals around what refers to a document stand for the lines in them", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("tag\none\n  see tag\ntwo\n  tag again");
  const ids = ["see tag", "tag again"];
  for (const id of ids) await zib(id).addTypeParent(zib("tag"));
  const { port: notes, rootId } = new BacklinkNotes(getZibNotes(zib("tag").owner), "tag");
  const outline = new HierarchyEditorTreeController({ notes, rootId, focusId: [] });
  await outline.open();
  await outline.grower.whenDone();
  // The children of this root are portals without a Zib of their own, so `rows` puts the lines in
  // them in their place.
  outline.selection.select(outline.tree.root.childrenNodes);
  for (const command of ["todo", "hideBullet"]) {
    // Each command gets a new lookup, as a lookup keeps the nodes that were selected when it was
    // made.
    const lookup = new CommandLookup(outline);
    await usableAction(command, lookup)?.run(lookup);
  }
  expect(ids.map((id) => [zib(id).getTodoStatus(), zib(id).getIsIndividualNoBullet()])).toEqual([
    ["Unfinished", true],
    ["Unfinished", true],
  ]);
});
