/*
 * Runs a line's strokes, covered images and recordings through their whole life: written, copied,
 * trashed, converted and read back. Each test opens an outline from indented text, with stored
 * fields given by the line's name, changes it through methods of the Zib or the functions for
 * pictures, and then compares what is stored. Helpers build the smallest elements that those
 * functions accept. Two tests put a service of their own in place of the default, for stored files
 * and for open lines.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { provide } from "#libs/shared/service.ts";
import { openLines } from "../lines/needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { ownLinkedDrawings, ownPicture, readLinkedDrawing, saveLinkedDrawing } from "./linked_drawings.ts";
import { storedFiles } from "./needs.ts";
import { changePicture, type Picture, placeOfImage, placeOfOcclusion, placeOfPicture } from "./pictures.ts";

beforeEach(() => registerBuiltInPowerups([]));

/**
 * With no `occlusionCard` in `more`, an item is a plain stroke, which saving moves out of the text
 * onto a holder. With no `zIndex` either, it shows how unnumbered items are ordered.
 */
const stroke = (_id: string, more = {}) => ({ _id, type: "stroke", ...more });

test("a drawing: items that go lie in the trash until it is emptied, and equal ones are not written", async () => {
  const zib = await openOutline("doc\n  holder", { holder: { applied_powerups: { dr: { v: true } } } });
  // Two strings, the living ids and those in the trash. Strokes of the child count too, since it
  // holds a part of the same drawing.
  const ids = async () => {
    const [alive, deleted] = [await zib("doc").getAllAliveDrawingItems(), await zib("doc").getAllDeletedDrawingItems()];
    return [alive, deleted].map((items) => items.map(({ _id }) => _id).join(""));
  };
  await zib("doc")._innerSetDrawingItemsDirectly([stroke("a"), stroke("b")]);
  await zib("holder")._innerSetDrawingItemsDirectly([stroke("c"), stroke("d")]);
  // Leaving "b" out of the new list is what deletes it; no separate call is made.
  await zib("doc")._innerSetDrawingItemsDirectly([stroke("a")]);
  // With this option "d" skips the trash, so below it is in neither string while "b" is still in
  // the second.
  await zib("holder")._innerSetDrawingItemsDirectly([stroke("c")], { setToNullInsteadOfGraveyardTimestamp: true });
  expect(await ids()).toEqual(["ac", "b"]);
  await zib("doc").clearDrawingTrash();
  expect([await ids(), zib("doc").getNumDirectlyStoredDrawingItems()]).toEqual([["ac", ""], 1]);
  const listener = vi.fn();
  // Listening starts after the setup has written, so a call could come from nothing but the equal
  // stroke below.
  getZibCollection(zib("doc").owner).ReactiveStore.changes.addListener(listener);
  await zib("doc")._innerSetDrawingItemsDirectly([stroke("a")]);
  expect(listener).not.toHaveBeenCalled();
});

const image = (imgId: string): ImageElement => ({ i: RichTextElementKind.IMAGE, url: imgId, imgId });
/**
 * Without an address it is a place kept for a recording that is still to come.
 */
const audio = (url?: string) => ({ i: RichTextElementKind.AUDIO, url });

// A kept place wins even on the back of the line. Without one the recording is appended to the
// front, although the line has a back.
test.each([
  ["fills the place kept for it", { value: ["b", audio()] }, { key: ["a"], value: ["b", audio("x")] }],
  ["goes to the end of the front", { value: ["b"] }, { key: ["a", audio("x")], value: ["b"] }],
])("a recording %s", async (_, fields, after) => {
  const zib = (await openOutline("a", { a: fields as object }))("a");
  await zib.addOrReplaceInlineAudio("x");
  expect({ key: zib.key, value: zib.value }).toEqual(after);
});

