/*
 * Checks what a removal would cost elsewhere, and what the user is asked about it, on an outline
 * that is opened anew before each test. The first tests call `zibThatBlockDelete` or `whoMisses`
 * directly and compare ids or sentences. The later ones go through `questionBeforeRemoval` or an
 * action of the outline, with `confirmUser` replaced by a spy that declines, and read the spy's
 * arguments. Asking has two steps: the first promise answers a function or nothing, and only
 * calling that function opens the dialog.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createRichTextWithSingleReference } from "#client/model/rich_text/elements.ts";
import { createBlankTable } from "#client/model/tables/new_tables.ts";
import { duplicateTable } from "#client/model/tables/table_copies.ts";
import { getTableData } from "#client/model/tables/table_data.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { type openOutline, writeOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ChosenLines } from "../choosing/chosen_lines.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { openTestOutline, shownIn } from "../test_outline.ts";
import { whoMisses, zibThatBlockDelete } from "./removal_question.ts";

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

async function open(): Promise<void> {
  ({ outline, zib } = await openTestOutline());
}

/**
 * Reads `outline` at the time of the call, since `open` assigns another one before each test.
 */
const shown = () => shownIn(outline);

test("what a deletion would touch leaves out what goes with it", async () => {
  await zib("b").updateZibProperties({ key: [{ i: "q", _id: "a1" }] });
  await zib("c").addTypeParent(zib("a"));
  const impactOf = async (...ids: string[]) => {
    const { references, typeChildren } = await zibThatBlockDelete(ids.map(zib), "doc");
    return [references, typeChildren].map((zibs) => zibs.map(({ _id }) => _id));
  };
  // Only `a` is given, yet `b` names `a1`: what stands below a Zib joins the deleted set before
  // references are looked up.
  expect(await impactOf("a")).toEqual([["b"], ["c"]]);
  // Now `b` and `c` are in the deleted set themselves, so neither counts as somebody who would
  // miss anything.
  expect(await impactOf("a", "b", "c")).toEqual([[], []]);
});

test("a table whose rows another one shows too does not go without a question", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
  // Portals are not looked up for a row without text, so a blank one would never lead to the view.
  await row.updateZibProperties({ key: ["Dune"] });
  const view = await duplicateTable(table, "view");
  expect((await zibThatBlockDelete([table], "doc")).tableViews).toEqual([view]);
  // The tag that holds the rows stands below the first table and not below the view, so the rows
  // outlive the view.
  expect((await zibThatBlockDelete([view], "doc")).tableViews).toEqual([]);
});

test("of more than 1,000 notes below a heading, the question names other tables with the same rows, but none that has only blank ones", async () => {
  const addTable = async (name: string) => {
    await createBlankTable(zib("a1"), 0, false);
    const [table] = await zib("a1").childrenZibAsync();
    const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
    // An empty name leaves the row blank, without children: the kind that `otherViewsOf` skips.
    if (name) await row.updateZibProperties({ key: [name] });
    const view = await duplicateTable(table, "view");
    await view.updateZibProperties({ key: [`View of ${name}`] });
    // Outside `a`, so that the view stays behind when `a` goes with the table and its rows.
    await view.setParent(zib("b"));
    return { row, view };
  };
  await addTable("");
  const { row, view } = await addTable("Dune");
  // With `top` these are 1,001 notes below the row. `whoMisses` looks at single notes only below
  // 1,000, so here it takes the way through the index.
  const lines = Array.from({ length: 1000 }, (_, i) => `line ${i}`).join("\n  ");
  await writeOutline(row.owner, `top\n  ${lines}`);
  await zib("top").setParent(row);
  expect(await whoMisses(zib("a"))).toEqual(["Other tables would lose the same rows: “View of Dune”."]);
  await view.setIsPrivate(true);
  expect(await whoMisses(zib("a"))).toEqual(["Other tables would lose the same rows: “Private note”."]);
  // Now the view is among those that leave, and a table that goes too loses nothing.
  await view.setParent(zib("a"));
  expect(await whoMisses(zib("a"))).toEqual([]);
});

