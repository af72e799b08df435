/*
 * Checks which concept names leave the notes of a source for a model. One small outline holds a
 * duplicate, a private branch and a reference into that branch, so a single expected list covers
 * all three cases.
 */
import { beforeEach, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { conceptNamesInNotes } from "./note_concepts.ts";

beforeEach(() => registerBuiltInPowerups([]));

test("a model gets the names of concepts, each once, and none that is private", async () => {
  const concept = (name: string) => ({ [ZibFieldKeys.KEY]: [name], [ZibFieldKeys.TYPE]: ZibType.CONCEPT });
  const secret = { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } };
  const reference = { i: RichTextElementKind.ZIB, _id: "friend" } as const;
  // Indentation makes the tree: "friend" lies below "diary" and is private through it, while
  // "gift" refers to it from outside.
  const zib = await openOutline(["pdf", " pump", " line", "  again", " gift", " diary", "  friend"].join("\n"), {
    pump: concept("Pump"),
    again: concept("pump "),
    gift: { ...concept(""), [ZibFieldKeys.KEY]: ["Gifts for ", reference] },
    diary: secret,
    friend: concept("Ann"),
  });
  // "pump " has the same key as "Pump", so the first spelling stays. "Ann" is missing both as a
  // concept and inside the name of "gift", which ends as "Gifts for".
  expect(await conceptNamesInNotes(zib("pdf"))).toEqual(["Pump", "Gifts for"]);
});
