/*
 * Exports small PDFs made on the spot and loads the results again, to check the order and size of
 * pages, what happens to a file that cannot be loaded, and that links still lead to kept pages
 * while removed ones are gone. The two functions that turn places for rotated pages are checked
 * with plain numbers.
 */
import { degrees, PDFArray, PDFDict, PDFDocument, PDFName, PDFString } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { exportPdfWithDrawings, getPlaceOnTurnedPage, getRotatedDrawPlacement } from "./page_export.ts";

/**
 * The text gives each page some content: the library refuses to embed a page that has none.
 */
async function pdfOf(sizes: readonly [number, number][], angle = 0): Promise<Uint8Array> {
  const file = await PDFDocument.create();
  for (const size of sizes) {
    const page = file.addPage(size);
    page.drawText("Here");
    page.setRotation(degrees(angle));
  }
  return file.save();
}

test("pages of the file and of the user come out in the order of the canvas", async () => {
  // The second page is the user's own, as it has no number in the file. The third has no size,
  // which it needs only if the file cannot be loaded.
  const pages = [{ pdfPageNumber: 2, width: 300, height: 200 }, { width: 100, height: 100 }, { pdfPageNumber: 1 }];
  const sheets = await pdfOf([
    [300, 200],
    [100, 100],
    [400, 500],
  ]);
  const drawings = { file: sheets, pagesWithMarkers: [] };
  const file = await pdfOf([
    [400, 500],
    [300, 200],
  ]);
  const asked: number[] = [];
  // Answers undefined, so that a page is noted but no picture is put on it.
  const renderPage = async (pageNumber: number) => void asked.push(pageNumber);
  const marksOnPage = async () => [{ x: 0, y: 0, width: 10, height: 10, color: "rgb(255, 241, 168)" }];
  const sizesOf = async (source: Uint8Array) => {
    const options = { file: new Blob([source as Uint8Array<ArrayBuffer>]), pages, drawings, renderPage, marksOnPage };
    const output = await PDFDocument.load(await exportPdfWithDrawings(options));
    return output.getPages().map((page) => [page.getWidth(), page.getHeight()]);
  };
  expect(await sizesOf(file)).toEqual([
    [300, 200],
    [100, 100],
    [400, 500],
  ]);
  expect(asked).toEqual([]);
  // One that cannot be taken apart is drawn.
  expect(await sizesOf(new Uint8Array(20))).toHaveLength(3);
  // In the order of the canvas, and without the user's own page, which has no number to ask for.
  expect(asked).toEqual([2, 1]);
});

test("what leads to a page still does after others were put before it, and nothing is left of one that was removed", async () => {
  const source = await PDFDocument.create();
  source.setTitle("Cells");
  const [first, , last] = ["First", "Secret", "Last"].map((title) => {
    const page = source.addPage([300, 400]);
    // A mark on the page object itself, by which it can be found in the output.
    page.node.set(PDFName.of("Title"), PDFString.of(title));
    return page;
  });
  const { catalog, context } = source;
  catalog.set(PDFName.of("Dests"), context.obj({ end: [last!.ref, "Fit"], start: [first!.ref, "Fit"] }));
  // Without object streams, the objects are written as plain text. Otherwise the check below could
  // not find the title in the file.
  const file = new Blob([(await source.save({ useObjectStreams: false })) as Uint8Array<ArrayBuffer>]);
  expect(await file.text()).toContain("Secret");

  const pages = [{}, { pdfPageNumber: 3 }, { pdfPageNumber: 1 }];
  // One sheet for each of the three pages, and a fourth with the markers of the page at index 1.
  const sheets = await pdfOf([1, 2, 3, 4].map(() => [300, 400]));
  const output = await PDFDocument.load(
    await exportPdfWithDrawings({
      file,
      pages,
      drawings: { file: sheets, pagesWithMarkers: [1] },
      renderPage: async () => undefined,
      marksOnPage: async () => [],
    }),
  );
  expect(output.getTitle()).toBe("Cells");
  const places = output.catalog.lookup(PDFName.of("Dests"), PDFDict);
  const pageOf = (name: string) => places.lookup(PDFName.of(name), PDFArray).get(0);
  // The named places hold references to pages, so they lead to the right ones only if the export
  // keeps the page objects and makes no copies. The page in front is new and may have any
  // reference.
  expect(output.getPages().map(({ ref }) => ref)).toEqual([expect.anything(), pageOf("end"), pageOf("start")]);
  // Goes through all objects in the file, also those that nothing refers to: a page that was
  // merely taken out of the page tree would still show up here.
  const titles = output.context.enumerateIndirectObjects().map(([, object]) => `${object}`);
  expect(titles.join()).toContain("(Last)");
  expect(titles.join()).not.toContain("(Secret)");
});

test("what is drawn on a turned page stands upright on it", () => {
  const box = { x: 10, y: 20, width: 300, height: 200 };
  // The angle is handed back as a plain number in place of the library's rotation object.
  const place = (angle: number) => getRotatedDrawPlacement(box, angle, (degree) => degree);
  expect(place(0)).toEqual(box);
  // 91 counts as the nearest quarter turn. The origin moves to the right edge, 10 + 300 = 310, and
  // the sides change places.
  expect(place(91)).toEqual({ x: 310, y: 20, width: 200, height: 300, rotate: 90 });
  expect(place(-180)).toEqual({ x: 310, y: 220, width: 300, height: 200, rotate: -180 });
  expect(place(270)).toEqual({ x: 10, y: 220, width: 200, height: 300, rotate: 270 });
});

test("what is marked on a turned page lies at the same words", () => {
  const page = { x: 5, y: 7, width: 300, height: 200 };
  const place = (angle: number) => getPlaceOnTurnedPage(page, angle, { x: 10, y: 20, width: 40, height: 8 });
  // The file counts from below: 7 + 200 - 20 - 8 = 179.
  expect(place(0)).toEqual({ x: 15, y: 179, width: 40, height: 8 });
  expect(place(90)).toEqual({ x: 25, y: 17, width: 8, height: 40 });
  expect(place(180)).toEqual({ x: 255, y: 27, width: 40, height: 8 });
  // -90 is the same as 270: x is 5 + 300 - 20 - 8 = 277, and y is 7 + 200 - 10 - 40 = 157.
  expect(place(-90)).toEqual({ x: 277, y: 157, width: 8, height: 40 });
});
