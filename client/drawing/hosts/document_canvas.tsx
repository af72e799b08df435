/*
 * Connects a document's drawing to a canvas, in a pane or on a detached element for printing.
 * openDocumentCanvas builds the parts in a fixed order: the last view, the controller, the store
 * that fills it, then the PDF beneath. It answers a close function that undoes this but leaves the
 * controller alive, so printing disposes of that itself afterwards. Open controllers are kept in
 * one set for the whole module, through which saving and printing find a canvas by its document.
 */
import type { ReactElement } from "react";
import { askForText } from "#client/editor/line/text_question.tsx";
import { openLines } from "#client/model/lines/needs.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { drawingToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { type ControllerOptions, DrawingCanvasController } from "../canvas/controller.ts";
import { printCanvas } from "../export/print_canvas.ts";
import { HandwritingMenu } from "../handwriting/handwriting_menu.tsx";
import { boundsOfPages, type DrawingPageInfo, type ExtraDrawingInfo } from "../items/pages.ts";
import { CoverControls } from "../occlusion/cover_controls.tsx";
import { StoredCanvas } from "../store/stored_canvas.ts";
import { CanvasFrame, type OpenedCanvas } from "./canvas_frame.tsx";
import { LastView } from "./last_view.ts";
import { offerMissingPages } from "./missing_pages.ts";
import { layOverPdf, whenPdfIsLoaded } from "./pdf_layer.ts";
import { WritingWindowControl } from "./writing_window.tsx";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { InfiniteCanvas } = PowerupSlotCodes.HandwrittenDocument;

/** The canvas of a document, in its pane. */
export function DocumentDrawingCanvas({ paneId, takesFocus, zibId }: SourceViewProps): ReactElement | null {
  const document = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId),
    [zibId],
    "DocumentDrawingCanvas",
  );
  const toolbarPosition = drawingToolbarPosition.useHook();
  // The hooks stand above this return, because React needs the same hooks in every render, also
  // while the document is still being found.
  if (!document) return null;
  const focusId = focusIdOfCanvas(paneId, zibId);
  const open = (element: HTMLElement) => openDocumentCanvas(element, document);
  return (
    <CanvasFrame
      key={zibId}
      open={open}
      focusId={focusId}
      className="h-full"
      takesFocus={takesFocus}
      toolbarPosition={toolbarPosition}
      renderControls={(controller) => (
        <>
          <CoverControls controller={controller} zib={document} />
          <WritingWindowControl controller={controller} />
        </>
      )}
      renderBesideTools={(controller) => <HandwritingMenu controller={controller} document={document} />}
    />
  );
}

/**
 * Runs from the window to the pane to the canvas. The pane is part of it, so a document shown in
 * two panes has two different ids.
 */
export const focusIdOfCanvas = (paneId: string, zibId: string): FocusId => [
  { type: FocusContext.WindowManager },
  { type: FocusContext.WindowPane, key: paneId },
  { type: FocusContext.DocumentDrawingCanvas, key: zibId, blockUndoRedo: true },
];

/**
 * A canvas holds the document object it was opened with, so the present state is looked up for the
 * name, without making the caller reactive. A document without a key counts as an empty text.
 */
const nameOf = (document: ZibObject) => richTextToString((document.refind({ reactive: false }) ?? document).key ?? []);

/** A canvas shows no title that could be typed in. */
async function rename(document: ZibObject, canvas: HTMLElement): Promise<void> {
  // Puts the question near the middle of the top edge: a canvas 1000 wide gives 320 from its left,
  // while one 300 wide would give -30 and gets 16.
  const { x, y, width } = canvas.getBoundingClientRect();
  const name = await askForText({
    anchor: new DOMRect(x + Math.max(16, width / 2 - 180), y, 0, 0),
    label: translate("Name"),
    before: nameOf(document),
  });
  // An empty answer changes nothing. The name is read again, as it may have changed while the
  // question was open.
  if (name && name !== nameOf(document)) await openLines().rewrite(document, (text) => ({ ...text, key: [name] }));
}

/** A document that has never been drawn on begins with one page, which is stored with the first change of pages. */
const FIRST_PAGES: readonly DrawingPageInfo[] = [{ background: "blank" }];

/** Who turns the pages is still on the way. */
const WRITE_VIEW_AFTER_MS = 5000;

