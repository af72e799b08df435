/*
 * Runs removals on small outlines and checks the answer, what is left of the tree and how
 * references elsewhere were rewritten. The indented text gives each Zib its place, its id and its
 * key, and the second argument of `openOutline` overrides fields by id. The built-in powerups have
 * to be registered once before the first outline is opened. Calls go through `remove` on one Zib
 * or `removeZibs` on several, and both reach the same code.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { FieldType, GenerateCards, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { removalDialogs } from "../needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { sharedName } from "../zib/shared_text.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import { beforeZibsAreRemoved } from "./clean_ups.ts";
import { removeZibs } from "./removal.ts";

/**
 * Builds the rich text element for a reference; spreading it lets a test add an alias or the text
 * expected after the removal.
 */
const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const portalTo = (id: string) => ({
  type: ZibType.PORTAL,
  portalType: PortalType.PORTAL,
  portal_included: { [id]: { d: "a0" } },
});

beforeAll(() => registerBuiltInPowerups([]));

test("references to what is removed keep its name, and links keep their text", async () => {
  // The link points at E, the deepest Zib, so it is lost only if the removal of A also treats
  // descendants as targets.
  const link = { i: RichTextElementKind.TEXT, text: "see", [RichTextMark.INLINE_LINK]: "E" };
  const zib = await openOutline("T\n  A\n    B\n      E\n  C\n  D", {
    B: { alias_list: [{ aliasId: "x", alias: "those" }] },
    C: { key: ["x ", to("E"), to("A"), { ...to("B"), aliasId: "x" }] },
    D: { value: [link] },
  });
  const cleanUp = vi.fn(async () => {});
  // Clean-ups are kept for the whole module, so without `stop()` this one would run in the later
  // tests too.
  const stop = beforeZibsAreRemoved(cleanUp);
  expect(await zib("A").remove(RemoveReason.TEST)).toBe(true);
  stop();
  expect(idsOf(zib("T").allDescendants())).toEqual(["C", "D"]);
  // The names are full paths from the top, joined by " | ". B is the exception: the reference uses
  // its alias, so "those" takes the place of "T | A | B".
  expect(zib("C").key).toEqual([
    "x ",
    { ...to("E"), textOfDeletedZib: ["T", " | ", "A", " | ", "B", " | ", "E"] },
    { ...to("A"), textOfDeletedZib: ["T", " | ", "A"] },
    { ...to("B"), aliasId: "x", textOfDeletedZib: ["those"] },
  ]);
  expect(zib("D").value).toEqual([{ i: RichTextElementKind.TEXT, text: "see" }]);
  // The first argument of a clean-up lists the removed Zibs with each parent before its children,
  // although they are then removed from below.
  expect(idsOf(cleanUp.mock.calls[0]![0 as never])).toEqual(["A", "B", "E"]);
});

test("the name that a private note leaves behind is for the user alone", async () => {
  // A is not marked itself, only its parent P. The path "P | A" would therefore give away the
  // private name: the user still reads it in C, while the shared name leaves it out.
  const zib = await openOutline("P\n  A\nT\n  C", {
    P: { [ZibFieldKeys.APPLIED_POWERUPS]: { k: { v: true } } },
    C: { key: ["on ", to("A")] },
  });
  await zib("A").remove(RemoveReason.TEST);
  expect([zib("C").getKeyAsString(), sharedName(zib("C"))]).toEqual(["on P | A", "on "]);
});

test("the page of a day stays while other notes name that day, without what stood on it", async () => {
  const day = { [ZibFieldKeys.APPLIED_POWERUPS]: { d: { v: true } } };
  const zib = await openOutline(
    "one\n  line\ntwo\n  about one\nother\nfolder\n  three\n    written\n  four\nabout three",
    {
      one: day,
      three: day,
      four: day,
      "about three": { key: [to("three")] },
      two: day,
      "about one": { key: [to("one")] },
      line: { key: [to("two")] },
    },
  );
  // "about one" stands below "two" and names "one" from outside, so the day is refused and the
  // answer is `false`. Its child "line" is removed in its stead.
  expect(await removeZibs([zib("one")], RemoveReason.TEST)).toBe(false);
  expect([zib("one").key, zib("line")]).toEqual([["one"], undefined]);
  // Chosen together, "about one" leaves with "two", so no reference from outside is left to hold
  // "one" back.
  expect(await removeZibs([zib("one"), zib("two")], RemoveReason.TEST)).toBe(true);
  // In a folder that goes it was not chosen itself: nothing on it goes.
  await zib("folder").remove(RemoveReason.TEST);
  // "three" is named from the top level and moves there with "written" still below it. Nobody
  // names "four", so it goes with the folder.
  expect([zib("three").parent, zib("written").parent, zib("four")]).toEqual([null, "three", undefined]);
});

test("children that are not removed take the place of their parent", async () => {
  const zib = await openOutline("T\n  x\n  A\n    a1\n    a2\n  y");
  await zib("A").remove(RemoveReason.TEST, { removeChildren: false });
  // A stood at index 1; a1 is put there and a2 follows it, so the order of the siblings around
  // them holds.
  expect(idsOf(zib("T").childrenZibLazy())).toEqual(["x", "a1", "a2", "y"]);
});

