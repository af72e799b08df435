/*
 * Drops a PDF without words and follows it until the recognised copy has taken its place, with the
 * application closed in between. One test goes through it all: waiting, closing, the copy, the
 * original restored, and the refusal for a private note. wordsOnPage is the measure throughout, as
 * it tells by selecting whether there are words to select.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { withNotes } from "../written_notes.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
/**
 * Kept so that the restart can use the same options as the first start.
 */
let options: Awaited<ReturnType<typeof startSignedInApplication>>["options"];
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page, options } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/** Nothing when there are no words where they stand in the copy. */
async function wordsOnPage(): Promise<string | undefined> {
  await page.getByRole("toolbar", { name: "Reading tools" }).waitFor();
  // The place is given in the drawing's own measure and turned into window coordinates, because
  // zoom and scrolling move it.
  const [x, y] = await page.evaluate(() => {
    const { clientX, clientY } = (globalThis as any).drawingCanvas.zoomModule.workspaceToClientPoint({ x: 80, y: 58 });
    return [clientX, clientY];
  });
  // A double click selects one word, so "Recognised words" gives "Recognised".
  await page.mouse.dblclick(x, y);
  const bar = page.getByRole("toolbar", { name: "Selected text" });
  // No toolbar within a second means no words: the timeout becomes false and doesn't fail the
  // test.
  const isThere = await bar.waitFor({ timeout: 1000 }).then(
    () => true,
    () => false,
  );
  if (!isThere) return undefined;
  await bar.getByRole("button", { name: "Copy" }).click();
  return page.evaluate(() => navigator.clipboard.readText());
}

test("the text of a scanned PDF is recognised, also when the application was closed meanwhile", async () => {
  const resultUrl = `${backend.url}/user_files/userA/copy.pdf`;
  const copy = new Blob([(await writtenPdf(["Recognised words"], [], [])) as Buffer<ArrayBuffer>]);
  // The copy has to lie there first, since the answer of the recognition holds just its address.
  await fetch(resultUrl, { method: "PUT", body: copy, headers: { "content-type": "application/pdf" } });
  backend.reply("pdf_ocr", { resultUrl });
  // Without an answer here the copy can't arrive, so the application is closed while it waits.
  backend.disturb("/files/download_and_upload_on_server", { kind: "silent" });
  await dropPdf(page, "Scan.pdf", await writtenPdf([], [], []));
  await page.getByText("Recognizing text…").waitFor();
  await expect.poll(() => backend.calls("/files/download_and_upload_on_server").length).toBeGreaterThan(0);
  expect(await wordsOnPage()).toBeUndefined();

  backend.calm();
  await application.restart({ ...options, signal: "SIGTERM" });
  // The old page belonged to the closed process, and wordsOnPage reads this variable.
  page = await application.window();
  await expect.poll(wordsOnPage, { timeout: 30_000 }).toBe("Recognised");
  // Calls without an input are passed over.
  expect(backend.calls("pdf_ocr").findLast(({ body }) => body.input)!.body.input.forceOcr).toBe(true);

  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText("Restore the original file").click();
  await expect.poll(wordsOnPage).toBeUndefined();

  // Taken before the note becomes private, so that an equal number afterwards shows that nothing
  // was sent.
  const before = backend.calls("pdf_ocr").length;
  await withNotes(page, ["Scan"], (scan) => scan!.setIsPrivate(true));
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText("Recognize text").click();
  await page.getByText("Private notes are not given to AI.").waitFor();
  expect(backend.calls("pdf_ocr")).toHaveLength(before);
});