test("a line that is nothing but a recording becomes a document, and stays where somebody names it", async () => {
  // The default knows no file names, and a recording without a stored file is no candidate for
  // conversion.
  provide(storedFiles, { nameOfUrl: (url) => `${url}.mp3` });
  // This reference is the one difference between the two lines: "a" disappears once converted,
  // while "b" has to stay as its target.
  const named = { key: [{ i: RichTextElementKind.ZIB, _id: "b" }] };
  const zib = await openOutline("doc\n  a\n  b\nelsewhere", {
    a: { key: [audio("x")] },
    b: { key: [audio("y")] },
    elsewhere: named,
  });
  const lineB = zib("b");
  const recording = await zib("a").convertInlineAudioToAudioRecording("x");
  expect([zib("a"), recording.getPowerupPropertyJSON("au", "a")]).toEqual([undefined, ["x.mp3"]]);
  await lineB.convertInlineAudioToAudioRecording("y");
  expect([zib("b")?.key, (await zib("doc").getSourcesAsync()).length]).toEqual([[], 2]);
  // The text of "b" is empty by now, so it is no longer a line with exactly one recording.
  await expect(lineB.convertInlineAudioToAudioRecording("y")).rejects.toThrow("audio-only");
});

test("a large drawing is spread over holders, where each stroke stays", async () => {
  const zib = await openOutline("doc");
  const strokes = Array.from({ length: 250 }, (_, i) => stroke(`s${i}`));
  const holders = () => [zib("doc"), ...zib("doc").childrenZibLazy()];
  await zib("doc").setDrawingItems__RUNS_IN_WORKER__(strokes);
  expect(holders().map((holder) => holder.getNumDirectlyStoredDrawingItems())).toEqual([100, 100, 50]);
  expect(zib("doc").docUpdated).toBeGreaterThan(0);

  await zib("doc").setDrawingItemDiffs__RUNS_IN_WORKER__({ changedItems: [stroke("new")], deletedItemIds: ["s150"] });
  // In the trash "s150" still counts, so the second holder remains at 100. The new stroke goes to
  // the last one: 50 + 1.
  expect(holders().map((holder) => holder.getNumDirectlyStoredDrawingItems())).toEqual([100, 100, 51]);
  expect(await zib("doc").getAllDeletedDrawingItems()).toMatchObject([{ _id: "s150" }]);
  await zib("doc").clearDrawingTrash();
  expect(holders()[1]!.drawing_items!.s150!.i).toBeNull();

  // The holders now have 100, 99 and 51 strokes. Filling them anew from the front would give 100,
  // 100 and 50 and move a stroke; no update at all shows that each is left where it lies.
  const updates = holders().map((holder) => vi.spyOn(holder, "update"));
  await zib("doc").setDrawingItems__RUNS_IN_WORKER__(await zib("doc").getAllAliveDrawingItems());
  expect(updates.flatMap(({ mock }) => mock.calls)).toEqual([]);
});

test("no holder of a drawing becomes larger than what the backend takes, however few strokes it has", async () => {
  const zib = await openOutline("doc");
  // Two of these make 600,000 characters, so size has to part them long before the number of
  // strokes would.
  const long = (id: string) => stroke(id, { path: "x".repeat(300_000) });
  const counts = () =>
    [zib("doc"), ...zib("doc").childrenZibLazy()].map((holder) => holder.getNumDirectlyStoredDrawingItems());
  // One at a time, so that the second call has to reckon with what the first has stored.
  for (const id of ["a", "b"]) {
    await zib("doc").setDrawingItemDiffs__RUNS_IN_WORKER__({ changedItems: [long(id)], deletedItemIds: [] });
  }
  expect(counts()).toEqual([1, 1]);
  // Three in one call must be parted among themselves too, not just from what is there: 2 + 3
  // holders.
  const changedItems = ["c", "d", "e"].map(long);
  await zib("doc").setDrawingItemDiffs__RUNS_IN_WORKER__({ changedItems, deletedItemIds: [] });
  expect(counts()).toEqual([1, 1, 1, 1, 1]);
});