test("a powerup's own Zib stays, with what it holds, when the Zibs above it go", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const zib = await openOutline("T\n  P\n    p1", { P: { [ZibFieldKeys.REPRESENTS_POWERUP]: "t" } });
  // Chosen directly, P is refused before anything is written. Met below T it is moved to the top
  // level instead, and the answer is `true` because T itself is gone.
  expect(await zib("P").remove(RemoveReason.TEST)).toBe(false);
  expect(await zib("T").remove(RemoveReason.TEST)).toBe(true);
  expect([zib("P").parent, zib("p1").parent]).toEqual([null, "P"]);
});

test("a removed option leaves the values that named it, unless its property goes too and may come back with it", async () => {
  const zib = await openOutline("tag\n  slot\n    red\n    blue\nz\n  property", {
    slot: { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } }, [ZibFieldKeys.FIELD_TYPE]: FieldType.MULTI_SELECT },
    property: { key: [to("slot")], value: [to("red"), to("blue")] },
  });
  await zib("red").remove(RemoveReason.DELETE_OPTION);
  // The option is dropped from the value altogether, without a name left behind, because the
  // property it belongs to stays.
  expect(zib("property").value).toEqual([to("blue")]);
  await zib("slot").remove(RemoveReason.TEST);
  // Now the slot is removed as well, so the value keeps its item for "blue" and only gains the
  // path as text.
  expect(zib("property").value).toEqual([{ ...to("blue"), textOfDeletedZib: ["tag", " | ", "slot", " | ", "blue"] }]);
});

test("a value that outlives its column becomes no card, unless the column had cards", async () => {
  const slot = { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } } };
  const zib = await openOutline("tag\n  due\n  capital\nbook\n  plain\n  asked\n  about", {
    due: slot,
    capital: { ...slot, [ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN]: GenerateCards.FORWARD },
    plain: { key: [to("due")], value: ["May"] },
    asked: { key: [to("capital")], value: ["Lima"] },
    about: { key: ["when is it ", to("due")], value: ["soon"] },
  });
  // "plain" loses a column without cards and has its directions switched off. "asked" had a column
  // with cards, and "about" merely mentions one in a sentence, so both still ask from the front.
  await zib("tag").remove(RemoveReason.TEST);
  const directions = ["plain", "asked", "about"].map((id) => zib(id).getFlashcardDirection());
  expect(directions).toEqual(["not_front_back", "front", "front"]);
});

test("from 100 Zibs on the user is asked, and nothing is gone before the answer", async () => {
  // A single chosen Zib is not counted itself: the 100 children of "big" alone reach the limit.
  const outline = `big\n${Array.from({ length: 100 }, (_, i) => `  n${i}`).join("\n")}`;
  const zib = await openOutline(outline);
  const answers: ((isConfirmed: boolean) => void)[] = [];
  // Each question stays open until the test resolves it, which shows that `remove` answers `false`
  // without waiting for the user.
  const confirmLargeRemoval = () => new Promise<boolean>((resolve) => answers.push(resolve));
  const restore = provide(removalDialogs, { confirmLargeRemoval, chooseAbandoned: async () => undefined });
  expect(await zib("big").remove(RemoveReason.TEST)).toBe(false);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  answers[0]!(false);
  expect(await zib("big").remove(RemoveReason.TEST)).toBe(false);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  // The first question was declined and the second is still open, so all children have to be
  // there.
  expect(zib("big").numChildren()).toBe(100);
  answers[1]!(true);
  // After the yes the removal runs on its own, with no promise handed to the caller, so the test
  // has to poll for the result.
  await vi.waitFor(() => expect(zib("big")).toBeUndefined());
  restore();
});

test("a hundred Zibs side by side are as many as a hundred below one", async () => {
  const zib = await openOutline(`doc\n${Array.from({ length: 100 }, (_, i) => `  n${i}`).join("\n")}`);
  const lines = zib("doc").childrenZibLazy();
  // Nobody answers the question here, so they stay.
  expect([await removeZibs(lines, RemoveReason.TEST), zib("doc").numChildren()]).toEqual([false, 100]);
  // With several chosen, they are counted themselves: 99 lines with nothing below them give 99,
  // just under the limit, and go without a question.
  expect(await removeZibs(lines.slice(1), RemoveReason.TEST)).toBe(true);
});

// In each case "doc" holds one portal to the Zib in the second column. "line" also has its place
// below "other", and in the last case the key of "line", which stays, leads to "elsewhere".
test.each([
  ["only the removed portal shows", "elsewhere", {}, ["elsewhere"]],
  ["another document shows too", "line", {}, []],
  ["somebody outside refers to", "elsewhere", { line: { key: [to("elsewhere")] } }, []],
])("what %s is offered for removal or not", async (_, shown, fields, offered) => {
  const zib = await openOutline("doc\n  portal\nother\n  line\nelsewhere", { portal: portalTo(shown), ...fields });
  expect([...(await zib("doc").getAbandonedZibIdsInToRemove())]).toEqual(offered);
});
