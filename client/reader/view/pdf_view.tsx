/*
 * Shows a PDF either as a canvas of drawn pages or as flowing text, whichever the mode of its zib
 * asks for. The two views hand the reading position over through refs: the opened PDF tells which
 * page was visible when the text takes over, and the page the text was left at is kept until the
 * canvas opens and moves there. The overlays on the canvas are built from the tools and the PDF
 * found for its controller.
 */
import { type ReactElement, useRef } from "react";
import { CanvasFrame } from "#client/drawing/hosts/canvas_frame.tsx";
import { focusIdOfCanvas, openDocumentCanvas, printDocumentCanvas } from "#client/drawing/hosts/document_canvas.tsx";
import { pdfPages } from "#client/drawing/needs.ts";
import { CoverControls } from "#client/drawing/occlusion/cover_controls.tsx";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { provide } from "#libs/shared/service.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import { PdfLoadView } from "../canvas/pdf_load_view.tsx";
import { openedPdfOf, openPdfPages } from "../canvas/pdf_pages.ts";
import { readingToolsOf } from "../highlights/reading_tools.ts";
import { linkedRecordings } from "../needs.ts";
import { isShownAsText, showAsText } from "../text_mode.ts";
import { FindBar } from "./find_bar.tsx";
import { GuidedPages } from "./guided_pages.tsx";
import { HighlightBar } from "./highlight_bar.tsx";
import { OcrNotice } from "./ocr_notice.tsx";
import { ReadingToolbar } from "./reading_toolbar.tsx";
import { SelectionBar } from "./selection_bar.tsx";
import { PdfTextReader } from "./text_reader.tsx";

const { UploadedFile } = BuiltInPowerupCode;

// Runs on import, so this module has to be loaded before `pdfPages` can open anything through this
// provider.
provide(pdfPages, { open: openPdfPages });
/** With what is drawn on them. */
export const printPagesOfPdf = printDocumentCanvas;

/** Pages are measured in points, of which an inch has 72. */
const PIXELS_A_POINT = 96 / 72;

/** A PDF in its pane, to be read, marked and drawn on. */
export function PdfView({ paneId, takesFocus, zibId }: SourceViewProps): ReactElement | null {
  const pdfZib = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId),
    [zibId],
    "PdfView",
  );
  // False while the zib is not there yet. The check is inside the hook because hooks must run in
  // the same order on each render, and so before the early return.
  const isText = useReactive(() => !!pdfZib && isShownAsText(pdfZib.reactOnUpdates() ?? pdfZib), [pdfZib], "isText");
  // Written by `renderControls` and read once the text takes over. A ref, so that setting it while
  // rendering causes no further render.
  const opened = useRef<OpenedPdf>(undefined);
  const pageToShow = useRef<number>(undefined);
  if (!pdfZib) return null;
  if (isText) {
    // Pages count from 1, which is also the answer when no PDF has been opened here yet, as when
    // the pane starts in text mode.
    const firstPage = opened.current?.renderer.getCurrentVisiblePDFPageNumberOneIndexed() ?? 1;
    const showPages = (page: number) => {
      // Stored before the mode changes, because `open` reads it as soon as the canvas comes back.
      pageToShow.current = page;
      void showAsText(pdfZib, false);
    };
    return <PdfTextReader key={zibId} {...{ paneId, pdfZib, firstPage, showPages, takesFocus }} />;
  }
  return (
    <CanvasFrame
      key={zibId}
      open={(element) => {
        void recordUsage("openPDF");
        // The factor is 96 / 72, so a page 612 points wide comes to 816 pixels.
        const canvas = openDocumentCanvas(element, pdfZib, { initialMode: "move", naturalZoom: PIXELS_A_POINT });
        const tools = readingToolsOf(canvas.controller);
        const page = pageToShow.current;
        // Used once: without the reset, a later opening of the canvas would move to this page
        // again.
        pageToShow.current = undefined;
        // The page is set only after the renderer's flag is true. Without a stored page nothing is
        // set, and 0 is no page since they count from 1.
        if (page) void tools?.pdf.renderer.initializedFlag.waitUntilTrue().then(() => tools.setPage(page));
        return canvas;
      }}
      focusId={focusIdOfCanvas(paneId, zibId)}
      takesFocus={() => takesFocus?.() === true && !isWritingOutside(null)}
      className="h-full"
      Toolbar={ReadingToolbar}
      renderControls={(controller) => {
        const tools = readingToolsOf(controller);
        const pdf = openedPdfOf(controller);
        opened.current = pdf;
        return (
          <>
            {pdf && <PdfLoadView pdf={pdf} />}
            <CoverControls controller={controller} zib={pdfZib} />
            {tools && <GuidedPages tools={tools} />}
            {tools && <OcrNotice tools={tools} />}
            {tools && <SelectionBar tools={tools} />}
            {tools && <HighlightBar tools={tools} />}
            {tools && (
              <FindBar find={tools.find} focusId={focusIdOfCanvas(paneId, zibId)} source={controller.element} />
            )}
            <PdfAudioPlayOverlayGate pdfZib={pdfZib} />
          </>
        );
      }}
    />
  );
}

/**
 * A component of its own, so that a change of the linked recording renders this part again and not
 * the whole view. It shows nothing unless there is both a recording and a `Player` to play it.
 */
function PdfAudioPlayOverlayGate({ pdfZib }: { pdfZib: ZibObject }): ReactElement | null {
  const recordingId = useReactive(
    () => pdfZib.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.LinkedAudioRecordingId),
    [pdfZib],
    "pdfAudioPlayOverlayAudioId",
  );
  const { Player } = linkedRecordings();
  return recordingId && Player ? <Player audioRecordingZibId={recordingId} /> : null;
}
