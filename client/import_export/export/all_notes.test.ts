import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("events of the calendar go out with their days and notes, and pages that hold nothing of the user's don't", async () => {
  const { createZib, flush } = await openModel(server);
  const { createCalendarEvent } = await import("#client/model/daily/calendar_events.ts");
  const { getZibForPowerup } = await import("#client/model/powerups/powerup_zibs.ts");
  const { BuiltInPowerupCode } = await import("#client/records/builtin_powerups.ts");
  const { ArchiveFile } = await import("./archive_file.ts");
  const { exportDocuments } = await import("./export_documents.ts");
  const { textFormatter } = await import("./tree_formatters.ts");
  const owner = "userA";
  const event = await createCalendarEvent({ title: "Dentist", date: "2020-03-04", owner });
  await createZib(owner, { parent: event._id, key: ["Bring the X-ray"] });
  const todos = await getZibForPowerup(BuiltInPowerupCode.Todo, owner);
  await createZib(owner, { parent: todos!._id, applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } });
  await flush();

  const texts: Record<string, string> = {};
  const archive = {
    addText: (name: string, text: string) => Object.assign(texts, { [name]: text }),
    ...{ save: async () => {}, dispose: async () => {} },
  };
  vi.spyOn(ArchiveFile, "ask").mockResolvedValue(archive as never);
  await exportDocuments(textFormatter, { knowledgeBaseId: owner });
  expect(texts).toEqual({ "Calendar.txt": "Dentist · Wed, Mar 4, 2020\n    Bring the X-ray\n" });
});
