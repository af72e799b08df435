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
  const { lineAi, pastedQuestions } = await import("../line/needs.ts");
  const { checkIfPastedTextIsFlashcards } = await import("./pasted_flashcards.ts");
  const asked: { text: string; answer(output: string): void }[] = [];
  provide(lineAi, {
    // With AI switched on for everything, only the private parent can hold a prompt back.
    enableAIFeatures: () => true,
    runPrompt: ({ args }) =>
      new Promise((resolve) =>
        asked.push({
          text: String(args.text),
          answer: (output) => resolve({ output, wasCut: false, fromCache: false }),
        }),
      ),
  });
  const offered: string[] = [];
  provide(pastedQuestions, { offerCards: ([line]) => offered.push(String(line?.key)) });
  const check = (text: string, parent: { _id: string }) =>
    checkIfPastedTextIsFlashcards({ text, lines: [{ key: [text], children: [] }], parentId: parent._id });
  const [open, secret] = [await createZib(), await createZib()];
  await secret.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  // The mark is on the parent, not on the note pasted into. Nobody answers at this point, so a
  // prompt sent for this paste would leave the await hanging.
  await check("secret", await createChildZib(secret));
  // Both checks run up to their prompt before either is answered, so `asked` is already filled on
  // the next line. 301 characters are one more than is sent.
  const checks = ["a".repeat(301), "b"].map((text) => check(text, open));
  expect(asked.map(({ text }) => text)).toEqual(["a".repeat(300), "b"]);
  // The pastes are numbered 1 for the private one, 2 for the long text and 3 for "b". A YES among
  // other words is enough for 3, while the plain YES for 2 comes when `lastPaste` is already 3 and
  // offers nothing.
  asked[1].answer("I think YES");
  asked[0].answer("YES");
  await Promise.all(checks);
  expect(offered).toEqual(["b"]);
});
