/*
 * Checks what withUnheardAnswers keeps when a card's own state meets one from elsewhere. Rows give
 * short histories as numbers, which become entries with those dates, and a row without a merged
 * result expects undefined: what was received can stand as it is.
 */
import { expect, test } from "vitest";
import { M_CREATION_OR_LAST_UNDELETE_TIME } from "#client/records/document_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { withUnheardAnswers } from "./unheard_answers.ts";

/**
 * One day ahead. Entries later than the present are not counted as missing, so this one is not
 * added to the received history.
 */
const later = Date.now() + 86_400_000;
/**
 * Without a third state the received changes also serve as the other card, so both lack a creation
 * time and neither counts as made anew.
 */
const keptOf = (own: ChangeSet, received: ChangeSet, other = received) =>
  withUnheardAnswers({ _id: "card", ...own }, received, { _id: "card", ...other });

test.each<[string, own: unknown[], received: unknown[], merged?: unknown[]]>([
  ["both have answers that the other lacks", [1, 2], [1, 3], [1, 2, 3]],
  ["the other has gone on", [1], [1, 2]],
  ["the other has taken an answer back", [1, 2], [1]],
  ["times that an upgrade has made numbers", [new Date(1).toJSON(), new Date(2).toJSON()], [1, 2, 3]],
  ["an answer was moved because the clock was set back", [later], [1, 2]],
])("what is kept of a history when another comes: %s", (_case, own, received, merged) => {
  const historyOf = (dates: unknown[]) => dates.map((date) => ({ date }));
  const kept = keptOf({ h: historyOf(own) }, { h: historyOf(received) });
  expect(kept).toEqual(merged && { h: historyOf(merged) });
});

// The second number is regradedAt, and the higher one wins for the same date: with 9 here and 8
// there, the entry with 9 is written back.
test.each<
  [string, own: [number, regradedAt?: number][], received: [number, regradedAt?: number][], merged?: unknown[]]
>([
  ["here, before the other went on", [[1, 9]], [[1], [2]], [[1, 9], [2]]],
  ["there, after this one went on", [[1], [2]], [[1, 9]], [[1, 9], [2]]],
  ["on both", [[1, 9]], [[1, 8]], [[1, 9]]],
  ["there, and this one had nothing new", [[1]], [[1, 9]], undefined],
])("an answer keeps the grade that it was given last: %s", (_case, own, received, merged) => {
  const historyOf = (answers: unknown) => (answers as number[][]).map(([date, regradedAt]) => ({ date, regradedAt }));
  const kept = keptOf({ h: historyOf(own) }, { h: historyOf(received) });
  expect(kept).toEqual(merged && { h: historyOf(merged) });
});

const historyOf = (dates: number[]) => dates.map((date) => ({ date }));

// In the third row 2 and 3 are both missing from what comes in, but 2 is in its takenBack, so 3
// alone is added to [1]. In the last row the empty takenBack replaces the own one, and 2 may
// return.
test.each<[string, own: object, received: object, merged?: number[]]>([
  ["here, before the other went on", { h: [1], takenBack: [2] }, { h: [1, 2, 3] }, [1, 3]],
  ["there, after this one went on", { h: [1, 2, 3] }, { takenBack: [2] }, [1, 3]],
  ["there, and this one went on before", { h: [1, 2, 3] }, { h: [1], takenBack: [2] }, [1, 3]],
  ["there, and nobody went on", { h: [1, 2] }, { h: [1], takenBack: [2] }],
  ["there, and given again", { h: [1], takenBack: [2] }, { h: [1, 2], takenBack: [] }],
])("an answer that was taken back stays so, and no other is lost: %s", (_case, own, received, merged) => {
  // A state without h leaves the history out of the change, and the card's own history is then
  // taken as the stored one.
  const withHistory = ({ h, ...card }: { h?: number[] }) => ({ ...card, ...(h && { h: historyOf(h) }) });
  const kept = keptOf(withHistory(own), withHistory(received));
  expect(kept).toEqual(merged && { h: historyOf(merged) });
});

// An empty history would otherwise look like answers taken back or not yet given. Differing
// creation times, 9 against none or 1, make the answers of both sides count.
test.each<[string, own: ChangeSet, received: ChangeSet, other?: ChangeSet]>([
  ["there", { h: historyOf([1, 2]) }, { h: [], [M_CREATION_OR_LAST_UNDELETE_TIME]: 9 }],
  [
    "here",
    { h: [], [M_CREATION_OR_LAST_UNDELETE_TIME]: 9 },
    {},
    { h: historyOf([1, 2]), [M_CREATION_OR_LAST_UNDELETE_TIME]: 1 },
  ],
])("a card that was made anew %s, where its answers were not known, has them all the same", (_where, ...states) => {
  expect(keptOf(...states)).toEqual({ h: historyOf([1, 2]) });
});
