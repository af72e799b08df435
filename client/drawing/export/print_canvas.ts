/*
 * Puts a drawing canvas on paper, either as a PDF file to be saved or through the printer. Both
 * exported functions give a print callback to withSheets, which waits for the canvas, draws each
 * page as an SVG on a sheet of its own and calls back once the images in them have been tried. The
 * callback lays the sheets out and prints them, and they are removed when it has settled. For a
 * canvas over a PDF, markers come on additional sheets after the ordinary ones, so that they can
 * be joined with the pages below.
 */
import { usualPaper } from "#client/editor/printing/page_setup.ts";
import { layOutForPrint, printElement } from "#client/editor/printing/print_element.ts";
import { saveExportBlob } from "#client/model/files/save_export.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { ipcPrintToPdf } from "#client/runtime/window/desktop_host.ts";
import { showNoticeSoon } from "#client/ui/popups/notice_soon.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { addStyles } from "#client/ui/theme/added_styles.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";
import { isMarker, picturesOfCanvas } from "./canvas_pictures.ts";
import { boxOfContent, nameOf } from "./export_canvas.ts";

/** A hundred units are an inch. */
const MM_A_UNIT = 0.254;
/**
 * Comes off the paper height twice in printCanvas: paper 297 mm high leaves 297 - 20 - 0.5 = 276.5
 * mm for a sheet.
 */
const MARGIN_ON_PAPER_MM = 10;

/** Each page on a sheet of its own size, with words that can be selected: dark ink on white whatever the theme. */
export async function exportPagesAsPdf(controller: DrawingCanvasController): Promise<void> {
  const { pdf: below } = controller;
  // Hundreds of pages take a quarter of a minute.
  const hideNotice = showNoticeSoon(translate("Making the PDF…"));
  const printSheets = async (sheets: HTMLElement, boxes: readonly Box[], pagesWithMarkers: readonly number[]) => {
    const [first] = boxes;
    // withSheets does not call back with an empty list, so there is a first box. It sets up the
    // layout as a whole, while the named page rules give each sheet its own size.
    const setup = { ...setupOf(first!), hideBackgroundHighlights: false };
    // nth-of-type counts from 1, hence i + 1. A first box of 850 by 1100 units makes canvas0 about
    // 215.9 by 279.4 mm.
    const rules = boxes.map((box, i) => {
      const { paperWidthMm, paperHeightMm } = setupOf(box);
      return `@page canvas${i}{size:${paperWidthMm}mm ${paperHeightMm}mm;margin:0}
        .canvas-sheet:nth-of-type(${i + 1}){page:canvas${i};height:${paperHeightMm}mm}`;
    });
    // The pages of the file are seen through them.
    if (below) rules.push("@media print{html,body{background:none !important}}");
    layOutForPrint(sheets, setup);
    let pdf: Uint8Array | undefined;
    await printElement(sheets, { setup, title: nameOf(controller) }, async () => {
      // The rules stand in the document only while the PDF is made, and are taken out again when
      // that fails.
      const removeRules = addStyles(rules.join("\n"));
      pdf = await ipcPrintToPdf().finally(removeRules);
    });
    // The sheets are one for each box, then one for each page with markers. With three pages and a
    // marker on the second there are four sheets, and pagesWithMarkers is [1].
    const whole = below ? await below.exportWithDrawings({ file: pdf!, pagesWithMarkers }) : pdf;
    hideNotice();
    await saveExportBlob(
      new Blob([whole as Uint8Array<ArrayBuffer>], { type: "application/pdf" }),
      `${nameOf(controller)}.pdf`,
    );
  };
  // Takes the notice away also when there was nothing to print or a step before the saving failed.
  await withSheets(controller, printSheets, { onPdf: below !== undefined }).finally(hideNotice);
}

