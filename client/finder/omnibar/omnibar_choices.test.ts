/*
 * Runs choose with move requests on small outlines and checks what follows the move itself: the
 * question about sharing, and the message that offers to clear the frame left behind. Both tests
 * replace or spy on the outward side, the dialog or the toast, and read the parents of the notes
 * to see where they went.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { removalDialogs } from "#client/model/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { provide } from "#libs/shared/service.ts";
import { choose } from "./omnibar_choices.ts";

beforeAll(() => registerBuiltInPowerups([]));

test("notes that are moved into something private ask whether others may go on reading them", async () => {
  const unsharingQuestion = vi.fn(async () => undefined);
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion });
  const zib = await openOutline("private\n  place\n  inside\nopen\nother", {
    private: { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  // The move looks up its notes in the current knowledge base, so this has to be set before the
  // first choice.
  setCurrentKnowledgeBaseId(zib("private").owner);
  const move = (zibIds: string[], zibId: string) =>
    choose({ type: "zib", zibId } as Parameters<typeof choose>[0], { kind: "move", zibIds }, {});
  await move(["open"], "other");
  expect([zib("open").parent, unsharingQuestion.mock.calls]).toEqual(["other", []]);
  // "inside" already stands below the private note, so the question is expected for "other" alone.
  await move(["inside", "other"], "place");
  expect([zib("inside").parent, zib("other").parent]).toEqual(["place", "place"]);
  expect(unsharingQuestion).toHaveBeenCalledExactlyOnceWith([zib("other")]);
});

test("what is moved to another page can be taken out of the frame that goes on showing it, and nothing else with it", async () => {
  const zib = await openOutline("doc\n  a\n  b\nother\n  c");
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const say = vi.spyOn(toast, "info");
  const move = (zibIds: string[], zibId: string) =>
    choose({ type: "zib", zibId } as Parameters<typeof choose>[0], { kind: "move", zibIds, portalId: "doc" }, {});
  // Both notes stay within "doc" here, and no message is expected.
  await move(["b"], "a");
  expect(say).not.toHaveBeenCalled();
  await move(["b"], "other");
  const [frame] = await zib("b").directlyIncludedPortalsInAsync();
  // A line that was not part of the move has to survive the removal.
  await zib("c").addToPortal(frame!._id, { placeAmongItems: true });
  // The action starts the removal without returning its promise, which is why the next line polls.
  say.mock.lastCall![1]!.action!.run();
  await expect.poll(() => frame!.directlyIncludedZibIds()).toEqual(["c"]);
  expect(zib("b").parent).toBe("other");
  say.mockRestore();
});
