/*
 * Checks card directions, card items, multiple-choice options, clozes and extra columns on small
 * outlines held in memory. Each test builds its outline with openOutline, looks Zibs up by id,
 * calls the model's methods and reads the result back from the same Zibs. The built-in powerups
 * have to be registered first, which beforeAll does once for all tests. Where a list of children
 * is compared, a star after the key marks a card item.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

const { MultiLineCard } = BuiltInPowerupCode;
/** Documents change in place, so each Zib needs one of its own. */
const item = () => ({ applied_powerups: { [MultiLineCard]: { v: true } } });
const on = [true, false];
/**
 * A field that was never written is undefined; the double negation makes it comparable with the
 * plain booleans of the table.
 */
const flagsOf = (zib: ZibObject) => [!!zib.forget, !!zib.enableBackSR, !!zib.disable_forward_card];

// Builds all eight combinations of the three flags. The four with forget set show that writing
// "none" leaves the other two flags alone.
test.each(on.flatMap((forget) => on.flatMap((back) => on.map((noForward) => [forget, back, noForward]))))(
  "a direction that is read and written back stays (%s, %s, %s)",
  async (forget, enableBackSR, disable_forward_card) => {
    const zib = (await openOutline("a", { a: { forget, enableBackSR, disable_forward_card } }))("a");
    await zib.setCardDirectionFromString(zib.getFlashcardDirection());
    expect(flagsOf(zib)).toEqual([forget, enableBackSR, disable_forward_card]);
  },
);

test.each<[string, (zib: ZibObject) => Promise<void>, string]>([
  ["the forward card", (zib) => zib.toggleEnableForwardSR(), "front"],
  ["the backward card", (zib) => zib.toggleEnableBackSR(), "back"],
  ["everything", (zib) => zib.toggleForgetForFrontBack(), "both"],
])("when all cards are off, switching %s on gives that", async (_, act, direction) => {
  const zib = (await openOutline("a"))("a");
  // Both calls are needed: the first switches off the two cards, the second adds forget. "both" in
  // the last row can thus only come from setForgetForFrontBack putting the two cards back.
  await zib.setCardDirectionFromString("not_front_back");
  await zib.setCardDirectionFromString("none");
  await act(zib);
  expect(zib.getFlashcardDirection()).toBe(direction);
});

const hint = { i: RichTextElementKind.TEXT, text: "hint", [RichTextMark.CARD_HINT_BACK]: true } as const;

// Each row names the line whose mark is flipped, the starting fields, the expected children and
// the expected value of p. In the first row x is created at 0, then c finds b above it, which is
// no item, and goes behind x to 1: x*, c*, a, b.
test.each([
  ["the value becomes the first one", "c", { p: { value: ["x"] } }, ["x*", "c*", "a", "b"], undefined],
  ["a value of hints stays", "c", { p: { value: [hint] } }, ["c*", "a", "b"], [hint]],
  ["a new one follows the others", "c", { a: item() }, ["a*", "c*", "b"], undefined],
  ["one that stops being one goes behind the others", "a", { a: item(), b: item() }, ["b*", "a", "c"], undefined],
  ["one alone stays where it is", "a", { a: item() }, ["a", "b", "c"], undefined],
])("card items stand together: %s", async (_, id, fields, after, value) => {
  const zib = await openOutline("p\n  a\n  b\n  c", structuredClone(fields) as Record<string, Partial<ZibDocument>>);
  await zib(id).setIsCardItem(!zib(id).getIsCardItem());
  const children = zib("p").childrenZibLazy();
  expect(children.map((child) => `${child.key}${child.getIsCardItem() ? "*" : ""}`)).toEqual(after);
  // Accepts null as well as undefined for a value that is gone.
  expect(zib("p").value ?? undefined).toEqual(value);
});