test("occlusions on an image from a template are the user's, and the older ones are kept aside", async () => {
  const blocks = [{ cId: "old" }] as ImageElement["blocks"];
  const zib = await openOutline("copy", { copy: { key: [{ i: "i", url: "u", blocks }], template_source_id: "item" } });
  const drawingData = { items: [{ ...stroke("box"), occlusionCard: { cId: "new" } }] };
  await changePicture(zib("copy"), placeOfOcclusion(zib("copy"), "old")!, () => ({ drawingData }));
  // The image had no id and gets one with its first change. As it now has drawn items, `blocks`
  // moves to the backup.
  expect(zib("copy").key).toEqual([
    { i: "i", url: "u", imgId: expect.stringMatching(/^p_/), drawingData, legacyBlocksBackup: blocks },
  ]);
  expect(zib("copy").template_item_changed_after_creation).toBe(true);
});

test("a drawing that was copied with its words has strokes of its own, also once the first one is removed", async () => {
  const drawing = (imgId: string) => ({ i: RichTextElementKind.DRAWING, imgId, drawing: { items: [] } });
  const zib = await openOutline("doc\n  a\n  b", { a: { key: [drawing("x")] } });
  const [a, b] = [zib("a"), zib("b")];
  // Reads by position, because both copies in "b" have the id "x" and a search by id would find
  // the first one.
  const strokesOf = async (line: typeof a, at = 0) =>
    (await readLinkedDrawing(line.owner, line.key![at] as Picture)).map(({ _id }) => _id).join("");
  await saveLinkedDrawing(a, "x", { changedItems: [stroke("s"), stroke("t")], deletedItemIds: [] });
  // Both copies still name the holder below "a". Taking ownership writes a new holder under "b"
  // for each, telling them apart by how many pictures with the same id stand before.
  await b.update({ key: [...a.key!, ...a.key!] });
  await ownLinkedDrawings(b);
  await saveLinkedDrawing(b, "x", { changedItems: [], deletedItemIds: ["s"] });
  expect([await strokesOf(a), await strokesOf(b)]).toEqual(["st", "t"]);

  // The holder below "a" goes with its line, so a copy that still named it would lose its strokes
  // here.
  await a.remove("test");
  expect([zib("a"), await strokesOf(b), await strokesOf(b, 1)]).toEqual([undefined, "t", "st"]);
});

test("whoever draws among the strokes of a template has changed the line", async () => {
  const key = [{ i: RichTextElementKind.DRAWING, imgId: "x", drawing: { itemZibIds: ["axes"] } }];
  const line = { key, template_source_id: "item" } as object;
  const zib = await openOutline("copy\n  axes", { copy: line, axes: { applied_powerups: { dr: { v: true } } } });
  await saveLinkedDrawing(zib("copy"), "x", { changedItems: [stroke("curve")], deletedItemIds: [] });
  // The stroke fits on the holder that is there, so the text is not rewritten and `key` stays
  // equal. The mark must therefore be set by the save itself.
  expect(zib("copy")).toMatchObject({ key, template_item_changed_after_creation: true });
});

test("the oldest drawings, which stand in their text as a whole, can be drawn on", async () => {
  const state = { items: [stroke("old"), stroke("erased")], bounds: { type: "fixed", width: 300, height: 200 } };
  const key = [{ i: RichTextElementKind.DRAWING, imgId: "x", state }];
  const line = (await openOutline("a", { a: { key } as object }))("a");
  await ownLinkedDrawings(line);
  await saveLinkedDrawing(line, "x", { changedItems: [stroke("new")], deletedItemIds: ["erased"] });
  const drawing = line.key![0] as Picture;
  const items = await readLinkedDrawing(line.owner, drawing);
  expect(items.map(({ _id }) => _id).sort()).toEqual(["new", "old"]);
  // The text itself has become short.
  expect(drawing).toMatchObject({ drawing: { bounds: state.bounds, items: [] } });
  // Once `drawing` stands beside it, `changePicture` drops the old `state`.
  expect(drawing).not.toHaveProperty("state");
});

