/*
 * Checks how the stored covers of a picture become areas, and which of them a card then shows. One
 * image with three old blocks runs through nearly all the tests: its areas are computed once and
 * are stored again in newer forms, so that each form can be held against the same places.
 */
import { expect, test } from "vitest";
import type { ImageElement } from "#client/records/rich_text.ts";
import { areasOfImage, asSeenPart, boundsOfImage, coversFor, coversOfCard, measuredDrawing } from "./areas.ts";

/**
 * The blocks hold fractions of the image: x is 0, 0.25 and 0.5, which gives 0, 100 and 200 at a
 * width of 400.
 */
const image = {
  i: "i",
  url: "eye.png",
  width: 400,
  height: 200,
  blocks: ["a", "b", "c"].map((cId, i) => ({
    cId,
    x: 0.25 * i,
    y: 0.5,
    width: 0.1,
    height: 0.1,
    label: `word ${cId}`,
  })),
} as unknown as ImageElement;
const areas = areasOfImage(image);
/**
 * Writes covers as one line, such as "b shown: word b". The blocks have no front label, so an
 * asked cover stands without a text.
 */
const looks = (practice: Partial<Parameters<typeof coversFor>[1]>) =>
  coversFor(areas, { clozeId: "b", isRevealed: false, hidesOthers: false, ...practice })
    .map(({ area, look, label }) => `${area.occlusionCard!.cId} ${look}${label ? `: ${label}` : ""}`)
    .join(", ");

test("covers of old images stand where they were", () => {
  expect(boundsOfImage(image)).toEqual({ type: "fixed", width: 400, height: 200 });
  expect(areas.map(({ x, y, width, height }) => [x, y, width, height])).toEqual([
    [0, 100, 40, 20],
    [100, 100, 40, 20],
    [200, 100, 40, 20],
  ]);
});

test.each([
  ["the oldest", image, [400, 0.25]],
  ["those of an older form", { ...image, drawing: { items: areas } }, [100, 0.25]],
  ["those without a measure", { ...image, drawingData: { items: areas } }, [100, 0.25]],
])("in the editor, which shows the image in its own size, %s lie on the same words", (_, old, place) => {
  // The oldest blocks have no measure and take the size given here: 0.25 of 1600 is 400. The other
  // two already hold x 100, measured in the image's 400. The share of the width is 0.25 in all
  // three.
  const { items, bounds } = measuredDrawing(old as ImageElement, { width: 1600, height: 800 });
  const x = (items[1] as { x?: number }).x!;
  expect([x, x / bounds.width]).toEqual(place);
});

test("others get no labels of covers that lie on a part which was cut off", () => {
  // The seen part runs from x 80 to 180. Only the cover at 100 to 140 meets it, and its new place
  // is 100 - 80 = 20.
  const bounds = { type: "fixed", width: 400, height: 200, crop: { x: 80, y: 0, width: 100, height: 200 } } as const;
  const seen = asSeenPart({ ...image, drawingData: { items: areas, bounds } } as unknown as ImageElement);
  expect(areasOfImage(seen).map(({ x, occlusionCard }) => [x, occlusionCard!.label])).toEqual([[20, "word b"]]);
  expect(JSON.stringify(seen)).not.toContain("word a");
});

test("what the area around the asked one says counts more than the note", () => {
  const around = {
    _id: "d",
    type: "viewable_occlusion_area",
    x: 0,
    y: 0,
    width: 400,
    height: 200,
    hideAllTestOne: true,
  };
  // The surrounding area has no card of its own, so it is not counted among the covers.
  const surrounded = {
    ...image,
    drawingData: { items: [around, ...areas], bounds: boundsOfImage(image) },
  } as ImageElement;
  // The card says not to hide others, which alone would give one cover. The setting around it
  // makes it three: b asked, a and c hidden.
  expect(coversOfCard({ image: surrounded, clozeId: "b", isRevealed: false, hidesOthers: false })).toHaveLength(3);
});

// In the last row b has index 1 in the order: a comes before it and is open, c comes after it and
// is hidden, whatever hidesOthers says.
test.each([
  ["only what it asks for", {}, "b asked"],
  ["all others too", { hidesOthers: true }, "a hidden, b asked, c hidden"],
  ["all others with the answer too", { hidesOthers: true, isRevealed: true }, "a hidden, b shown: word b, c hidden"],
  ["in order what is still to come", { order: ["a", "b", "c"], isRevealed: true }, "b shown: word b, c hidden"],
])("a card covers %s", (_, practice, covers) => expect(looks(practice)).toBe(covers));
