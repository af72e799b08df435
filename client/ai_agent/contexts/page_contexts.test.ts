import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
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
  registerAIAgentContextProvider("lesson", () => ({ type: "learn_summary", text: "A lesson", documentId }), 1);
  expect((await captureAIAgentContextSnapshot()).primary_context?.text).toBe("A lesson");
  await folder.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  expect((await captureAIAgentContextSnapshot()).primary_context).toBeNull();
});

test("of an article beside the notes the tutor gets the words, and not only what was written about it", async () => {
  await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { agentWindow, sourceWords } = await import("../needs.ts");
  const { captureAIAgentContextSnapshot } = await import("./page_contexts.ts");
  const article = await createZib(undefined, { key: ["Pumps"] });
  await article.addPowerupByCode(BuiltInPowerupCode.Link);
  provide(agentWindow, { ...agentWindow(), openDocumentIds: () => [article._id] });
  provide(sourceWords, { read: async () => "Sodium leaves the cell." });
  const texts = async () => {
    const { primary_context, additional_contexts } = await captureAIAgentContextSnapshot();
    return [primary_context, ...additional_contexts].map((context) => context?.text).join("\n");
  };
  expect(await texts()).toMatch(/Sodium leaves/);
  await article.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  expect(await texts()).not.toMatch(/Sodium/);
});