test("in old drawings, what has no number lies on what has one, also once somebody has drawn on them", async () => {
  const items = [stroke("late"), { ...stroke("early"), zIndex: 5 }];
  const key = [{ i: RichTextElementKind.DRAWING, imgId: "x", drawing: { items } }];
  const line = (await openOutline("a", { a: { key } as object }))("a");
  const orderOf = async () => {
    const shown = await readLinkedDrawing(line.owner, line.key![0] as Picture);
    return shown.sort((a, b) => Number(a.zIndex ?? 0) - Number(b.zIndex ?? 0)).map(({ _id }) => _id);
  };
  // The highest number is 5, so "late" is read as 6 and lies above "early".
  expect(await orderOf()).toEqual(["early", "late"]);
  await saveLinkedDrawing(line, "x", { changedItems: [{ ...stroke("new"), zIndex: 7 }], deletedItemIds: [] });
  // Saving writes that 6 down and marks the drawing as having today's order. Had "late" stayed
  // without a number, it would now count as lowest and come first.
  expect(await orderOf()).toEqual(["early", "late", "new"]);
});

test("a picture is changed where it stands by then", async () => {
  const key = [image("a"), image("b")];
  const line = (await openOutline("a", { a: { key } as object }))("a");
  const place = placeOfPicture(line, "b")!;
  const shown: RichText[] = [];
  const before = openLines();
  // Hands the change two texts that differ from the one in which the place was found at index 1.
  // With "typed" in front the picture is at 2; with the first image deleted it is at 0. Results
  // are collected and the line itself is not written.
  const rewrite = async (_: unknown, change: (text: { key: RichText }) => { key: RichText }) =>
    void shown.push(...["typed", ""].map((words) => change({ key: words ? [words, ...key] : [key[1]!] }).key));
  provide(openLines, { ...before, rewrite });
  await changePicture(line, place, () => ({ title: "changed" }));
  provide(openLines, before);
  const changed = { ...image("b"), title: "changed" };
  expect(shown).toEqual([["typed", image("a"), changed], [changed]]);
});

test("a covered picture that was copied within its line gets covers of its own", async () => {
  const covered = { ...image("a"), drawingData: { items: [{ ...stroke("box"), occlusionCard: { cId: "one" } }] } };
  const fields = { key: [covered, " ", covered], disabled_cloze_ids: ["one"] };
  const line = (await openOutline("a", { a: fields as object }))("a");
  // One equal picture stands before the wanted one, and the blank between them takes index 1.
  const place = placeOfImage(line, covered as ImageElement, 1)!;
  expect(place).toEqual({ field: "key", index: 2 });
  await ownPicture(line, place);
  const [first, , second] = line.key as (typeof covered)[];
  expect(first).toEqual(covered);
  expect(second!.imgId).not.toBe("a");
  const copiedId = second!.drawingData.items[0]!.occlusionCard.cId;
  expect(copiedId).not.toBe("one");
  // The cover of the copy is off like the one it came from: its new id is put in front, and "one"
  // stays for the first picture.
  expect(line.disabled_cloze_ids).toEqual([copiedId, "one"]);
});

// Both kinds are tried because images and drawings keep their strokes under different field names.
test.each([RichTextElementKind.IMAGE, RichTextElementKind.DRAWING])(
  "what is drawn on a picture (%s) that was copied within its line stays on the first one",
  async (i) => {
    const line = (await openOutline("a", { a: { key: [{ i, url: "u", imgId: "x" }] } as object }))("a");
    await saveLinkedDrawing(line, "x", { changedItems: [stroke("s"), stroke("t")], deletedItemIds: [] });
    const [picture] = line.key as Picture[];
    await line.update({ key: [picture!, " ", picture!] });
    // The copy gets a new id, yet both name one holder at first. The first picture is handled
    // first and moves to a new holder; after that the old one is no longer shared, and the copy
    // keeps it.
    await ownPicture(line, placeOfImage(line, picture!, 1)!);
    const copyId = (line.key![2] as Picture).imgId!;
    await saveLinkedDrawing(line, copyId, { changedItems: [stroke("new")], deletedItemIds: ["s"] });
    const drawn = await Promise.all([0, 2].map((at) => readLinkedDrawing(line.owner, line.key![at] as Picture)));
    expect(drawn.map((items) => items.map(({ _id }) => _id).sort())).toEqual([
      ["s", "t"],
      ["new", "t"],
    ]);
  },
);
