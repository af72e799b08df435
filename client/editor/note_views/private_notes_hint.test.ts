/*
 * Counts the private notes that go along with "letter" while its portal shows more and more of
 * other notes.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { countPrivateNotes } from "./private_notes_hint.tsx";

test("private lines that a portal shows go along with a document, closed ones don't", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("letter\n  own\n  portal\nclient\n  hour\n    doubts\n      drinks\ndiary\n  dream", {
    portal: { [ZibFieldKeys.KEY]: [], [ZibFieldKeys.TYPE]: ZibType.PORTAL },
  });
  for (const id of ["own", "doubts", "diary"]) await zib(id).setIsPrivate(true);
  await zib("hour").addToPortal("portal");
  // Only "own" counts: "doubts" lies in "hour", which is still closed in the portal.
  expect(await countPrivateNotes(zib("letter"))).toBe(1);
  await zib("dream").addToPortal("portal");
  // "dream" is private through "diary", which the portal doesn't show.
  expect(await countPrivateNotes(zib("letter"))).toBe(2);
  for (const id of ["hour", "doubts"]) await zib(id).portalContext("portal").setIsCollapsed(false);
  // "doubts" is now in view; "drinks" below it adds nothing.
  expect(await countPrivateNotes(zib("letter"))).toBe(3);
});
