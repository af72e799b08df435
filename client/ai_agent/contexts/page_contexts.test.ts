/*
 * Captures what the tutor would see, with real notes in a model opened on a test server. One test
 * makes a folder private and expects the context of a note inside it to vanish. The other follows
 * the words of an article from the open documents into the model's text and back out through a
 * citation, then repeats this with the phone chat in front and with the article made private.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  // Goes before the stop, so that the models close while their server still runs.
  await closeModels();
  await server.stop();
});

test("what a view shows of a document is not given once that stands in something private", async () => {
  await openModel(server);
  const { createZib, createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { registerAIAgentContextProvider } = await import("#client/ui/registries/agent_contexts.ts");
  const { captureAIAgentContextSnapshot } = await import("./page_contexts.ts");
  const folder = await createZib();
  const { _id: documentId } = await createChildZib(folder, { key: ["Diary"] });
  // The context names the child, while the powerup is later added to the folder: being inside must
  // be enough.
  registerAIAgentContextProvider("lesson", () => ({ type: "learn_summary", text: "A lesson", documentId }), 1);
  expect((await captureAIAgentContextSnapshot()).primary_context?.text).toBe("A lesson");
  await folder.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  expect((await captureAIAgentContextSnapshot()).primary_context).toBeNull();
});

test("of an article beside the notes the tutor gets the words, which it can cite, and knows that the notes are about it", async () => {
  await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { agentWindow, sourceWords } = await import("../needs.ts");
  const { AgentZibIds } = await import("../controller/agent_zib_ids.ts");
  const { Citations, findCitation } = await import("../controller/citations.ts");
  const { formatContextSnapshotForModel } = await import("./context_text.ts");
  const { captureAIAgentContextSnapshot } = await import("./page_contexts.ts");
  const article = await createZib(undefined, { key: ["Pumps"] });
  await article.addPowerupByCode(BuiltInPowerupCode.Link);
  const notes = await createZib(undefined, { key: ["On cells"] });
  await notes.setIsDocument(true);
  await notes.addSource(article);
  // The rest of the service is spread in, so only the open documents are replaced.
  provide(agentWindow, { ...agentWindow(), openDocumentIds: () => [notes._id, article._id] });
  provide(sourceWords, { ...sourceWords(), read: async () => "PAGE 2:\n\nSodium leaves the cell." });
  // Fresh citations and ids for each capture let the numbering start over, so sentence "1" can be
  // looked up every time.
  const capture = async () => {
    const citations = new Citations();
    const seen = await captureAIAgentContextSnapshot([], (pages) => citations.numberSentences(pages));
    return new AgentZibIds().mapZibIdsToAgentIds(formatContextSnapshotForModel(seen));
  };
  const modelText = await capture();
  // The notes come first and name themselves before their source, which makes the article number
  // 2.
  expect(modelText).toMatch(/WRITTEN FROM: Pumps <zib>\$2<\/zib> \(web_page\)/);
  const message = { id: "1", type: "user", displayText: "", modelText } as const;
  const cited = { documentNumber: "2", page: 2, sentence: "Sodium leaves the cell." };
  expect(findCitation([message], "1")).toMatchObject(cited);

  // On a phone the chat takes their place.
  const { leavePhoneChatSource, openAIChatFullScreenFromPhoneSource } = await import("../phone_source.ts");
  // Kept to reopen both documents after the phone part.
  const openDocumentIds = agentWindow().openDocumentIds;
  // Must run while the documents are still open; the list is emptied only afterwards.
  await openAIChatFullScreenFromPhoneSource();
  provide(agentWindow, { ...agentWindow(), openDocumentIds: () => [] });
  expect(findCitation([{ ...message, modelText: await capture() }], "1")).toMatchObject(cited);
  leavePhoneChatSource();
  provide(agentWindow, { ...agentWindow(), openDocumentIds });
  // The notes stay open, yet neither the name nor the words of their source may be left.
  await article.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  expect(await capture()).not.toMatch(/Sodium|Pumps/);
});
