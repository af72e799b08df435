import { beforeAll, expect, test, vi } from "vitest";
import { removalDialogs } from "#client/model/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { choose } from "./omnibar_choices.ts";

beforeAll(() => registerBuiltInPowerups([]));

test("notes that are moved into something private ask whether others may go on reading them", async () => {
  const unsharingQuestion = vi.fn(async () => undefined);
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion });
  const zib = await openOutline("private\n  place\n  inside\nopen\nother", {
    private: { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  setCurrentKnowledgeBaseId(zib("private").owner);
  const move = (zibIds: string[], zibId: string) =>
    choose({ type: "zib", zibId } as Parameters<typeof choose>[0], { kind: "move", zibIds }, {});
  await move(["open"], "other");
  expect([zib("open").parent, unsharingQuestion.mock.calls]).toEqual(["other", []]);
  await move(["inside", "other"], "place");
  expect([zib("inside").parent, zib("other").parent]).toEqual(["place", "place"]);
  expect(unsharingQuestion).toHaveBeenCalledExactlyOnceWith([zib("other")]);
});
