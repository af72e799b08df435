import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("AI gets the start of a paste, never of a private one, and only its answer to the latest counts", async () => {
  await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { createChildZib, createZib } = await import("#client/model/zib/new_zib.ts");
  const { FastSession } = await import("#client/settings/fast_session.ts");
  const { lineAi } = await import("../line/needs.ts");
  const { checkIfPastedTextIsFlashcards } = await import("./pasted_flashcards.ts");
  const asked: { text: string; answer(output: string): void }[] = [];
  provide(lineAi, {
    enableAIFeatures: () => true,
    runPrompt: ({ args }) =>
      new Promise((resolve) =>
        asked.push({
          text: String(args.text),
          answer: (output) => resolve({ output, wasCut: false, fromCache: false }),
        }),
      ),
  });
  const [open, secret] = [await createZib(), await createZib()];
  await secret.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  await checkIfPastedTextIsFlashcards("secret", (await createChildZib(secret))._id);
  const checks = ["a".repeat(301), "b"].map((text) => checkIfPastedTextIsFlashcards(text, open._id));
  expect(asked.map(({ text }) => text)).toEqual(["a".repeat(300), "b"]);
  asked[1].answer("I think YES");
  asked[0].answer("no");
  await Promise.all(checks);
  expect(FastSession.showQuestionAnswerPairsTooltip.getNonReactive()).toBe(true);
});
