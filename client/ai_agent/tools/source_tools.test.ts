/*
 * Checks the picture-reading tool against a note held on a test server, with the image-to-text
 * call replaced by a mock, so that the test can inspect what would reach it. One note serves both
 * halves: its picture is readable at first, then refused once the note is private.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const read = vi.fn(async (..._: unknown[]) => "words");
vi.mock("#client/ai/cards/read_image.ts", () => ({ convertImageToText: read }));

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("the tutor reads a picture as a note shows it, without what was cut off, and none of a private note", async () => {
  await openModel(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { sourceTools } = await import("./source_tools.ts");
  setCurrentKnowledgeBaseId("userA");
  const bounds = { type: "fixed", width: 20, height: 10, crop: { width: 10, height: 10 } } as const;
  const image = { i: "i", url: "%LOCAL_FILE%letter.png", drawingData: { bounds } } as const;
  const note = await createZib("userA", { key: ["My letter ", image] });
  const context = { isKnownUrl: () => false, isNamedUrl: () => false, toldZibIds: () => [note._id] };
  const readLetter = () => sourceTools.read_img!.execute({ url: image.url }, context as never);
  expect((await readLetter()).result).toEqual({ ok: true, text: "words" });
  // The tool was given only the url, yet the whole image element arrives, crop included, together
  // with its note.
  expect(read.mock.lastCall).toEqual([image, { about: [note] }]);
  await note.setIsPrivate(true);
  // The count stays at 1 because the refusal comes before any conversion.
  expect([(await readLetter()).result.ok, read.mock.calls.length]).toEqual([false, 1]);
});
