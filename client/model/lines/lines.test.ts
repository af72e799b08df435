/*
 * Checks the line methods on small outlines, written as indented text and looked up by the id of
 * each line. A test gives lines their powerups through having or through the methods themselves,
 * acts on a line, and compares fields or the shape that tree prints. The built-in powerups are
 * registered once beforehand, since much of the state under test is stored in them.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { assignUnusedHighlightColor } from "../properties/option_colors.ts";
import { listItemDepth } from "../zib/list_items.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { Columns, Document, List, MultiLineCard, MultipleChoice, SingleColumn } = BuiltInPowerupCode;
/**
 * Builds the stored form of powerups that a Zib already has, so that a test can start from them
 * without going through a setter.
 */
const having = (...codes: string[]) => ({
  applied_powerups: Object.fromEntries(codes.map((code) => [code, { v: true }])),
});

beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

/** Every line after its parent: "a(a1 a2) b". */
function tree(zib: ZibObject): string {
  const children = zib.childrenZibLazy();
  return children.map((child) => (child.hasChildren() ? `${child._id}(${tree(child)})` : child._id)).join(" ");
}

// The rows hold the input, then the expected text and level. 0 and NaN turn into "H0" and "HNaN",
// which are no more a level than "H7" is, so the line ends up plain.
test.each([
  [2, "H2", 2],
  ["H6", "H6", 6],
  ["H7", undefined, undefined],
  [0, undefined, undefined],
  [Number.NaN, undefined, undefined],
])("the heading size %s becomes %s", async (size, text, level) => {
  const zib = (await openOutline("a"))("a");
  // Starting from a heading lets the rows without a level show that an existing size is removed.
  await zib.setFontSize("H1");
  await zib.setFontSize(size);
  expect([zib.getFontSize(), zib.getFontSizeNumber(), zib.hasPowerup("r")]).toEqual([text, level, !!text]);
});

test("in a document without bullets, lines below a heading follow it when it becomes a plain line", async () => {
  const zib = await openOutline("doc\n  a\n    a1\n    a2\n  b", { doc: having(Document) });
  await zib("doc").setDocumentLevelNoBulletMode(true);
  await zib("a").setFontSize(1);
  const hasNoBullet = (id: string) => zib(id).portalContext("doc").renderAsNoBullet();
  // Only the lines directly in the document lose their bullets here. a1 lies one level deeper and
  // keeps its own.
  expect([hasNoBullet("a"), hasNoBullet("b"), hasNoBullet("a1")]).toEqual([true, true, false]);
  // As an answer, a2 is passed over by putShownChildrenBehind, so only a1 moves out and lands
  // between a and b.
  await zib("a2").addPowerupByCode(MultiLineCard);
  await zib("a").setFontSize(undefined);
  // Answers stay below their question.
  expect(tree(zib("doc"))).toBe("a(a2) a1 b");
});

test("a heading closes with the lines behind it, as far as the next one of its size", async () => {
  const zib = await openOutline("doc\n  a\n  b\n  c\n  d\n  e");
  // b and e stay plain and count as deeper than any heading. The section of a takes in b and also
  // c, as 3 is more than 2, and stops at d, which is of the same size as a.
  for (const [id, size] of Object.entries({ a: 2, c: 3, d: 2 })) await zib(id).setFontSize(size);
  // e is no heading and so has no section: nothing moves.
  expect(await zib("e").pullSiblingsBelowUnderneathOnCollapse()).toBe(false);
  expect(await zib("a").pullSiblingsBelowUnderneathOnCollapse()).toBe(true);
  expect(tree(zib("doc"))).toBe("a(b c) d e");
});

test("list items are counted from the last line that is none", async () => {
  const item = having(List);
  const zib = await openOutline("p\n  a\n  b\n  x\n  c\n  d", { a: item, b: item, c: item, d: item });
  // c has three lines before it, the plain x at index 2 among them, so it starts again with 3 - 2
  // = 1.
  expect(["a", "b", "x", "c", "d"].map((id) => zib(id).getListItemIndex())).toEqual([1, 2, undefined, 1, 2]);
});

/**
 * box is the container, with one and two as its columns. The second row adds an empty third
 * column, so two columns remain and box stays. In the first row only two is left, and its lines b
 * and c take the place of box.
 */
const COLUMNS = "doc\n  before\n  box\n    one\n      a\n    two\n      b\n      c\n  after";
test.each([
  ["of two leaves the lines of the other", COLUMNS, "before b c after"],
  ["of three leaves two", COLUMNS.replace("  after", "    three\n  after"), "before box(two(b c) three) after"],
  ["that is the only one leaves nothing", "doc\n  before\n  box\n    one\n      a\n  after", "before after"],
])("a removed column %s", async (_, outline, after) => {
  const column = having(SingleColumn);
  const zib = await openOutline(outline, { box: having(Columns), one: column, two: column, three: column });
  await zib("one").deleteColumn();
  expect(tree(zib("doc"))).toBe(after);
});

