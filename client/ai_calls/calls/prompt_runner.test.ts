/*
 * Starts a prompt call where no backend is set up and checks that it rejects, that the
 * `ai-disabled` handler gets the reason, and that `fetch` is never called.
 */
import { expect, test, vi } from "vitest";
import { runAIPromptCallAsync } from "./prompt_runner.ts";

test("without a backend nothing is sent, and who asks all the same hears why", async () => {
  const [send, tell] = [vi.spyOn(globalThis, "fetch"), vi.fn()];
  const call = { promptName: "grade_answer", promptVersion: 1, args: {}, about: "no note" as const };
  await expect(runAIPromptCallAsync({ ...call, errorHandlers: { "ai-disabled": tell } })).rejects.toBeDefined();
  expect(tell.mock.lastCall?.[0].error).toBe("This needs a server, and none is set up.");
  expect(send).not.toHaveBeenCalled();
});
