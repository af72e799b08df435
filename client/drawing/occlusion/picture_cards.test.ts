/*
 * Follows one picture through changes of order and new covers, checking after each step which
 * cards are on and how many count.
 */
import { expect, test } from "vitest";
import "#client/model/card_settings/enabled_cards.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { areasOfImage } from "./areas.ts";
import { PictureCards } from "./picture_cards.ts";

const cover = (cId: string) =>
  ({ _id: cId, type: "shape", x: 0, y: 0, width: 9, height: 9, occlusionCard: { cId } }) as unknown as DrawingItem;

test("a cover of a picture that is asked in order keeps the card that was turned on for it", async () => {
  const image = { i: "i", url: "a.png", imgId: "whole", drawingData: { items: [cover("a"), cover("b")] } };
  const zib = (await openOutline("line", { line: { key: [image] } as object }))("line");
  // A new instance each time, so that nothing remembered by an earlier one helps.
  const open = () => new PictureCards(zib, "whole", areasOfImage(zib.key![0] as never));
  const write = (cId: string) => open().write({ changedItems: [cover(cId)], deletedItemIds: [] } as never);
  const state = () => {
    const cards = open();
    return `${cards.order}, ${cards.count} cards, off: ${zib.disabled_cloze_ids?.toSorted().join(" ")}`;
  };
  await open().setOrder("sequence");
  await write("c");
  // The picture as a whole is the one card; c was new, so write turned it off.
  expect(state()).toBe("sequence, 1 cards, off: a b c");
  await zib.setClozeIdEnabled("b", true);
  await write("a");
  expect(state()).toBe("both, 2 cards, off: a c");
  await write("d");
  // The whole picture, b and d: under "both", a new cover keeps its card on.
  expect(state()).toBe("both, 3 cards, off: a c");
  await open().setOrder("random");
  expect(state()).toBe("random, 2 cards, off: a c");
  // One instance for both changes: it remembers that a and c were off, so only b and d come back.
  const cards = open();
  await cards.setOrder("sequence");
  expect(state()).toBe("sequence, 1 cards, off: a b c d");
  await cards.setOrder("random");
  expect(state()).toBe("random, 2 cards, off: a c");
});
