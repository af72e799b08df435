/*
 * Runs templates against small outlines and checks what reaches a note, what follows later changes
 * of the template and what stays when it goes. In the outlines a line's text serves as its id, and
 * indentation makes it a child. The tests change a copy as the user would, or an item of the
 * template, sync again and compare the texts below the note. Tables, portals, properties and the
 * property overview have tests of their own, and the last test plays random sequences of actions.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { EmbeddedSearchKind, PortalType, ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createBlankTable } from "../tables/new_tables.ts";
import { writeCells } from "../tables/row_writing.ts";
import { cellsOfRow, getTableData, loadTableData, rowsOfTable } from "../tables/table_data.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { Slot, TagTemplate } = BuiltInPowerupCode;
/**
 * Fields of a Zib that has one powerup, for instance `TagTemplate` to make it a template or `Slot`
 * to make it a property.
 */
const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
/**
 * A reference to a Zib, as one element of a rich text.
 */
const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });

beforeEach(() => registerBuiltInPowerups([]));

/**
 * Lines of `template` need an indent of at least four spaces to stand below "T". An entry in
 * `fields` replaces the one given here for the same id, and is not merged with it.
 */
async function openTemplate(template: string, fields: Record<string, Partial<ZibDocument>> = {}) {
  const zib = await openOutline(`tag\n  T\n${template}\nZ`, {
    T: having(TagTemplate),
    Z: { type_parents: { tag: { t: true } } },
    ...fields,
  });
  // "Z" has the tag from the start, but gets the template only here.
  await zib("Z").setTemplate(zib("T"), true);
  return zib;
}

/** The texts below a Zib: "a(a1 a2) b". */
function texts(zib: ZibObject): string {
  const textOf = (child: ZibObject) => RichTextStore.toString(child.getText(), { knowledgeBaseId: child.owner });
  const children = zib.childrenZibLazy();
  // An empty line adds no text but still counts: "Links" with an empty child becomes "Links()",
  // and an empty last line leaves a space at the end.
  return children.map((child) => textOf(child) + (child.hasChildren() ? `(${texts(child)})` : "")).join(" ");
}
/**
 * Copies have ids of their own, so they are found by text: the first descendant whose key begins
 * with exactly this element.
 */
const copyOf = (zib: ZibObject, text: string) => zib.allDescendants().find((each) => each.key![0] === text)!;

test("copies follow their template until the user changes them, and added lines keep their place", async () => {
  const zib = await openTemplate("    A\n    B");
  expect(texts(zib("Z"))).toBe("A B");
  // This counts as a change by the user and detaches the copy. The plain `update` of "B" below
  // changes the item in the template.
  await copyOf(zib("Z"), "A").updateZibProperties({ key: ["mine"] });
  await createChildZib(zib("Z"), { key: ["x"] }, 1);
  await zib("B").update({ key: ["B2"] });
  await zib("B").setHighlightColor("Blue");
  await createChildZib(zib("T"), { key: ["first"] }, 0);
  await zib("Z").cloneTemplate(zib("T"));
  // The items are now first, A and B. The copy of A keeps "mine" with x behind it, while the
  // unchanged copy of B takes the new text.
  expect(texts(zib("Z"))).toBe("first mine x B2");
  expect(copyOf(zib("Z"), "B2").getHighlightColor()).toBe("Blue");
  // What disappears from the item must disappear from the copy too, not merely stay unset in new
  // ones.
  await zib("B").setHighlightColor(undefined);
  await zib("Z").cloneTemplate(zib("T"));
  expect([texts(zib("Z")), copyOf(zib("Z"), "B2").getHighlightColor()]).toEqual(["first mine x B2", undefined]);
});

test("several notes can get the same template at the same time", async () => {
  const zib = await openOutline("tag\n  T\n    A\nY\nZ", { T: having(TagTemplate) });
  // The guard against overlapping syncs goes by instance. A single one for all would leave one of
  // the two notes empty.
  await Promise.all(["Y", "Z"].map((id) => zib(id).setTemplate(zib("T"), true)));
  expect(["Y", "Z"].map((id) => texts(zib(id)))).toEqual(["A", "A"]);
});

