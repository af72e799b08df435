/*
 * Runs plugin methods against a test server and a real note, with only the writing of words
 * replaced by a mock. What counts is which text each call claims to replace, while the note
 * changes between the calls.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { WidgetInstance } from "./host/widget_instance.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a plugin that takes its time changes what it has read or written, and not what somebody has written since", async () => {
  const { createZib } = await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { lineWords } = await import("./needs.ts");
  const { runPluginMethod } = await import("./plugin_methods.ts");
  setCurrentKnowledgeBaseId("userA");
  // Puts “ beats” after whatever was sent, as if somebody's addition had survived the change.
  const change = vi.fn(async (zib: ZibObject, { sent }: { sent: string }) => zib.update({ key: [`${sent} beats`] }));
  provide(lineWords, { change });
  const pluginHost = { userPluginInfo: { userScopes: [{ type: "All", level: "write" }] } };
  // Holds only what the methods called here touch: the scopes and the map of known words, which
  // has to last through all the calls.
  const widget = { pluginHost, knownWords: new Map() } as unknown as WidgetInstance;

  const zib = await createZib("userA", { key: ["teh heart"] });
  await runPluginMethod(widget, "getZib", { zibId: zib._id });
  // Somebody goes on writing after the plugin has read, so the next call must still name “teh
  // heart” as the text it replaces.
  await zib.update({ key: ["teh heart beats"] });
  await runPluginMethod(widget, "setZibText", { zibId: zib._id, text: "the heart" });
  const writeAgain = () => runPluginMethod(widget, "setZibText", { zibId: zib._id, text: "The heart" });
  await writeAgain();
  // In turn: the line as it was before the last write, an empty line, and a mere part of what was
  // written.
  for (const leftOver of ["the heart beats", "", "The"]) {
    await zib.update({ key: [leftOver] });
    await writeAgain();
  }
  expect(change.mock.calls.map(([, words]) => words)).toEqual([
    { shown: "teh heart", sent: "the heart" },
    { shown: "the heart", sent: "The heart" },
    // Undone, and removed.
    { shown: "the heart", sent: "The heart" },
    { shown: "", sent: "The heart" },
    { shown: "The", sent: "The heart" },
  ]);
});
