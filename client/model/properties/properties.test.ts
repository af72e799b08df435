/*
 * Runs properties through small outlines: writing values, turning texts into references to options
 * or tagged notes, and what tagging and untagging do to the properties of a note. Each test opens
 * an outline of its own and reads the result back from the same Zibs, so the steps within a test
 * build on each other.
 */
import { beforeAll, expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { FieldType, SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const slot = (fields = {}) => ({ [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } }, ...fields });
const taggedWith = (...ids: string[]) => ({ type_parents: Object.fromEntries(ids.map((id) => [id, { t: true }])) });

/**
 * Each line is the id of a Zib, and its indentation gives the parent. The text ends with a line
 * break, so tests can append "  y" to get a sibling of z.
 */
const OUTLINE = `
  author
    name
    kind
  book
    writer
  z
`;
const FIELDS = { name: slot(), kind: slot({ [ZibFieldKeys.FIELD_TYPE]: FieldType.SINGLE_SELECT }), writer: slot() };

/** Its values are notes with a tag. */
const WRITER = slot({
  [ZibFieldKeys.FIELD_TYPE]: FieldType.MULTI_SELECT,
  [ZibFieldKeys.SELECT_SOURCE_TYPE]: SelectSourceType.Relation,
  [ZibFieldKeys.POWERUP_SLOTS]: { y_t: { v: { v: [to("author")], s: "" } } },
});

beforeAll(() => registerBuiltInPowerups([]));

test("a value stands in one child, however many write it at once", async () => {
  const zib = await openOutline(OUTLINE, FIELDS);
  // Both writes start before either has ended. They have to share one child, whose key refers to
  // the property, and the later text stays as its value.
  await Promise.all(["one", "two"].map((text) => zib("z").setSlotValue("name", [text])));
  expect(
    zib("z")
      .childrenZibLazy()
      .map(({ key }) => key),
  ).toEqual([[to("name")]]);
  expect(zib("z").getSlotValue("name")).toEqual(["two"]);
});

test("a text in a select property becomes a reference to an option of its own, an empty one doesn't", async () => {
  const zib = await openOutline(`${OUTLINE}  y`, FIELDS);
  // Without its outer spaces the first text equals the second, so both notes have to end up with
  // the same single option, even when they ask at once.
  await Promise.all([zib("z").setSlotValue("kind", [" poet "]), zib("y").setSlotValue("kind", ["poet"])]);
  const [option, ...others] = zib("kind").childrenZibLazy();
  expect([option!.key, others]).toEqual([["poet"], []]);
  expect(option!.getHighlightColor()).toBeDefined();
  expect([zib("z").getSlotValue("kind"), zib("y").getSlotValue("kind")]).toEqual([
    [to(option!._id)],
    [to(option!._id)],
  ]);
  // A blank text empties the value and makes no option: the one from before is still the only
  // child of the property.
  await zib("z").setSlotValue("kind", ["  "]);
  expect([zib("z").getSlotValue("kind"), zib("kind").numChildren()]).toEqual([[], 1]);
});

test("where the values are notes with a tag, a text becomes a reference to the one of that name", async () => {
  const zib = await openOutline(`${OUTLINE}  Woolf`, {
    ...FIELDS,
    writer: WRITER,
    Woolf: { key: ["Woolf"], ...taggedWith("author") },
  });
  // Upper and lower case don't matter for the match, and since a tagged note has the name, no
  // option is made below the property.
  await zib("z").setSlotValue("writer", ["woolf"]);
  expect(zib("z").getSlotValue("writer")).toEqual([to("Woolf")]);
  expect(zib("writer").numChildren()).toBe(0);
});

test("a note is found by its other names, too, but first by its own", async () => {
  const tagged = { y: taggedWith("author"), z: taggedWith("author") };
  const zib = await openOutline(`${OUTLINE}  y`, { ...FIELDS, ...tagged, writer: WRITER });
  await zib("y").update({ key: ["Clemens"] });
  await zib("y").setAliases([
    { aliasId: "1", alias: "Twain" },
    { aliasId: "2", alias: ["Woolf"] },
  ]);
  await zib("z").update({ key: ["Woolf"] });
  // "twain" fits only an alias of y. "Woolf" is an alias of y and the name of z, and the name
  // wins.
  const found = (name: string) => zib("writer").getOrCreatePropertyOptionWithText([name]);
  expect([await found("twain"), await found("Woolf")]).toEqual([[to("y")], [to("z")]]);
});

test("an option that two windows made at the same time becomes one again", async () => {
  const zib = await openOutline("kind\n  new\n  old\nz\n  property", {
    kind: FIELDS.kind,
    new: { key: ["poet"], createdAt: 2 },
    old: { key: ["poet"], createdAt: 1 },
    property: { key: [to("kind")], value: [to("new")] },
  });
  // Asking for the text is what merges the two. The one created at 1 stays, and the value of z,
  // which pointed at the other, follows it.
  expect(await zib("kind").getOrCreatePropertyOptionWithText(["poet"])).toEqual([to("old")]);
  expect([idsOf(zib("kind").childrenZibLazy()), zib("z").getSlotValue("kind")]).toEqual([["old"], [to("old")]]);
});

test("tagging fills properties that point at what stands above, and offers the others", async () => {
  const outline = `${OUTLINE}  tolstoy\n    war`;
  const zib = await openOutline(outline, { ...FIELDS, tolstoy: taggedWith("author") });
  // Makes the property point at the author tag. From this, tagging knows which kind of note to
  // look for above.
  await zib("writer").setPowerupPropertyAsId("y", "t", "author");
  // The parent of war is an author, so adding the tag is enough to fill in the writer.
  await zib("war").addTypeParent(zib("book"));
  expect(await zib("war").getSlotValueAsync("writer")).toEqual([to("tolstoy")]);
  await zib("war").setSlotValue("writer", [to("z")]);
  // A value that is already there is kept, although tolstoy would be found again.
  await zib("war").inferSlotsOnCreation(zib("book"));
  expect(zib("war").getSlotValue("writer")).toEqual([to("z")]);
  await zib("war").addTypeParent(zib("author"));
  // The writer has its child already, so only the two properties of the author tag are left to
  // offer.
  expect(idsOf(await zib("war").potentialSlotsAsync())).toEqual(["name", "kind"]);
  await zib("kind").update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.DEFINITION });
  expect(idsOf(await zib("war").potentialSlotsAsync())).toEqual(["name"]);
  await zib("war").addAllSlots();
  expect(idsOf(await zib("war").potentialSlotsAsync())).toEqual([]);
  // The caret can get into it.
  expect(zib("war").getSlotValue("name")).toEqual([]);
  // The pointing can be read from the other end, too: from the tag to the properties that take its
  // instances.
  expect(idsOf(await zib("author").slotsPointingAtThisTag())).toEqual(["writer"]);
});

test("untagging takes away only the properties that no other tag gives", async () => {
  // The book tag is itself tagged as author, so z gets the name property in two ways: directly and
  // through book.
  const fields = { ...FIELDS, z: taggedWith("author", "book"), book: taggedWith("author") };
  const zib = await openOutline(OUTLINE, fields);
  await zib("z").setSlotValue("name", ["x"]);
  await zib("z").setSlotValue("writer", ["y"]);
  // The name keeps its value because book still passes it on. Once book is gone as well, nothing
  // gives either property, and both children go.
  await zib("z").removeTypeParent(zib("author"), false, true, true);
  expect([zib("z").getSlotValue("name"), zib("z").typeParentIds()]).toEqual([["x"], ["book"]]);
  await zib("z").removeTypeParent(zib("book"), false, true, true);
  expect(zib("z").childrenZibLazy()).toEqual([]);
});
