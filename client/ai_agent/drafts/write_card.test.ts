import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { AgentCard } from "./agent_card.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a document is made once, also when the application ended before its card was marked", async () => {
  const { getZibCollection } = await openModel(server);
  const knowledgeBaseId = "userA";
  const { provideLineTexts } = await import("#client/editor/outline/notes/zib_notes.ts");
  const { writeCard } = await import("./write_card.ts");
  provideLineTexts();
  const text = { title: "Cells", markdownText: "- Golgi\n- Ribosomes", position: "bottom", images: [] } as const;
  const card: AgentCard = {
    ...text,
    kind: "create_document",
    knowledgeBaseId,
    newDocumentId: "abcdefghijklmnopq",
    state: "pending",
  };
  const first = await writeCard(card);
  expect(await writeCard(card)).toEqual(first);
  expect(first.result).toMatchObject({ document_id: card.newDocumentId, created_zib_count: 2 });

  const document = await getZibCollection(knowledgeBaseId).findOneAsync(card.newDocumentId!);
  await document!.remove(RemoveReason.TEST);
  const again = await writeCard(card);
  expect(again.result).toMatchObject({ created_zib_count: 2 });
  expect(again.madeZibIds).not.toEqual(first.madeZibIds);
});
