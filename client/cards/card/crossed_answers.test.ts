/*
 * Plays the writes of two windows to one card against settleCrossedAnswers and checks which
 * histories it sends back. It remembers fresh answers by card between calls, so the writes within
 * a test must be awaited in this order.
 */
import { expect, test } from "vitest";
import { CardFieldKeys } from "#client/records/card_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { Card } from "./card_object.ts";
import { settleCrossedAnswers } from "./crossed_answers.ts";

const { HISTORY } = CardFieldKeys;
/**
 * Finding no card keeps historyMerged from being dispatched; the tests look at the returned
 * changes alone.
 */
const collection = { findOneAsync: async () => undefined } as unknown as ClientCollection<Card>;
/** A half for one that was given anew. */
const answer = (date: number) => ({ date: Math.floor(date), score: date % 1 ? 2 : 1 });

/** What the heavy worker is told, and what it had. */
const write = (clientId: string, before: number[], after: number[]) =>
  settleCrossedAnswers(collection, {
    clientId,
    whole: [],
    removed: [],
    changed: [{ _id: "card", set: { [HISTORY]: after.map(answer) } }],
    before: new Map([["card", { [HISTORY]: before.map(answer) }]]),
  });

test("of two windows that answer a card at once neither takes away the other's answer, but its own may be taken back", async () => {
  expect(await write("one", [1], [1, 2])).toEqual([]);
  // The stored history held 2 from window "one", and this write lacks it, so 2 is put back beside
  // 3.
  expect(await write("other", [1, 2], [1, 3])).toEqual([{ _id: "card", set: { [HISTORY]: [1, 2, 3].map(answer) } }]);
  expect(await write("one", [1, 2, 3], [1, 3])).toEqual([]);
});

test("an answer that was given anew does not come back as it was before", async () => {
  expect(await write("one", [], [7])).toEqual([]);
  expect(await write("one", [7], [7.5])).toEqual([]);
  // 7.5 stands for date 7 with score 2. The stale 7 has the same date and was not in the stored
  // history, so it gives way.
  expect(await write("other", [7.5], [7, 8])).toEqual([{ _id: "card", set: { [HISTORY]: [7.5, 8].map(answer) } }]);
});