/** Each page on a sheet, as large as the paper in the printer lets it be. */
export async function printCanvas(controller: DrawingCanvasController): Promise<void> {
  await withSheets(controller, async (sheets, boxes) => {
    const { widthMm, heightMm, cssSizeName } = usualPaper(getInterfaceLocale());
    // The first box decides for all sheets. If it is wider than high, paper of 210 by 297 mm is
    // used as 297 by 210.
    const isWide = boxes[0]!.width > boxes[0]!.height;
    const [paperWidthMm, paperHeightMm] = isWide ? [heightMm, widthMm] : [widthMm, heightMm];
    // Turned paper goes by its millimetres alone, since the named size stands for the upright one.
    const setup = {
      paperWidthMm,
      paperHeightMm,
      marginMm: MARGIN_ON_PAPER_MM,
      paperCssSizeName: isWide ? undefined : cssSizeName,
      hideBackgroundHighlights: false,
    };
    // A hair less than the paper has: rounding would begin another sheet.
    sheets.style.setProperty("--canvas-sheet-height", `${paperHeightMm - 2 * MARGIN_ON_PAPER_MM - 0.5}mm`);
    layOutForPrint(sheets, setup);
    await printElement(sheets, { setup, title: nameOf(controller) });
  });
}

const setupOf = ({ width, height }: Box) => ({
  paperWidthMm: width * MM_A_UNIT,
  paperHeightMm: height * MM_A_UNIT,
  marginMm: 0,
});

/**
 * Failures of any step, print included, end here as a toast and a log entry. The promise still
 * resolves, so a caller cannot tell from it whether something was printed.
 */
async function withSheets(
  controller: DrawingCanvasController,
  print: (sheets: HTMLElement, boxes: readonly Box[], pagesWithMarkers: readonly number[]) => Promise<void>,
  { onPdf }: { onPdf?: boolean } = {},
): Promise<void> {
  const sheets = document.createElement("div");
  const notice = controller.pdf && toast.info(translate("Preparing the pages…"), { autoClose: false });
  try {
    await controller.whenLoaded;
    const pages = controller.getBoundedPagesWorkspaceFrameRects();
    const content = boxOfContent(controller.store.getItemsArray().map(drawnBox));
    // Bounded pages come first. Without them the box around the content is the single sheet, and
    // an empty canvas prints nothing.
    const boxes: readonly Box[] = pages.length > 0 ? pages : content ? [content] : [];
    if (boxes.length === 0) return;
    const markers = onPdf ? controller.store.getItemsArray().filter(isMarker).map(drawnBox) : [];
    // Indexes of the boxes that a marker meets, in page order: markers on the first and third page
    // give [0, 2]. A marker across two pages counts for both.
    const marked = boxes.flatMap((box, i) => (markers.some((marker) => doBoxesMeet(marker, box)) ? i : []));
    const boxesOfMarkers = marked.map((i) => boxes[i]!);
    const look = { isDark: false, hasFormulaStyles: true };
    const pictures = await picturesOfCanvas(controller, boxes, { ...look, onPdf: onPdf ? "ink" : undefined });
    if (marked.length > 0) {
      // The second pass is appended in the order of marked, which the indexes given to print rely
      // on.
      pictures.push(...(await picturesOfCanvas(controller, boxesOfMarkers, { ...look, onPdf: "markers" })));
    }
    for (const svg of pictures) {
      const sheet = sheets.appendChild(document.createElement("div"));
      sheet.className = "canvas-sheet";
      sheet.innerHTML = svg;
    }
    // Printing does not wait for pictures inside an SVG, so they are loaded beforehand.
    await Promise.all([...sheets.querySelectorAll("image")].map(whenLoaded));
    // Gone before printing begins. The finally block repeats this for the ways that do not get
    // here.
    if (notice) toast.dismiss(notice);
    await print(sheets, [...boxes, ...boxesOfMarkers], marked);
  } catch (error) {
    console.error("The canvas could not be printed", error);
    toast.error(translate("The drawing could not be printed."));
  } finally {
    if (notice) toast.dismiss(notice);
    sheets.remove();
  }
}

/** An image of an SVG has no `decode` of its own. */
async function whenLoaded({ href }: SVGImageElement): Promise<void> {
  const image = new Image();
  image.src = href.baseVal;
  // One that cannot be shown leaves its place empty.
  await image.decode().catch(() => {});
}
