import { expect, test } from "vitest";
import type { DeletedZib } from "./deleted_zibs.ts";
import { groupZibByDeletedDate } from "./trash_events.ts";

const at = (day: number, minute: number, second = 0) => new Date(2026, 2, day, 12, minute, second).getTime();
const zibs = [
  { _id: "old", key: ["Cell"], u: at(8, 0) },
  { _id: "first", key: ["wall"], deletedAt: at(9, 1) },
  { _id: "second", key: ["x"], value: ["a CELL"], deletedAt: at(9, 1, 59) },
  { _id: "later", key: ["y"], deletedAt: at(9, 2) },
  { _id: "empty", key: [], deletedAt: at(10, 0) },
] as DeletedZib[];

test.each([
  ["", { "2026-03-09": [["later"], ["first", "second"]], "2026-03-08": [["old"]] }],
  ["cEll", { "2026-03-09": [["second"]], "2026-03-08": [["old"]] }],
])("events with something to see, the newest first, searching for '%s'", (searchQuery, expected) => {
  const days = groupZibByDeletedDate(zibs, { searchQuery, scope: () => true });
  const found = days.map(({ day, events }) => [day, events.map(({ matching }) => matching.map(({ _id }) => _id))]);
  expect(found).toEqual(Object.entries(expected));
});
