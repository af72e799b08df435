/*
 * Runs the upload code against a test server and checks what becomes of the files: the sources and
 * their places, undo, notices, errors and events. One server serves the whole file, while each
 * test opens its model anew and imports the modules it needs after that. Two tests register a file
 * kind with an ending of their own, whose functions stand in for real reading, so that they can
 * look at the state in the middle of an upload or choose its outcome.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a source and its place are taken back in one step, and come back in one", async () => {
  const { createZib, undoHistory, flush } = await openModel(server);
  const { getZibCollection } = await import("#client/model/zib/zib_collection.ts");
  const { UploadedPDFPowerup } = await import("#client/model/files/uploaded_pdf.ts");
  const { addSourceToDocumentOrFile } = await import("./upload_files.ts");
  const target = await createZib("userA", { key: ["Course"] });
  const source = await UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%a.pdf", "userA", "a.pdf");
  // Making the PDF and linking it are two calls. They form one undo step because this one
  // continues the making of `source._id` in the undo history.
  await addSourceToDocumentOrFile(source, { context: "document", target });
  await flush();
  const look = async () => {
    const sources = await target.refind()!.getSourcesAsync();
    // Both halves are looked up anew: the PDF by its id, the link through the target's sources. An
    // undo that took back only one of them would show here.
    return { hasPdf: !!(await getZibCollection("userA").findOneAsync(source._id)), sources: sources.length };
  };

  await undoHistory.undo();
  expect(await look()).toEqual({ hasPdf: false, sources: 0 });
  await undoHistory.redo();
  expect(await look()).toEqual({ hasPdf: true, sources: 1 });

  const folder = await createZib("userA", { key: ["Therapy"] });
  const note = await createZib("userA", { key: ["Today"], parent: folder._id });
  await folder.setIsPrivate(true);
  const letter = await UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%b.pdf", "userA", "b.pdf");
  await addSourceToDocumentOrFile(letter, { context: "document", target: note });
  // The letter lies in the upload folder, not below the private one, so it must carry the mark
  // itself. The first PDF went to a note without a private ancestor and stays unmarked.
  expect([source, letter].map((pdf) => pdf.refind()!.getDirectlyHasPrivatePowerup())).toEqual([false, true]);
});

test("files that take a while have one notice until all are there, whatever becomes of them", async () => {
  await openModel(server);
  const { importedFileKinds } = await import("#client/ui/registries/imported_file_kinds.ts");
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  const { pages } = await import("#client/model/decks/needs.ts");
  // `uploadFiles` calls `pages().visit()` before it looks at a file, so this must be provided even
  // though no page is opened.
  provide(pages, { open() {}, visit: () => pages });
  const { uploadFiles } = await import("./upload_files.ts");
  const texts = () => shownToasts.getNonReactive().map(({ text }) => text);
  const seen: string[][] = [];
  const makeSource = async ({ name }: File) => {
    // Holds the file back until the notice shows. Without the wait it could fail before there is
    // anything to record.
    await vi.waitFor(() => expect(texts()).toContain("Uploading..."));
    seen.push(texts());
    throw new Error(`${name} is broken.`);
  };
  importedFileKinds.add({ getLabel: () => "Films", endings: [".film"], makeSource });

  await uploadFiles([new File([], "a.film"), new File([], "b.film")], { context: "global" });
  // The second file still sees a single notice, beside the error of the first: a failure neither
  // hides the notice nor stops the loop.
  expect(seen).toEqual([["Uploading..."], ["Uploading...", "a.film is broken."]]);
  expect(texts()).toEqual(["a.film is broken.", "b.film is broken."]);
});

test("a file that is here already is told of as well: its dates may be new to a course", async () => {
  const { createZib } = await openModel(server);
  const { importedFileKinds } = await import("#client/ui/registries/imported_file_kinds.ts");
  const { sourceAdded } = await import("#client/model/documents/sources.ts");
  const { pages } = await import("#client/model/decks/needs.ts");
  provide(pages, { open() {}, visit: () => pages });
  const { uploadFiles } = await import("./upload_files.ts");
  const [notes, known] = [await createZib("userB", { key: ["Notes"] }), await createZib("userB", { key: ["Dates"] })];
  const makeSource = async () => undefined;
  // `findSource` is asked only for the context "document". As `makeSource` gives nothing, the
  // event and the link below can come only from the known note.
  importedFileKinds.add({ getLabel: () => "Plans", endings: [".plan"], makeSource, findSource: async () => known });
  const heard = vi.fn();
  sourceAdded.addListener(heard);
  await uploadFiles([new File([], "dates.plan")], { context: "document", target: notes });
  expect(heard.mock.calls).toEqual([[{ source: known }]]);
  expect((await notes.refind()!.getSourcesAsync()).map(({ _id }) => _id)).toEqual([known._id]);
});