test("a format that the user gives a copy is a change of it", async () => {
  const zib = await openTemplate("    A");
  // Unless this marks the copy as changed, the next sync takes the quote away again, since the
  // item has none.
  await copyOf(zib("Z"), "A").setIsQuote(true);
  await zib("Z").cloneTemplate(zib("T"));
  expect(copyOf(zib("Z"), "A").getIsQuote()).toBe(true);
});

test("a to-do that is ticked in the template is open in each note, until somebody ticks it there", async () => {
  const zib = await openTemplate("    minutes");
  await zib("minutes").setTodoStatus("Finished");
  await zib("Z").cloneTemplate(zib("T"));
  // Ticking the item changes nothing here, because a finished status is turned into an unfinished
  // one on its way into the copy.
  expect(copyOf(zib("Z"), "minutes").getTodoStatus()).toBe("Unfinished");
  // Without a mark on the copy, the next sync would find "Finished" where "Unfinished" is wanted
  // and open it again.
  await copyOf(zib("Z"), "minutes").setTodoStatus("Finished");
  await zib("Z").cloneTemplate(zib("T"));
  expect(copyOf(zib("Z"), "minutes").getTodoStatus()).toBe("Finished");
});

test("a tag can give its instances a template, in place of none", async () => {
  const zib = await openTemplate("    A");
  const other = await zib("tag").createTemplateForTag();
  await createChildZib(other, { key: ["B"] });
  await zib("tag").setAutoActivateTemplateForTag(other._id);
  const fresh = await createChildZib(zib("tag"));
  await fresh.addTypeParent(zib("tag"));
  // "Z" has the template "T" already, so getting the tag anew must not put the automatic one in
  // its place.
  await zib("Z").removeTypeParent(zib("tag"));
  await zib("Z").addTypeParent(zib("tag"));
  expect([texts(fresh), texts(zib("Z"))]).toEqual(["B", "A"]);
});

test("the template of a tag that was corrected takes the place of the former one", async () => {
  const zib = await openOutline("person\n  T\n    phone\n    name\nmeeting\n  U\n    agenda\nZ", {
    T: having(TagTemplate),
    U: having(TagTemplate),
  });
  await zib("person").setAutoActivateTemplateForTag("T");
  await zib("meeting").setAutoActivateTemplateForTag("U");
  await zib("Z").addTypeParent(zib("person"));
  await copyOf(zib("Z"), "name").updateZibProperties({ key: ["Mia"] });
  await zib("Z").removeTypeParent(zib("person"));
  await zib("Z").addTypeParent(zib("meeting"));
  // "phone" was untouched and goes with its template. "name" became "Mia" and stays, behind the
  // copies of the new template.
  expect(texts(zib("Z"))).toBe("agenda Mia");
});

test("headings that somebody has written below stay above these lines, whichever template comes", async () => {
  const zib = await openOutline(
    "idea\n  T\n    Problem\n    Solution\n      Steps\n        blank\n    Links\nproject\n  U\n    Goal\nZ",
    { T: having(TagTemplate), U: having(TagTemplate), blank: { key: [] } },
  );
  await zib("Z").setTemplate(zib("T"), true);
  await createChildZib(copyOf(zib("Z"), "Problem"), { key: ["slow"] });
  // The copy of the empty item "blank", two headings deep. Text in it has to keep both "Steps" and
  // "Solution".
  await copyOf(zib("Z"), "Steps")
    .childrenZibLazy()[0]!
    .updateZibProperties({ key: ["cache"] });
  // An empty line is nothing written, so "Links" does not become the user's through it.
  await createChildZib(copyOf(zib("Z"), "Links"), { key: [] });
  // The same template once more is a renewal: no heading is marked as changed and nothing is taken
  // away.
  await zib("Z").setTemplate(zib("T"), true);
  expect(texts(zib("Z"))).toBe("Problem(slow) Solution(Steps(cache)) Links()");
  await zib("Z").setTemplate(zib("U"), true);
  // "Links" is gone, and its empty line has moved up into its place, which is where the space at
  // the end comes from.
  expect(texts(zib("Z"))).toBe("Goal Problem(slow) Solution(Steps(cache)) ");
});