test("of a document in a table, the question names its folder, and it may only lose the tag; a row of the table goes unasked", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const tag = table.getTagForSearchPortal()!;
  const [row] = await tag.typeChildrenZibAsync();
  await row.updateZibProperties({ key: ["Solaris"] });
  // The document's home is outside the table's tag. That makes "Library" the place to name, and
  // lets the document be seen without the tag.
  const library = await createZib(zib("doc").owner, { key: ["Library"] });
  await library.setIsFolder(true);
  const dune = await createChildZib(library, { key: ["Dune"] });
  await dune.setIsDocument(true);
  await dune.addTypeParent(tag);
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const askAbout = async (...rows: ZibObject[]) => {
    const shownIn = { portalId: table._id, rootId: "doc", tagId: tag._id };
    const ids = rows.map(({ _id }) => _id);
    // Without a question there is nothing to call. The spy then has no last call, and `askAbout`
    // answers undefined.
    await (await outline.notes.questionBeforeRemoval(ids, shownIn))?.();
    const [text, options] = ask.mock.lastCall ?? [];
    // Otherwise a later call that asks nothing would read the arguments of the one before.
    ask.mockClear();
    return text && [text, options?.extraButtons?.map(({ label }) => label)];
  };
  // The row stands below the tag itself, so it has no home elsewhere and no reason to ask is left.
  expect(await askAbout(row)).toBeUndefined();
  expect(await askAbout(dune)).toEqual(["Also stands in “Library”.", ["Only Remove the Tag"]]);
  // One row below the tag is enough to withhold the button: without the tag it would have no other
  // place.
  expect(await askAbout(dune, row)).toEqual(["Also stands in “Library”.", []]);
  ask.mockRestore();
});

test("the question counts lines as people see them, and does not say what a private note says", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const tag = table.getTagForSearchPortal()!;
  const rows = await tag.typeChildrenZibAsync();
  const [, column] = getTableData(table)!.columns;
  // Each value is a note below its row. `numLinesBelow` leaves these out, so the title counts the
  // 3 rows and adds 0.
  for (const row of rows) await row.setSlotValue(column!._id, ["value"]);
  const diary = await createZib(zib("doc").owner, { key: ["About ", ...createRichTextWithSingleReference(rows[0]!)] });
  await diary.setIsPrivate(true);
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  await (
    await outline.notes.questionBeforeRemoval(
      rows.map(({ _id }) => _id),
      { portalId: "doc", rootId: "doc" },
    )
  )?.();
  expect(ask.mock.lastCall).toMatchObject(["Referred to by “Private note”.", { title: "Delete 3 lines?" }]);
  ask.mockRestore();
});

test("what a search lists is only deleted, also out of one of its groups: the next run would list it again", async () => {
  // Its home in "Library" gives a reason to ask in all three cases, so the dialog opens and only
  // the buttons differ.
  const line = await createChildZib(await createZib(zib("doc").owner, { key: ["Library"] }), { key: ["Dune"] });
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const answersIn = async (fields: object) => {
    const portal = await createChildZib(zib("doc"), { [ZibFieldKeys.TYPE]: ZibType.PORTAL, ...fields });
    await line.addToPortal(portal._id, { placeAmongItems: true });
    await (await outline.notes.questionBeforeRemoval([line._id], { portalId: portal._id, rootId: "doc" }))?.();
    return ask.mock.lastCall?.[1]?.extraButtons?.map(({ label }) => label);
  };
  expect(await answersIn({ [ZibFieldKeys.PORTAL_TYPE]: PortalType.PORTAL })).toEqual(["Remove From Portal"]);
  expect(await answersIn({ [ZibFieldKeys.PORTAL_TYPE]: PortalType.SEARCH_PORTAL })).toEqual([]);
  // The portal type is absent here: the bundle id alone makes the portal count as one that shows
  // search results.
  expect(await answersIn({ [ZibFieldKeys.TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL]: "group" })).toEqual([]);
  ask.mockRestore();
});

test("what a portal shows stays when all is chosen and deleted, and is named when it is chosen itself", async () => {
  const line = await createChildZib(await createZib(zib("doc").owner, { key: ["Biology"] }), { key: ["Cell"] });
  await outline.notes.addPortal(line._id, "b", "doc");
  await shown();
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const chosen = new ChosenLines(outline.tree);
  // `c` stands in the document itself and the other line in a portal. Hiding is offered only if
  // all of them are in portals, hence no extra button below.
  for (const id of ["c", line._id]) chosen.toggle(outline.tree.nodesOf(id)[0]);
  await outline.removeZibs(chosen.highestNodes);
  expect(ask.mock.lastCall).toMatchObject(["Also stands in “Biology”.", { extraButtons: [] }]);
  // The spy has declined, so both lines are still there for the second removal, which runs with
  // the real dialog function.
  ask.mockRestore();
  chosen.chooseAll();
  await outline.removeZibs(chosen.highestNodes);
  await outline.writes.whenIdle();
  // The portal went as a whole, and what it showed was not below it: the line keeps its parent.
  expect([await shown(), line.parentZib()?.getKeyAsString()]).toEqual(["|", "Biology"]);
});

test("Backspace in an emptied line asks before others lose its name", async () => {
  // This reference is the reason to ask. Without it, the emptied line could go unasked.
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "b" }] });
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  outline.focusOnChild("doc", "b");
  outline.texts.edit("b", []);
  outline.mergeOnBackspace(-1);
  // `mergeOnBackspace` is not awaited, and the impact is computed asynchronously before the dialog
  // opens, so the test has to wait for the call.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
  ask.mockRestore();
  expect(zib("b")).toBeDefined();
});