const openCanvases = new Set<DrawingCanvasController>();

const openCanvasesOf = (document: ZibObject) =>
  [...openCanvases].filter(({ options }) => options.documentId === document._id);

/** What was drawn a moment ago waits for a pause. Whoever reads the drawing from the notes needs it there. */
export async function storeOpenCanvases(document: ZibObject): Promise<void> {
  await Promise.all(openCanvasesOf(document).map(({ saveCoordinator }) => saveCoordinator.flushPendingSaveWork()));
}

/** Also when it is shown nowhere. */
export async function printDocumentCanvas(document: ZibObject): Promise<void> {
  // A canvas opened for printing is in the set too, but its element hangs in no page, so it is
  // passed over.
  const shown = openCanvasesOf(document).find(({ element }) => element.isConnected);
  if (shown) {
    await printCanvas(shown);
    return;
  }
  const element = globalThis.document.createElement("div");
  // Without the right to change pages, no offer of missing pages pops up for a canvas that nobody
  // sees.
  const { controller, close } = openDocumentCanvas(element, document, { canChangePages: false });
  try {
    await whenPdfIsLoaded(controller);
    await printCanvas(controller);
  } finally {
    close?.();
    await controller.dispose();
  }
}

/** Stored with the document, over its PDF when it has one. */
export function openDocumentCanvas(
  element: HTMLElement,
  document: ZibObject,
  options?: Partial<ControllerOptions>,
): OpenedCanvas {
  const isInfinite = document.getPowerupPropertyBoolean(HandwrittenDocument, InfiniteCanvas);
  const { pagesInfo } = document.getExtraDrawingInfo() as ExtraDrawingInfo;
  const pages = isInfinite ? [] : pagesInfo.length > 0 ? pagesInfo : FIRST_PAGES;
  // Comes before the controller, which needs the stored view. The function is not called during
  // construction, so it may name a controller that does not exist yet.
  const lastView = new LastView(document, () => controller.getView());
  const controller: DrawingCanvasController = new DrawingCanvasController(element, {
    knowledgeBaseId: document.owner,
    documentId: document._id,
    bounds: isInfinite ? { type: "infinite" } : boundsOfPages(pages),
    pagesInfo: pages,
    initialView: lastView.stored,
    hasOcclusion: true,
    canChangePages: !isInfinite,
    getName: () => nameOf(document),
    getMenu: () => [{ label: translate("Rename"), action: () => void rename(document, element) }, "divider"],
    // The store behind this is made below, from the controller itself, so nothing may be written
    // before then.
    write: (record) => stored.write(record),
    ...options,
  });
  const stored = new StoredCanvas(
    document,
    controller.store,
    (itemId) => controller.saveCoordinator.isDirty(itemId),
    (info) => info.pagesInfo.length > 0 && !isInfinite && controller.showPages(info.pagesInfo),
  );
  controller.whenLoaded = stored.load();
  let isClosed = false;
  let takeOfferBack = () => {};
  void controller.whenLoaded.then(() => {
    // Closing may come before loading has ended. An offer made after that would stay on the
    // screen, since close has already run.
    if (isClosed) return;
    stored.numberOldItems({ isKept: !controller.options.readOnly });
    if (controller.options.canChangePages) takeOfferBack = offerMissingPages(controller);
  });
  const forgetView = unwrittenWork.add({ has: () => lastView.hasChanged(), write: () => lastView.write() });
  // Nobody closes a canvas whose computer runs out of power.
  const viewTimer = new NamedTimer("canvas-view", () => void lastView.write(), WRITE_VIEW_AFTER_MS);
  // Each rest starts the wait anew: rests at 0 and 3 seconds lead to one write at 8.
  const stopWatchingView = controller.zoomModule.rests.addListener(() => viewTimer.startOrRestart());
  const leavePdf = layOverPdf(controller, document._id);
  openCanvases.add(controller);
  const close = () => {
    isClosed = true;
    openCanvases.delete(controller);
    takeOfferBack();
    leavePdf?.();
    stored.dispose();
    stopWatchingView();
    viewTimer.cancel();
    // The view is read from the controller as soon as write is called, so close has to run before
    // the controller is disposed of. The entry in unwrittenWork goes only after the write has
    // ended.
    void lastView.write().then(forgetView);
  };
  return { controller, close };
}
