import { beforeEach, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { conceptNamesInNotes } from "./note_concepts.ts";

beforeEach(() => registerBuiltInPowerups([]));

test("a model gets the names of concepts, each once, and none that is private", async () => {
  const concept = (name: string) => ({ [ZibFieldKeys.KEY]: [name], [ZibFieldKeys.TYPE]: ZibType.CONCEPT });
  const secret = { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } };
  const zib = await openOutline(["pdf", " pump", " line", "  again", " diary", "  friend"].join("\n"), {
    pump: concept("Pump"),
    again: concept("pump "),
    diary: secret,
    friend: concept("Ann"),
  });
  expect(await conceptNamesInNotes(zib("pdf"))).toEqual(["Pump"]);
});
