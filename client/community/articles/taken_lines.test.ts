/*
 * Takes one line of a small shared outline twice at once, against a test server, and checks what
 * arrives in today's document of another user.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
// The models are closed before the server that they talk to. The server is undefined if its start
// failed, hence the optional call.
afterAll(async () => {
  await closeModels();
  await server?.stop();
});

test("a line of a shared document comes with its list and its answers, and once", async () => {
  server = await TestServer.start();
  await openModel(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { openOutline } = await import("#client/model/zib/test_zibs.ts");
  const shared = await openOutline("document\n  wall\n    first\n    remark\n    second\n  core");
  await shared("first").setIsListItem(true);
  await shared("second").addPowerupByCode(BuiltInPowerupCode.MultiLineCard);

  const { takeLine } = await import("./taken_lines.ts");
  // Both calls start before either has copied anything. Without the lock in takeLine neither would
  // find a copy, and "wall" would stand there twice.
  await Promise.all([takeLine(shared("wall")), takeLine(shared("wall"))]);
  const { getTodaysDocument } = await import("#client/model/daily/daily_documents.ts");
  const today = await getTodaysDocument("userA");
  const taken = await today!.childrenZibAsync();
  const below = await Promise.all(taken.map((line) => line.childrenZibAsync()));
  expect(taken.map((line) => line.getKeyAsString())).toEqual(["wall"]);
  // "remark" is neither list item nor card and has to be missing, while "second" comes along
  // although it is no list item.
  expect(below.flat().map((line) => [line.getKeyAsString(), line.getIsListItem()])).toEqual([
    ["first", true],
    ["second", false],
  ]);
});