test.each([true, false])(
  "what was put into a copied portal stays, and another name of a copy (applied again: %s)",
  async (isApplied) => {
    // The portal in the template shows "rules" from the beginning; "question" is added only to the
    // copy.
    const zib = await openTemplate("    people\n    portal\nrules\nquestion", {
      portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL, portal_included: { rules: { d: "a0" } } },
    });
    // A portal has no text to look for, so it is found by its kind.
    const portal = zib("Z")
      .childrenZibLazy()
      .find((child) => child.isPortal())!;
    await zib("question").addToPortal(portal._id, { placeAmongItems: true, position: 1 });
    const aliasId = await copyOf(zib("Z"), "people").addAlias("guests");
    // With false nothing is kept, so both copies survive only if the changes above have marked
    // them.
    await zib("Z").updateThisInstanceToMatchTemplate(zib("T"), isApplied);
    expect((await portal.refind()?.directlyIncludedZibSortedAsync())?.map(({ _id }) => _id)).toEqual([
      "rules",
      "question",
    ]);
    expect(copyOf(zib("Z"), "people").getAliasById(aliasId)?.alias).toBe("guests");
  },
);

/** The template of a meeting with a table, and the note "Z" that has got it. */
async function openTableTemplate(isSimple: boolean) {
  const zib = await openOutline("tag\n  T\n    A\nZ", { T: having(TagTemplate) });
  // Fills one row for each name, putting the name into the row's own text and into the second
  // column. Two names make four cells.
  const write = async (table: ZibObject, ...names: string[]) => {
    // `getTableData` is read right after this, so the table has to be loaded first.
    await loadTableData(table);
    const { tag, columns } = getTableData(table)!;
    const cells = names.flatMap((name, i) =>
      [tag, columns[1]!].map(({ _id: columnId }) => ({ rowId: rowsOfTable(table)[i]!, columnId, text: [name] })),
    );
    await writeCells(table, cells);
  };
  // Filled before the template is applied, so that the rows are there to be copied.
  await write(await createBlankTable(zib("T"), 0, isSimple), "Agenda", "Next steps");
  await zib("Z").setTemplate(zib("T"), true);
  // Looked up at each call, since a sync can remove the table.
  const table = () =>
    zib("Z")
      .childrenZibLazy()
      .find((child) => child.isTableView());
  return { zib, write, table };
}
/**
 * Each row as "name: second cell". Empty rows are left out, and sorting makes the result
 * independent of their order.
 */
const rowsIn = async (table: ZibObject) => {
  await loadTableData(table);
  const { tag, columns } = getTableData(table)!;
  const rows = (await tag.typeChildrenZibAsync()).filter(({ key }) => key?.length);
  return rows.map((row) => `${row.key![0]}: ${cellsOfRow(row).cells.get(columns[1]!._id)?.value}`).toSorted();
};

test.each([true, false])(
  "a table of a template comes with its rows and columns, and goes with it (simple: %s)",
  async (isSimple) => {
    const { zib, table } = await openTableTemplate(isSimple);
    expect(await rowsIn(table()!)).toEqual(["Agenda: Agenda", "Next steps: Next steps"]);
    // An empty table gets its first row by itself.
    const tag = (await table()!.getTagForSearchPortalAsync())!;
    await createChildZib(tag, { type_parents: { [tag._id]: { t: true } } });
    const [row] = await tag.typeChildrenZibAsync();
    // A list of mentions in a row is not the user's writing either, so the table still counts as
    // unchanged and goes whole.
    await row!.addEmbeddedSearch(EmbeddedSearchKind.TEXT_REFERENCE);
    await zib("Z").setTemplate(zib("T"), false);
    expect(zib("Z").childrenZibLazy()).toEqual([]);
  },
);

