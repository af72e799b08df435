import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { moveDocument } from "./move_document.ts";

beforeAll(() => registerBuiltInPowerups([]));

test("a document that is dragged out of a private folder stays private", async () => {
  const zib = await openOutline("folder\n  inside", {
    folder: { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  setCurrentKnowledgeBaseId(zib("folder").owner);
  await moveDocument("inside", { row: 0, isInto: false, depth: 0 }, { sections: [], documentIds: [] });
  expect([zib("inside").parent, zib("inside").getHasAncestorWithPrivatePowerup()]).toEqual([null, true]);
});
