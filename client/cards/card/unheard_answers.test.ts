import { expect, test } from "vitest";
import { withUnheardAnswers } from "./unheard_answers.ts";

const later = Date.now() + 86_400_000;

test.each<[string, own: unknown[], received: unknown[], merged?: unknown[]]>([
  ["both have answers that the other lacks", [1, 2], [1, 3], [1, 2, 3]],
  ["the other has gone on", [1], [1, 2]],
  ["the other has taken an answer back", [1, 2], [1]],
  ["times that an upgrade has made numbers", [new Date(1).toJSON(), new Date(2).toJSON()], [1, 2, 3]],
  ["an answer was moved because the clock was set back", [later], [1, 2]],
])("what is kept of a history when another comes: %s", (_case, own, received, merged) => {
  const historyOf = (dates: unknown[]) => dates.map((date) => ({ date }));
  const kept = withUnheardAnswers({ _id: "card", h: historyOf(own) }, { h: historyOf(received) });
  expect(kept).toEqual(merged && { h: historyOf(merged) });
});
