import { type ReactElement, useEffect, useRef, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/unwritten_work.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { DrawingCanvasController } from "../canvas/controller.ts";
import { boundsOfPages, type DrawingPageInfo } from "../items/pages.ts";
import { StoredCanvas } from "../store/stored_canvas.ts";
import { CanvasToolbar } from "../toolbar/toolbar.tsx";
import { runCanvasKey } from "./canvas_keys.ts";
import "./drawing.css";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { InfiniteCanvas } = PowerupSlotCodes.HandwrittenDocument;

/** The canvas of a document, in its pane. */
export function DocumentDrawingCanvas({ paneId, zibId }: SourceViewProps): ReactElement | null {
  const document = useReactive(
    () => getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsyncReactive(zibId),
    [zibId],
    "DocumentDrawingCanvas",
  );
  return document ? <OpenCanvas key={zibId} paneId={paneId} document={document} /> : null;
}

function OpenCanvas({ paneId, document }: { paneId: string; document: ZibObject }): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  const [controller, setController] = useState<DrawingCanvasController>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a canvas is opened once for each document, not for each of its changes
  useEffect(() => {
    const opened = openDocumentCanvas(element.current!, document);
    // For tests and for whoever looks for a fault.
    Object.assign(globalThis, { drawingCanvas: opened.controller });
    setController(opened.controller);
    return opened.close;
  }, [document._id]);

  const focusId = [
    { type: FocusContext.WindowManager },
    { type: FocusContext.WindowPane, key: paneId },
    { type: FocusContext.DocumentDrawingCanvas, key: document._id, blockUndoRedo: true as const },
  ];
  return (
    <div className="flex h-full zq-clr-background-secondary" data-test="Document Drawing Canvas">
      {controller ? <CanvasToolbar controller={controller} /> : <div className="w-[50px] shrink-0" />}
      <div
        ref={element}
        role="application"
        aria-label={translate("Drawing")}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes keys and the pointer itself
        tabIndex={0}
        className="min-w-0 flex-1"
        onFocus={(event) => event.target === event.currentTarget && FocusManager.takeFocus(focusId)}
        onKeyDown={(event) => {
          // Who writes a text means letters.
          if (event.target !== event.currentTarget || event.defaultPrevented) return;
          if (!controller || !runCanvasKey(event.nativeEvent, controller)) return;
          event.preventDefault();
          event.stopPropagation();
        }}
      />
    </div>
  );
}

/** A document that has never been drawn on begins with one page, which is stored with the first stroke. */
const FIRST_PAGES: readonly DrawingPageInfo[] = [{ background: "blank" }];

function openDocumentCanvas(element: HTMLElement, document: ZibObject) {
  const isInfinite = document.getPowerupPropertyBoolean(HandwrittenDocument, InfiniteCanvas);
  const { pagesInfo } = document.getExtraDrawingInfo() as { pagesInfo: DrawingPageInfo[] };
  const pages = isInfinite ? [] : pagesInfo.length > 0 ? pagesInfo : FIRST_PAGES;
  const controller: DrawingCanvasController = new DrawingCanvasController(element, {
    knowledgeBaseId: document.owner,
    documentId: document._id,
    bounds: isInfinite ? { type: "infinite" } : boundsOfPages(pages),
    pagesInfo: pages,
    write: (record) => stored.write(record),
  });
  const { saveCoordinator, store } = controller;
  const stored = new StoredCanvas(
    document,
    store,
    (itemId) => saveCoordinator.isDirty(itemId),
    (info) => info.pagesInfo.length > 0 && !isInfinite && controller.showPages(info.pagesInfo),
  );
  void stored.load();
  const forgetWork = unwrittenWork.add({
    has: () => saveCoordinator.hasUnsavedWork(),
    write: () => saveCoordinator.flushPendingSaveWork(),
  });
  const close = async () => {
    stored.dispose();
    await controller.dispose();
    forgetWork();
  };
  // One that could not be written stays on the list: the window asks before it closes.
  return { controller, close: () => void close().catch(() => {}) };
}
