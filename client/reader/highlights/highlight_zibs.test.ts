/*
 * Checks where highlights of a PDF land among its notes, when they are taken for the same one, and
 * what happens to a picture whose area is moved. The tests write through `createHighlightOnPDFZib`
 * and read the tree back as page notes with their highlights below. Each uses a PDF address of its
 * own, as they share one server.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { NewHighlight } from "./highlight_zibs.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * A mark of 10 by 10 on a page of 600 by 800: `at(12, 300, "third")` reaches from y 300 to 310.
 * `place` is where the words stand in the page's text, and may be left out.
 */
const at = (pageNumber: number, y1: number, text: string, x1 = 0, place?: number): NewHighlight => {
  const boundingRect = { x1, y1, x2: x1 + 10, y2: y1 + 10, width: 600, height: 800, pageNumber };
  return { content: { text, place }, position: { boundingRect, rects: [boundingRect], pageNumber } };
};

test("highlights stand below the notes of their pages, in the order of the file", async () => {
  await openModel(server);
  const { UploadedPDFPowerup } = await import("#client/model/files/uploaded_pdf.ts");
  const { createHighlightOnPDFZib, highlightZibsOf, removeHighlightZib } = await import("./highlight_zibs.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const open = () =>
    UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%a.pdf", currentKnowledgeBaseId(), "A.pdf");
  // Opened twice at the same moment, the file must still get one note.
  const [pdf, same] = await Promise.all([open(), open()]);
  expect(same._id).toBe(pdf._id);

  // Two at once on a new page get one note for it.
  await Promise.all(
    [at(12, 300, "third"), at(12, 20, "second"), at(2, 5, "first")].map((each) => createHighlightOnPDFZib(pdf, each)),
  );
  const texts = async () => {
    const pages = await pdf.childrenZibAsync();
    const lines = await Promise.all(pages.map(async (page) => [page, ...(await page.childrenZibAsync())]));
    return lines.flat().map((line) => line.getKeyAsString());
  };
  // Pages go by number: sorted as text, "Page 12" would come before "Page 2". Within page 12, y 20
  // comes before y 300, whichever was written first.
  expect(await texts()).toEqual(["Page 2", "first", "Page 12", "second", "third"]);

  const first = (await highlightZibsOf(pdf)).find((zib) => zib.getKeyAsString() === "first")!;
  // The last highlight of page 2 takes the empty page note with it.
  await removeHighlightZib(first, RemoveReason.HIGHLIGHT_POPUP);
  expect(await texts()).toEqual(["Page 12", "second", "third"]);

  const [page] = await pdf.childrenZibAsync();
  // Somebody has added words to this page note, so it must outlive its highlights.
  await page!.update({ key: ["Page 12: the valves"] });
  for (const zib of await highlightZibsOf(pdf)) await removeHighlightZib(zib, RemoveReason.HIGHLIGHT_POPUP);
  expect(await texts()).toEqual(["Page 12: the valves"]);
});

test("highlights in two columns stand in the order of the text, and the same words are marked once", async () => {
  await openModel(server);
  const { UploadedPDFPowerup } = await import("#client/model/files/uploaded_pdf.ts");
  const { createHighlightOnPDFZib, findSameHighlight } = await import("./highlight_zibs.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const pdf = await UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%c.pdf", currentKnowledgeBaseId(), "C.pdf");
  // By height alone "Results" at y 20 would come first, though it heads the second column. The
  // places 90, 500 and 900 give the order of reading.
  const marks = [at(1, 20, "Results", 300, 900), at(1, 400, "Method", 0, 500), at(1, 100, "Introduction", 0, 90)];
  // From the foot of the first column to the head of the second.
  const across = at(1, 700, "Ends", 0, 800);
  // Its box covers both columns and begins at y 10, above the others. Place 800 puts it between
  // "Method" at 500 and "Results" at 900.
  across.position = { ...across.position, boundingRect: { ...across.position.boundingRect, y1: 10, x2: 400 } };
  marks.push(across);
  // One at a time and not in reading order, so each has to find its place among those already
  // there.
  for (const mark of marks) await createHighlightOnPDFZib(pdf, mark);
  const [page] = await pdf.childrenZibAsync();
  const lines = await page!.childrenZibAsync();
  expect(lines.map((line) => line.getKeyAsString())).toEqual(["Introduction", "Method", "Ends", "Results"]);

  // The note now reads differently, but the mark must still be known by the words that were
  // marked.
  await lines[1]!.update({ key: ["What was done"] });
  // Two units lower is still the same mark. 200 units lower it is another occurrence of the word,
  // and so it is on another page.
  const known = [at(1, 402, "Method"), at(1, 600, "Method"), at(2, 400, "Method")];
  const found = await Promise.all(known.map((mark) => findSameHighlight(pdf, mark)));
  expect(found.map((zib) => zib?._id)).toEqual([lines[1]!._id, undefined, undefined]);
});

test("a marked area that is moved gets a new picture in the notes, unless there are covers on the one before", async () => {
  await openModel(server);
  let count = 0;
  // `doMock` works only on imports that come after it, so the modules under test are loaded below.
  // Each saved picture gets the next number, which shows how many were made and which one is in
  // use.
  vi.doMock("#client/model/files/stored_images.ts", async (original) => ({
    ...(await original<object>()),
    saveImage: async () => `%LOCAL_FILE%${++count}.png`,
  }));
  const { UploadedPDFPowerup } = await import("#client/model/files/uploaded_pdf.ts");
  const { createHighlightOnPDFZib, updateImageHighlightZib } = await import("./highlight_zibs.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const pdf = await UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%b.pdf", currentKnowledgeBaseId(), "B.pdf");
  const { position } = at(1, 5, "");
  const area = await createHighlightOnPDFZib(pdf, { content: { imageUrl: "%LOCAL_FILE%area.png" }, position });
  // Read from the note at each call, as `move` changes its key.
  const shown = () => (area.key![0] as { url: string }).url;
  const move = () => updateImageHighlightZib(area, position, { imageBlob: new Blob() });
  await move();
  expect(shown()).toBe("%LOCAL_FILE%1.png");
  // Covers are placed by coordinates on this very picture and would lie over the wrong spots of a
  // new one.
  await area.update({ key: [{ i: "i", url: shown(), blocks: [{ x: 1, y: 1, width: 5, height: 5, cId: "cover" }] }] });
  await move();
  // A replaced picture would carry a higher number than 1.
  expect(shown()).toBe("%LOCAL_FILE%1.png");
});
