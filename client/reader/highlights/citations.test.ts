/*
 * Takes two cited sentences through `makeTemporaryHighlight`, with a real test database and a
 * hand-written viewer that records the pages it is sent to. A note is put below the first mark
 * before its time is up, so the two marks must end differently. The model's modules are imported
 * inside the test, after `openModel`.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a cited sentence is marked for a moment, and stays when somebody writes below it", async () => {
  await openModel(server);
  const { UploadedPDFPowerup } = await import("#client/model/files/uploaded_pdf.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { registerViewer } = await import("../sources/open_viewers.ts");
  const { makeTemporaryHighlight } = await import("./citations.ts");
  const { highlightZibsOf, removeTemporaryHighlight } = await import("./highlight_zibs.ts");
  const pdf = await UploadedPDFPowerup.getOrCreatePDFZibFromURL("%LOCAL_FILE%a.pdf", currentKnowledgeBaseId(), "A.pdf");
  const shownPages: number[] = [];
  const rect = { x1: 0, y1: 0, x2: 10, y2: 10, width: 600, height: 800 };
  const viewer = {
    sourceId: pdf._id,
    isReady: () => true,
    hasFailed: () => false,
    scrollToHighlight: async () => true,
    getPagesCount: () => 2,
    getPageInView: () => 1,
    getSelectedText: () => undefined,
    setPage: (page: number) => void shownPages.push(page),
    // Page numbers begin at 1, so the second text is page 2. That is where both sentences are
    // found.
    getPageTexts: async () => ["Nothing here.", "It moves ions. It stops."],
    getClosestSentenceMatchOnPage: async (pageNumber: number, text: string) => ({
      text,
      position: { boundingRect: { ...rect, pageNumber }, rects: [], pageNumber },
    }),
  };
  registerViewer(viewer);

  await makeTemporaryHighlight("It moves ions.", pdf._id);
  const [kept] = await highlightZibsOf(pdf);
  // Written at once, since the two seconds of the first mark are already running.
  const note = await createChildZib(kept!, { key: ["Why?"] });
  // The doubled blank is made single before the search. Without that the sentence would not match
  // the page's text, and the mark would not read "It stops." below.
  await makeTemporaryHighlight("It  stops.", pdf._id);
  expect(shownPages).toEqual([2, 2]);
  const texts = async () => (await highlightZibsOf(pdf)).map((zib) => zib.getKeyAsString()).sort();
  expect(await texts()).toEqual(["It moves ions.", "It stops."]);
  // Each mark has a timer of 2000 ms, and both have run out after this. The removal itself is
  // asynchronous and nobody awaits it, hence the polling.
  await sleep(2100);
  await expect.poll(texts).toEqual(["It moves ions."]);

  // It is an ordinary one from then on: no later opening of the PDF takes it away.
  await note.remove(RemoveReason.TEST);
  // The same call that the timer makes, now with nothing below the mark that could hold it.
  await removeTemporaryHighlight(kept!);
  expect(await texts()).toEqual(["It moves ions."]);
});
