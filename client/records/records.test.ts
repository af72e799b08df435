/*
 * Guards the codes that stored data relies on: within each group no two names may share a value,
 * and a removal reason must be recovered from its stored form, whatever endings follow it.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "./builtin_powerups.ts";
import { SyncFieldKeys } from "./document_fields.ts";
import { baseRemoveReason, RemoveReason } from "./remove_reason.ts";
import { RichTextElementKind, RichTextMark } from "./rich_text.ts";
import { LazyCacheFields, ZibFieldKeys } from "./zib_fields.ts";

// Spreading the three tables into one object first makes a field name that several of them list
// count once.
test.each([
  ["fields of a Zib", [...Object.values({ ...SyncFieldKeys, ...ZibFieldKeys, ...LazyCacheFields }), "_id", "owner"]],
  ["element kinds", Object.values(RichTextElementKind)],
  // Marks stand beside the other fields of an element.
  ["fields of an element", [...Object.values(RichTextMark), "i", "text", "url", "_id", "aliasId", "pin", "language"]],
  ["removal reasons", Object.values(RemoveReason)],
  ["powerup codes", Object.values(BuiltInPowerupCode)],
])("no two %s share a stored code", (_, codes) => {
  // Keeps each code that already occurred earlier, so a, b, a leaves a, and a failure names the
  // repeated codes.
  expect(codes.filter((code, i) => codes.indexOf(code) !== i)).toEqual([]);
});

test.each([
  [`${RemoveReason.DeleteDocument}--recurse2`, RemoveReason.DeleteDocument],
  [`${RemoveReason.TEMP}--recurse1--recurse2`, RemoveReason.TEMP],
  ["somethingElse--recurse2", "unknown"],
])("%s was removed for %s", (stored, base) => {
  expect(baseRemoveReason(stored)).toBe(base);
});