// Each row moves one line to position 1 below a new parent and lists that parent's children
// afterwards. Whether the moved line is an item depends on the lines it joins: p has none among
// its children, a has a1 and a2, and a2 has no children at all.
test.each([
  ["leaves its card is an answer no longer", "a1", "p", ["a", "a1", "b"]],
  ["comes to answers becomes one", "b", "a", ["a1*", "b*", "a2*"]],
  ["goes below another answer is none", "a1", "a2", ["a1"]],
])("a line that %s", async (_, id, to, after) => {
  const zib = await openOutline("p\n  a\n    a1\n    a2\n  b", { a1: item(), a2: item() });
  await zib("p").moveZibs([id], zib(to), 1, { matchNewParentCardItemState: true });
  const children = zib(to).childrenZibLazy();
  expect(children.map((child) => `${child.key}${child.getIsCardItem() ? "*" : ""}`)).toEqual(after);
});

test("what is drawn on a picture in the value goes along with it", async () => {
  const { DrawingItems } = BuiltInPowerupCode;
  const picture = { i: RichTextElementKind.IMAGE, url: "u", imgId: "p", drawingData: { itemZibIds: ["strokes"] } };
  const zib = await openOutline("question\n  strokes\n  b", {
    question: { value: [picture] },
    strokes: {
      applied_powerups: { [DrawingItems]: { v: true } },
      drawing_items: { s: { i: { _id: "s", type: "path" } } },
    },
  });
  await zib("b").setIsCardItem(true);
  // The value is made an item at position 0, so the first child is the former value and not
  // strokes or b.
  const [answer] = zib("question").childrenZibLazy();
  // With the source of the drawing removed, the check below passes only if the answer has a
  // drawing of its own.
  await zib("strokes").remove(RemoveReason.TEST);
  expect(await answer!.getAllAliveDrawingItems()).toMatchObject([{ _id: "s" }]);
});

test("one option of a multiple-choice card is always right", async () => {
  const zib = await openOutline("p\n  a\n  b", { a: item(), b: item() });
  await zib("b").setIsMultipleChoiceCardItem(true);
  // Making b an option makes its sibling a one too, since both are items of the same card.
  expect(zib("a").getIsMultiChoiceCardItem()).toBe(true);
  const setCorrect = (id: string, isCorrect: boolean) =>
    zib(id).setIsMultipleChoiceCorrectAnswerCardItem(isCorrect, { skipDefaultCorrect: true });
  expect(await setCorrect("a", true)).toBe(true);
  // a is the only right option here, so switching it off is refused and gives false. Once b is
  // right as well, the same call gives true and a ends up wrong.
  expect(await setCorrect("a", false)).toBe(false);
  expect(await setCorrect("b", true)).toBe(true);
  expect(await setCorrect("a", false)).toBe(true);
  expect(["a", "b"].map((id) => zib(id).getIsCorrectMultipleChoiceAnswerCardItem())).toEqual([false, true]);
});

test("a cloze is switched off once, however often it is asked for", async () => {
  const zib = (await openOutline("a", { a: { disabled_cloze_ids: ["x"] } }))("a");
  await zib.setClozeIdEnabled("c", false);
  await zib.setClozeIdEnabled("c", false);
  // The second call must not add c again, and x, which was off from the start, has to stay in the
  // list.
  expect(zib.disabled_cloze_ids).toEqual(["c", "x"]);
  await zib.setClozeIdEnabled("c", true);
  expect([zib.isCardTypeEnabledAndZibEnabled("c"), zib.isCardTypeEnabledAndZibEnabled("x")]).toEqual([true, false]);
});

test("columns shown with the cards of a tag or of a column leave it what it is", async () => {
  const slot = () => ({ applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } });
  const zib = await openOutline("tag\n  p\n  q", { p: slot(), q: slot() });
  // tag is no property and p is one, so both kinds of holder are covered.
  for (const id of ["tag", "p"]) {
    await zib(id).setExtraSlotsOnCard("front", [zib("q")]);
    await zib(id).setExtraSlotsOnCard("back", [zib("p"), zib("q")]);
    const shown = (["front", "back"] as const).map((side) => idsOf(zib(id).getExtraSlotsOnCardAsyncReactive(side)));
    // q is set for both sides but expected on the front only, so the back shows p alone. The last
    // value checks that tag has not become a property by being given columns.
    expect([shown, zib(id).getIsSlot()]).toEqual([[["q"], ["p"]], id === "p"]);
  }
});
