/*
 * Checks grouping removals by day and minute under a search, and choosing what an event brings
 * back. Both calls pass a scope that accepts everything, so the results depend on the records
 * alone.
 */
import { expect, test } from "vitest";
import { ZibType } from "#client/records/stored_codes.ts";
import type { DeletedZib } from "./deleted_zibs.ts";
import { groupZibByDeletedDate, zibsToRestore } from "./trash_events.ts";

/**
 * Month 2 is March, in local time. "first" and "second", at 12:01:00 and 12:01:59, share one
 * event; "later", at 12:02:00, begins another.
 */
const at = (day: number, minute: number, second = 0) => new Date(2026, 2, day, 12, minute, second).getTime();
const zibs = [
  { _id: "old", key: ["Cell"], u: at(8, 0) },
  { _id: "first", key: ["wall"], deletedAt: at(9, 1) },
  { _id: "second", key: ["x"], value: ["a CELL"], deletedAt: at(9, 1, 59) },
  { _id: "later", key: ["Müller’s café"], deletedAt: at(9, 2) },
  { _id: "empty", key: [], deletedAt: at(10, 0) },
] as DeletedZib[];

// Without a search all five match, yet 10 March is missing, as its only record has no content.
test.each([
  ["", { "2026-03-09": [["later"], ["first", "second"]], "2026-03-08": [["old"]] }],
  ["muller's cafe", { "2026-03-09": [["later"]] }],
  ["cEll", { "2026-03-09": [["second"]], "2026-03-08": [["old"]] }],
])("events with something to see, the newest first, searching for '%s'", (searchQuery, expected) => {
  const days = groupZibByDeletedDate(zibs, { searchQuery, scope: () => true });
  const found = days.map(({ day, events }) => [day, events.map(({ matching }) => matching.map(({ _id }) => _id))]);
  expect(found).toEqual(Object.entries(expected));
});

test("an empty line comes back only if it went with its document", () => {
  const deleted = [
    { _id: "document", key: ["Cell"], deletionReason: "documentMenu.deleteDocument" },
    { _id: "gap", key: [], deletionReason: "documentMenu.deleteDocument--recurse2" },
    { _id: "replaced by a paste", key: [], deletionReason: "editorRemove" },
    { _id: "portal", key: [], type: ZibType.PORTAL, deletionReason: "editorRemove" },
  ] as DeletedZib[];
  // "gap" stays for the ending of its reason, "portal" for its type; the pasted-over line has
  // neither.
  const restored = zibsToRestore({ time: 0, zibs: deleted, matching: deleted }, () => true);
  expect(restored.map(({ _id }) => _id)).toEqual(["document", "gap", "portal"]);
});
