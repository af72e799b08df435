import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a video has one note, also after an earlier one was removed", async () => {
  await openModel(server);
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const { CURRENT_KNOWLEDGE_BASE } = await import("#client/storage/ids/knowledge_base_id.ts");
  const { videoSourceOf } = await import("./video_source.ts");
  const open = async (address: string) => (await videoSourceOf(address, CURRENT_KNOWLEDGE_BASE))!;
  const [long, short] = ["https://www.youtube.com/watch?v=abcdefghijk", "https://youtu.be/abcdefghijk"];
  const first = await open(long);
  expect((await open(short))._id).toBe(first._id);
  await removeZibs([first], RemoveReason.TEST);
  const second = await open(long);
  expect(second._id).not.toBe(first._id);
  expect((await open(short))._id).toBe(second._id);
});

test("what was saved from one site stands in order there", async () => {
  const { CURRENT_KNOWLEDGE_BASE } = await import("#client/storage/ids/knowledge_base_id.ts");
  const { videoSourceOf } = await import("./video_source.ts");
  const open = async (id: string) =>
    (await videoSourceOf(`https://www.youtube.com/watch?v=${id}`, CURRENT_KNOWLEDGE_BASE))!;
  const [last, first] = [await open("zzzzzzzzzzz"), await open("aaaaaaaaaaa")];
  const site = await first.parentZibAsync();
  const inOrder = (await site!.childrenZibAsync()).map(({ _id }) => _id);
  expect(inOrder.indexOf(first._id)).toBeLessThan(inOrder.indexOf(last._id));
});
