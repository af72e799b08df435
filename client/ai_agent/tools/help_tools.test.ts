/*
 * Checks that the help tools take a number as the id of an article even if a note goes by the same
 * number.
 */
import { expect, test, vi } from "vitest";
import { AgentZibIds } from "../controller/agent_zib_ids.ts";
import { executeTool } from "./tool_registry.ts";

vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original<object>()),
  // Echoes each id in a title, so the title shows which id reached the backend.
  callServerApi: async (_: string, { data }: { data: { ids: string[] } }) => ({
    ok: true,
    articles: data.ids.map((id) => ({ article_id: id, title: `On ${id}`, url: "https://help.example" })),
  }),
}));

test.each([
  ["read_help", { ids: ["81234"] }],
  ["read_help", { id: "81234" }],
  ["show_help", { id: "81234" }],
])("%s with %j finds the article of that number, also where a note has it", async (name, given) => {
  // Were the number exchanged for the note, the title would read "On aNote".
  const zibIds = new AgentZibIds({ 81234: "aNote" });
  const context = { zibIds, contextText: "", signal: new AbortController().signal } as Parameters<
    typeof executeTool
  >[1];
  const { result } = await executeTool({ id: "call", name, arguments: JSON.stringify(given) }, context);
  expect(result).toMatchObject({ ok: true, title: "On 81234" });
});
