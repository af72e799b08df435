/*
 * Opens a source in the reader, choosing a pane for it, or opens one at a given page. The choice
 * goes in order: a popup on a phone, the place where the source is already open, beside the
 * editor, in the pane the user came from, and last wherever the panes open it. openSourceAtPage
 * does not use that order; it shows or zooms into the source and then waits for its viewer.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { failures } from "#client/runtime/needs.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { Env } from "#libs/shared/env.ts";
import { readerPanes } from "../needs.ts";
import { showAsText } from "../text_mode.ts";
import { findPdfViewer, waitForPdfViewer } from "./open_viewers.ts";

export interface OpenReaderOptions {
  forceOtherPane?: boolean;
  /** The document whose source was clicked. */
  fromDocumentSourcePill?: ZibObject;
  newPaneIsFirst?: boolean;
}

/** In percent of the window. */
const SHARE_OF_READER = 50;

/** Beside the notes from which the user comes, so that both are seen. */
export async function openPDFOrWebOrAudioReader(
  source: ZibObject | undefined,
  focusPath?: FocusId,
  { forceOtherPane = false, fromDocumentSourcePill, newPaneIsFirst }: OpenReaderOptions = {},
): Promise<void> {
  if (!source) return;
  const isFromSidebar = focusPath?.some(({ type }) => type === FocusContext.DocumentSidebar);
  FastSession.openLearningPageTab.set("PDF");
  const panes = readerPanes();
  if (Env.mobile.mode.isPhone && fromDocumentSourcePill && source.hasPowerup(BuiltInPowerupCode.UploadedFile)) {
    (await import("../view/linked_pdf_phone_popup.tsx")).openLinkedPDFPhonePopup(source);
    return;
  }
  // A focus path from the document sidebar is not used to find a pane.
  const pane = panes.paneOf(isFromSidebar ? undefined : focusPath);
  // A source that is already open is only brought up, whatever the options ask for.
  if (panes.showOpened(source._id)) return;
  if (pane?.isEditor) {
    // A given newPaneIsFirst counts even when it is false. Without one, the reader comes first
    // unless the editor is on the left.
    const isFirst = newPaneIsFirst ?? panes.sideOfEditor() !== "left";
    panes.openBeside(source, pane.paneId, { isFirst, share: SHARE_OF_READER });
  } else if (pane) panes.openIn(source, pane.paneId);
  else {
    // Coming from a source pill implies the other pane, even without forceOtherPane. A drawing is
    // not passed on as the partner.
    panes.open(source, {
      inOtherPane: forceOtherPane || fromDocumentSourcePill !== undefined,
      pairedWith: fromDocumentSourcePill?.isDrawing() ? undefined : fromDocumentSourcePill,
    });
  }
}

/** Finishes when the page is shown. */
export async function openSourceAtPage(place: {
  knowledgeBaseId: string;
  sourceZibId: string;
  page: number;
}): Promise<void> {
  const { knowledgeBaseId, sourceZibId, page } = place;
  const source = await getZibCollection(knowledgeBaseId).findOneAsync(sourceZibId);
  if (!source) throw new Error("Zib not found");
  // The page is set on a PDF viewer, so text mode has to be off before the wait for one begins.
  await showAsText(source, false);
  if (!readerPanes().showOpened(sourceZibId)) await source.zoomIntoZib({ skipSpecialPageNavigation: true });
  const viewer = await waitForPdfViewer(sourceZibId);
  if (viewer) return viewer.setPage(page);
  const error = new Error("Timed out waiting for PDF to open");
  // The state is read after the wait has ended, so the report tells how things stood when it was
  // given up.
  failures().report(error, `openSourceAtPage: ${stateOfViewer(sourceZibId)}`);
  throw error;
}

function stateOfViewer(sourceZibId: string): string {
  const viewer = findPdfViewer(sourceZibId);
  // Asked without an id, findPdfViewer tells whether some other PDF is open instead.
  if (!viewer) return findPdfViewer() ? "different-source" : "no-viewer";
  // Failure is asked about first, so a failed viewer is not reported as ready.
  return viewer.hasFailed() ? "pdf-load-error" : viewer.isReady() ? "pdf-ready" : "no-pdf";
}