test.each([true, false])("a table that somebody has filled stays as it is (applied again: %s)", async (isApplied) => {
  const { zib, write, table } = await openTableTemplate(false);
  // Overwrites "Agenda" in the first row. This one change makes the whole table the user's.
  await write(table()!, "Monday");
  const tables = zib("T")
    .childrenZibLazy()
    .filter((child) => child.isTableView());
  // Neither of these names may reach the note, not even in the second row, which nobody has
  // touched there.
  await write(tables[0]!, "Other", "Others");
  await zib("Z").updateThisInstanceToMatchTemplate(zib("T"), isApplied);
  expect(await rowsIn(table()!)).toEqual(["Monday: Monday", "Next steps: Next steps"]);
  expect(getTableData(table()!)!.columns).toHaveLength(3);
});

test("a template that is taken off takes its copies along, and nothing of the user's", async () => {
  const zib = await openTemplate("    A\n      A1\n      A2\n    B");
  await copyOf(zib("Z"), "A1").updateZibProperties({ key: ["mine"] });
  await createChildZib(copyOf(zib("Z"), "B"), { key: ["x"] });
  await zib("Z").setTemplate(zib("T"), false);
  // "mine" takes the place of A and "x" that of B. The untouched A2 goes, and the list of applied
  // templates is empty as well.
  expect([texts(zib("Z")), await zib("Z").getAppliedTemplatesAsync()]).toEqual(["mine x", []]);
});

test("what was written below a private item stays private without it", async () => {
  const zib = await openTemplate("    A\n    B", { A: having(BuiltInPowerupCode.SuperPrivate) });
  await createChildZib(copyOf(zib("Z"), "A"), { key: ["x"] });
  await createChildZib(copyOf(zib("Z"), "B"), { key: ["y"] });
  await zib("A").remove("test");
  await zib("Z").cloneTemplate(zib("T"));
  // The copy of A is gone, so "x" has to be private by itself now. "y" still stands below B, which
  // was not private.
  expect(["x", "y"].map((text) => copyOf(zib("Z"), text).getHasAncestorWithPrivatePowerup())).toEqual([true, false]);
});

test("a changed copy outlives the item around it", async () => {
  const zib = await openTemplate("    A\n      B");
  await copyOf(zib("Z"), "B").updateZibProperties({ key: ["mine"] });
  // With A gone from the template its copy is obsolete, and the changed line in it has to move up
  // before that is removed.
  await zib("A").remove("test");
  await zib("Z").cloneTemplate(zib("T"));
  expect(texts(zib("Z"))).toBe("mine");
});

test("references inside a template lead into the instance, and properties keep the values that they have", async () => {
  // A refers to the tag and to a later item of the same template, so both kinds of mapping are
  // needed.
  const fields = { A: { key: ["of ", to("tag"), " and ", to("B")] }, p: having(Slot), q: having(Slot) };
  const zib = await openOutline("tag\n  T\n    A\n    B\n    p\n    q\nZ\nY", { T: having(TagTemplate), ...fields });
  // This value exists before the template comes. It counts as the copy of "p", so no second one is
  // made and it is not overwritten.
  await zib("Z").setSlotValue("p", ["set"]);
  await zib("q").update({ value: ["given"] });
  await zib("Z").cloneTemplate(zib("T"), { copyValues: true });
  const copy = zib("Z").childrenZibLazy()[0]!;
  // The tag has become the instance, and B its copy, although A comes before B.
  expect(copy.key).toEqual(["of ", to("Z"), " and ", to(copyOf(zib("Z"), "B")._id)]);
  expect([zib("Z").getSlotValue("p"), zib("Z").getSlotValue("q")]).toEqual([["set"], ["given"]]);
  // The same template without `copyValues`: the value of "q" begins empty.
  await zib("Y").cloneTemplate(zib("T"));
  expect(zib("Y").getSlotValue("q")).toEqual([]);
});

test("after a failure the template can be applied again", async () => {
  const zib = await openTemplate("    A");
  await zib("A").update({ key: ["A2"] });
  const copy = copyOf(zib("Z"), "A");
  // Covers the method on this one object only, so that the sync breaks off in the middle. Deleting
  // the property below uncovers the real one.
  copy.update = () => Promise.reject(new Error("disk full"));
  await expect(zib("Z").cloneTemplate(zib("T"))).rejects.toThrow("disk full");
  Reflect.deleteProperty(copy, "update");
  // Gets through only because the failed sync has released the instance. Otherwise it would return
  // at once and the text would still be "A".
  await zib("Z").cloneTemplate(zib("T"));
  expect(texts(zib("Z"))).toBe("A2");
});

