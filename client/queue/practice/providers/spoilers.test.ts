/*
 * A table of cases checks whether one seen card gives away another. Each case builds a bare note
 * and a single seen card and passes both straight to the pure functions, so the stored setting
 * plays no part.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { latestSpoilerTime, spoilerPatternsOf } from "./spoilers.ts";

const descriptor = { getType: () => ZibType.DESCRIPTOR };
const hidesAll = { hide_all_test_one: true };
const picture = { key: [{ i: "i", url: "map.png", blocks: [{ cId: "1" }, { cId: "2" }] }] };

// The columns after the title are fields laid over the note, the type of the card asked about, the
// seen card as "note.type", its age in minutes, and the expected answer. 31 lies just beyond the
// limit of 30, and -1440 is a day ahead.
test.each<[string, object, string, string, number, boolean]>([
  ["one direction by the other", {}, "b", "note.f", 1, true],
  ["not by itself", {}, "f", "note.f", 1, false],
  ["not after a while", {}, "b", "note.f", 31, false],
  ["not by what was seen before the clock was set back", {}, "b", "note.f", -1440, false],
  ["a cloze by another", {}, "1", "note.2", 1, true],
  ["not where all clozes are hidden", hidesAll, "1", "note.2", 1, false],
  ["there by the whole line", hidesAll, "1", "note.f", 1, true],
  ["not an area of a picture", picture, "1", "note.2", 1, false],
  ["a descriptor backwards by the line above it", descriptor, "b", "parent.b", 1, true],
  ["no other line by that", {}, "b", "parent.b", 1, false],
])("given away: %s", (_, fields, cardType, seen, minutesAgo, isSpoiled) => {
  // The fields come last, so a case can replace the plain getType.
  const q = { _id: "note", parent: "parent", getType() {}, hasPowerup: () => false, ...fields } as unknown as ZibObject;
  const [zibId, seenType] = seen.split(".") as [string, string];
  const seenCard = { cardIdentifierTuple: { zibId, cardType: seenType }, timestamp: Date.now() - minutesAgo * 60_000 };
  expect(latestSpoilerTime(spoilerPatternsOf({ cardType, q }), [seenCard]) !== undefined).toBe(isSpoiled);
});
