/*
 * A wait ends with true once one of its cards is set, and with false when its time runs out.
 */
import { expect, test } from "vitest";
import { RenderedNativeCard } from "./rendered_card.ts";

test("whoever waits for a card hears of it once, and not for ever", async () => {
  const rendered = new RenderedNativeCard();
  const waiting = rendered.waitForRenderedNativeCard(["a", "b"]);
  const inVain = rendered.waitForRenderedNativeCard(["c"], 5);
  rendered.setRenderedNativeCardId("b");
  expect(await Promise.all([waiting, inVain])).toEqual([true, false]);
  // Returns at once because "b" is already current.
  await rendered.waitUntilNativeCardRendered("b");
});
