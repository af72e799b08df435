/*
 * Moves one document out of a private folder and another into it, and looks at the privacy and at
 * the question that follows.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { removalDialogs } from "#client/model/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { moveDocument } from "./move_document.ts";

beforeAll(() => registerBuiltInPowerups([]));

test("a document that is dragged out of a private folder stays private, and one that comes in asks whether others may go on reading it", async () => {
  const unsharingQuestion = vi.fn(async () => undefined);
  // Only the question is replaced, by a spy that answers nothing; the other dialogs stay as
  // provided.
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion });
  const zib = await openOutline("folder\n  inside\nopen", {
    folder: { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  // moveDocument takes its collection from the current knowledge base, so this must be the owner
  // of the outline.
  setCurrentKnowledgeBaseId(zib("folder").owner);
  await moveDocument("inside", { row: 0, isInto: false, depth: 0 }, { sections: [], documentIds: [] });
  expect([zib("inside").parent, zib("inside").getHasAncestorWithPrivatePowerup()]).toEqual([null, true]);
  expect(unsharingQuestion).not.toHaveBeenCalled();

  // The spy is not reset in between, so exactly once covers both moves.
  await moveDocument("open", { folderId: "folder", row: 0, isInto: true, depth: 1 }, { sections: [], documentIds: [] });
  expect(unsharingQuestion).toHaveBeenCalledExactlyOnceWith([zib("open")]);
});