test("the overview of properties follows the tags of a Zib", async () => {
  const zib = await openOutline("tag\n  p\n  q\nZ", { p: having(Slot), q: having(Slot) });
  const seen: string[][] = [];
  // Runs again whenever the overview changes. That is worked out in the background, so the test
  // waits for the last result instead of reading it directly.
  const overview = Tracker.autorun(() => {
    const info = zib("Z").slotsFromTemplatesInfoAsyncReactive();
    seen.push([info.missingSlots, info.presentSlotsInstances, info.slotsInstancesWithMissingTypeParents].map(namesOf));
  }, "overview");
  await zib("Z").setSlotValue("p", ["set"]);
  await zib("Z").addTypeParent(zib("tag"));
  // The tag gives p and q: q has no value yet, p has one, and no value is without its tag.
  await vi.waitFor(() => expect(seen.at(-1)).toEqual(["q", "p", ""]));
  await zib("Z").removeTypeParent(zib("tag"));
  // Without the tag nothing is missing any more, and the value of p belongs to no tag.
  await vi.waitFor(() => expect(seen.at(-1)).toEqual(["", "", "p"]));
  overview.stop();
});

/**
 * A value goes by the id of its property and a property by its own, so "p" can stand for either.
 * An empty list gives "".
 */
const namesOf = (zibs: ZibObject[]) => zibs.map((zib) => zib.getSlotThisRepresentsId() ?? zib._id).join();

test.each([1, 2, 3, 4])("whatever happens to templates, what the user wrote stays (seed %i)", async (seed) => {
  for (const method of ["error", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  let state = seed;
  // A whole number from 0 to `below` - 1. The state stays an unsigned 32-bit number, and the same
  // seed gives the same run, so a failure can be repeated. With the state at half its range and
  // `below` 3, the result is 1.
  const random = (below: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  const zib = await openOutline("tag\n  T\n    a\n      a1\n    b\n  U\n    c\n      c1\nZ", {
    T: having(TagTemplate),
    U: having(TagTemplate),
  });
  const any = (root: ZibObject) => {
    const all = root.allDescendants();
    // Without descendants the index is 0 and finds nothing, so the root itself is the answer.
    return all[random(all.length)] ?? root;
  };
  // Lines that the user has made or changed. None of them may get lost, whatever the other actions
  // do.
  const written: ZibObject[] = [];
  const template = () => zib(["T", "U"][random(2)]!);
  const actions = [
    () => zib("Z").setTemplate(template(), random(3) > 0, { dontShowEmptyWarning: true }),
    () => zib("Z").cloneTemplate(template()),
    async () => written.push(await createChildZib(any(zib("Z")), { key: [`new${written.length}`] }, random(3))),
    async () => {
      const line = any(zib("Z"));
      // `any` answers "Z" itself when the note is empty, and the note is not a line in it.
      if (line._id === "Z") return;
      await line.updateZibProperties({ key: [`changed${written.length}`] });
      written.push(line);
    },
    () => any(zib("Z")).setParent(any(zib("Z")), random(3)),
    () => createChildZib(any(template()), { key: ["item"] }, random(3)),
    async () => {
      const item = any(template());
      // The templates themselves stay, since later steps pick them by id.
      if (!["T", "U"].includes(item._id)) await item.remove("test");
    },
  ];
  for (let step = 0; step < 80; step++) {
    await actions[random(actions.length)]!();
    // Checked after each step, so a failure shows up at the action that caused it. A line that
    // still exists but has left the note is lost too.
    const lost = written.filter((line) => !line.refind() || !line.isDescendantOf("Z"));
    expect(lost.map(({ key }) => key)).toEqual([]);
  }
  // A run that wrote hardly anything would pass without proving much.
  expect(written.length).toBeGreaterThan(10);
});