test("typed text: what is not named stays, no value takes the back away, and an unchanged text writes nothing", async () => {
  const zib = (await openOutline("a", { a: { value: ["back"], ai_data: { x: 1 } } }))("a");
  // The same key again counts as no change. ai_data shows it, because a new key would have cleared
  // it, as the next call does.
  await zib.updateZibProperties({ key: ["a"] });
  expect([zib.value, zib.ai_data]).toEqual([["back"], { x: 1 }]);
  await zib.updateZibProperties({ key: ["new"] });
  expect([zib.key, zib.value, zib.ai_data ?? undefined]).toEqual([["new"], ["back"], undefined]);
  // Here value is named but undefined, which removes the back. In the calls above it was not
  // named, and the back stayed.
  await zib.updateZibProperties({ value: undefined });
  expect([zib.key, zib.value ?? undefined]).toEqual([["new"], undefined]);
});

// The last entry of a row is the query expected after the title has changed. "query: #" is a query
// of its own and survives, while an empty one or the former title gives way to the new title.
test.each([
  ["a query", "query: #", "query: #"],
  ["no query yet", "query: ", "Reading list"],
  ["its former text", "Books", "Reading list"],
])("a new title of a list that looks for %s", async (_, before, after) => {
  const zib = (await openOutline("a", { a: { portalType: PortalType.SEARCH_PORTAL } }))("a");
  await zib.setPowerupProperty("sp", "q", [before]);
  await zib.updateZibProperties({ key: ["Reading list"] });
  expect(zib.getPowerupProperty("sp", "q")).toBe(after);
});

test("a colour covers both sides of a line, and goes again", async () => {
  const zib = (await openOutline("a", { a: { value: ["back"] } }))("a");
  // A coloured text is stored as an element that carries the mark. Once the colour is gone it is a
  // bare string again, as the last comparison expects.
  const red = (text: string) => ({ i: RichTextElementKind.TEXT, text, [RichTextMark.TEXT_COLOR]: "red" });
  await zib.setTextColor("red");
  expect([zib.key, zib.value]).toEqual([[red("a")], [red("back")]]);
  await zib.setTextColor(undefined);
  expect([zib.key, zib.value]).toEqual([["a"], ["back"]]);
});

test("documents are not marked for later", async () => {
  const zib = await openOutline("doc\n  a", { doc: having(Document) });
  expect(await zib("doc").setEditLater(true)).toBe(false);
  // The answer tells whether the change was accepted, not whether the mark is now on, so toggling
  // it off would answer true as well.
  expect(await zib("a").toggleEditLater()).toBe(true);
  expect([zib("doc").isInEditLater(), zib("a").isInEditLater()]).toEqual([false, true]);
  await zib("a").toggleEditLater();
  expect(zib("a").isInEditLater()).toBe(false);
});

test("a code block stays one when its only choice is taken back", async () => {
  const zib = await openOutline("line");
  await zib("line").setIsCode(true);
  // Every choice is set to its off value. These are stored as "", "false" and "false" and not
  // cleared, so the powerup keeps its slots and the line remains code.
  await zib("line").setCodeLook({ language: "", dontWrap: false, dontBoundHeight: false });
  expect(zib("line").getIsCode()).toBe(true);
});

test("list items that two devices have put below each other still have a depth", async () => {
  const zib = await openOutline("doc\n a\n  b");
  for (const id of ["a", "b"]) await zib(id).setIsListItem(true);
  expect(["doc", "a", "b"].map((id) => listItemDepth(zib(id)))).toEqual([0, 1, 2]);
  // Now a lies below b and b below a. A walk up the parents would go round for ever if nothing
  // stopped it, so the test asks for a finite depth, here 2.
  await zib("a").update({ parent: "b" });
  expect(listItemDepth(zib("a"))).toBe(2);
});

test("the options of a multiple-choice card are numbered as a list in no other one", async () => {
  const zib = await openOutline("question\n option");
  await zib("question").addPowerupByCode(MultipleChoice);
  // Neither line has the List powerup. The option is numbered because it is an answer below a
  // multiple-choice question, and its depth is that of a first-level item.
  await zib("option").addPowerupByCode(MultiLineCard);
  expect([zib("option").isNumbered(), listItemDepth(zib("option"))]).toEqual([true, 1]);
});

test("a new option gets the one colour that no other has, and none when all are taken", async () => {
  const zib = await openOutline("property\n  a\n  b\n  c\n  d\n  e\n  f\n  new\n  late");
  // Six colours are taken here and "Purple" by late, which leaves "Yellow" for new.
  for (const [id, color] of Object.entries({ a: "Gray", b: "Red", c: "Orange", d: "Brown", e: "Green", f: "Blue" }))
    await zib(id).setHighlightColor(color);
  await zib("late").setHighlightColor("Purple");
  await assignUnusedHighlightColor(zib("property"), zib("new"));
  expect(zib("new").getHighlightColor()).toBe("Yellow");
  // With "Yellow" now on new, no colour is free. The "Purple" that late has itself counts as taken
  // too, so late ends up with none.
  await assignUnusedHighlightColor(zib("property"), zib("late"));
  expect(zib("late").getHighlightColor()).toBeUndefined();
});
