/*
 * Joins the loader, renderer, links and reading tools of one PDF into the object through which a
 * canvas uses its pages. The parts refer to each other through callbacks, so the order in which
 * they are made matters. Two autoruns carry later changes of the theme and of the file's address
 * to the renderer. Everything started here ends in dispose, and other code finds the opened PDF by
 * its canvas until then.
 */
import type { PdfPages } from "#client/drawing/needs.ts";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import { addressOfFile, nameOfStoredFile, readStoredFile } from "#client/model/files/stored_files.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { Env } from "#libs/shared/env.ts";
import { confirmLosing, countLost } from "../highlights/highlight_popup_actions.ts";
import { openReadingTools } from "../highlights/reading_tools.ts";
import type { OpenedPdf, ReadingTools } from "./opened_pdf.ts";
import { PdfLinks } from "./pdf_links.ts";
import { PdfLoaderSubModule } from "./pdf_loader.ts";
import { PdfRendererModule } from "./pdf_renderer.ts";
import { isDarkPdf, pdfThemeStateOf } from "./pdf_theme_choice.ts";
import { hideBarsWhileReading } from "./phone_bars.ts";

/**
 * A stored file is read from the store, any other is fetched from its address.
 */
async function readPdf(url: string, knowledgeBaseId: string): Promise<Blob> {
  if (nameOfStoredFile(url) !== undefined) return readStoredFile(url, knowledgeBaseId);
  return (await fetch(addressOfFile(url, knowledgeBaseId))).blob();
}

/**
 * Weak keys: an entry does not keep a canvas alive.
 */
const pdfsByCanvas = new WeakMap<PageCanvas, OpenedPdf>();

export function openedPdfOf(canvas: PageCanvas): OpenedPdf | undefined {
  return pdfsByCanvas.get(canvas);
}

/** Lays the pages of a PDF below a canvas. Nothing for a document that is none. Fills the slot `pdfPages` of the canvas. */
export function openPdfPages(canvas: PageCanvas, pdfZibId: string): PdfPages | undefined {
  const collection = getZibCollection(canvas.options.knowledgeBaseId);
  const pdfZib = collection.findOne(pdfZibId, { reactive: false });
  if (!pdfZib?.hasPowerup(BuiltInPowerupCode.UploadedFile)) return undefined;
  const loader = new PdfLoaderSubModule(pdfZib);
  // Declared before the renderer, whose callback uses it, and filled after it, because the tools
  // need the finished renderer.
  let tools: ReadingTools | undefined;
  const renderer = new PdfRendererModule({
    canvas,
    pdfZib,
    loader,
    pdfThemeState: Tracker.nonreactive(() => pdfThemeStateOf(pdfZib)),
    // Must not run while the renderer is being constructed, since the links are declared only
    // after it. The renderer puts its first drawing off to a frame for this to hold.
    onOtherPagesInView() {
      links.loadInView();
      tools?.drawHighlightsInView();
    },
  });
  const links = new PdfLinks(canvas, renderer, (pageNumber) => tools?.setPage(pageNumber));
  const pdf: OpenedPdf = { canvas, pdfZib, loader, renderer };
  pdfsByCanvas.set(canvas, pdf);
  tools = openReadingTools(pdf);

  const showBars = Env.mobile.mode.isPhone ? hideBarsWhileReading(canvas) : undefined;
  // A run with the theme the renderer already has changes nothing there.
  const theme = Tracker.autorun(() => renderer.setPdfThemeState(pdfThemeStateOf(pdfZib)), "pdfTheme");
  // A repair, text recognition or another device has put another file in its place.
  let shownURL: string | undefined;
  const file = Tracker.autorun(() => {
    const url = loader.getRawPDFURL();
    // The first run only remembers the address, as the renderer has begun loading by itself. Going
    // from "a" to "b" later drops the links of "a" and restarts; another run with "b" does
    // nothing.
    if (shownURL !== undefined && url !== shownURL) {
      links.clear();
      // What the restart reads must not become a dependency of this autorun, or changes of the
      // loading state could run it again.
      Tracker.nonreactive(() => void renderer.restart());
    }
    shownURL = url;
  }, "fileOfPdf");

  return {
    getPagesInfo: () => renderer.getRenderedPDFPagesInfo(),
    isLoading: () => loader.state.isLoading,
    isDark: () => isDarkPdf(pdfZib),
    pictureOfPage: (pageNumber, scale) => renderer.getPictureOfPage(pageNumber, scale),
    // Marks are measured from the corner of their page, and the group moves them to where the page
    // lies in the workspace.
    async marksOnPage(pageNumber) {
      const marks = await tools.marksOnPage(pageNumber);
      const page = renderer.getPDFPageNumberToWorkspaceRect().get(pageNumber);
      const parts = marks.map(
        ({ x, y, width, height, color }) =>
          `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${color}"/>`,
      );
      return `<g transform="translate(${page?.x} ${page?.y})" style="mix-blend-mode:multiply">${parts.join("")}</g>`;
    },
    async exportWithDrawings(drawings) {
      // Loaded on demand, so that the export code is not fetched merely for reading.
      const { exportPdfWithDrawings } = await import("./page_export.ts");
      return exportPdfWithDrawings({
        file: await readPdf(
          Tracker.nonreactive(() => loader.getRawPDFURL()),
          pdfZib.owner,
        ),
        pages: canvas.store.getPagesInfo(),
        drawings,
        renderPage: (pageNumber, scale) => renderer.renderPageAsPng(pageNumber, scale),
        marksOnPage: (pageNumber) => tools.marksOnPage(pageNumber),
      });
    },
    drawSharply: () => renderer.slowRepaintCanvasesAtCurrentScale(),
    drawAllInView: () => renderer.forceRerenderAllPagesInView(),
    hasNotes: (zibId) => tools.hasNotes(zibId),
    async areasToKeep(zibIds) {
      // Returns the areas that must stay. With counts 0, 2 and 1 the user is asked about 3 notes;
      // a yes gives an empty list, a no gives the second and third area. An area that is not found
      // counts as 0.
      const areas = await Promise.all(zibIds.map((zibId) => collection.findOneAsync(zibId)));
      const counts = await Promise.all(areas.map((area) => (area ? countLost(area) : 0)));
      const notesCount = counts.reduce((sum, count) => sum + count, 0);
      return (await confirmLosing(notesCount)) ? [] : zibIds.filter((_, i) => counts[i]! > 0);
    },
    removeAreaHighlights: (zibIds) => tools.removeAreaHighlights(zibIds),
    openLinkAt: (clientX, clientY) => links.openAt(clientX, clientY),
    cursorAt: (clientX, clientY) => (links.linkAt(clientX, clientY) ? "pointer" : undefined),
    // The autoruns stop before the renderer closes, so no late change restarts it. The tools are
    // disposed first, as the argument, and the promise they return keeps the worker open until it
    // settles.
    dispose() {
      showBars?.();
      theme.stop();
      file.stop();
      renderer.dispose(tools.dispose());
      pdfsByCanvas.delete(canvas);
    },
  };
}
