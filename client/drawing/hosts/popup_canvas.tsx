/*
 * Opens the drawing of a line on a canvas in a popup, either to be drawn on or only to be looked
 * at. Both ways take fixed bounds from boundsOf, hand CanvasFrame a function that builds the
 * controller, and fill its store afterwards through showItems. When editing, one PictureCards
 * object receives what the canvas writes, hears of each change in the store and feeds the card
 * choices below the canvas.
 */
import { type ReactElement, useState } from "react";
import "#client/model/payloads/drawing_holders.ts";
import { drawingOf, ownLinkedDrawings, ownPicture, readLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import { pictureAt, placeOfImage } from "#client/model/payloads/pictures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import type { DrawingElement } from "#client/records/rich_text.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PopupHostId, type PopupOptions, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { DrawingCanvasController } from "../canvas/controller.ts";
import { readItem } from "../items/drawing_item.ts";
import type { DrawingBounds } from "../items/pages.ts";
import { areasOfImage } from "../occlusion/areas.ts";
import { CardChoices, toggleByKey } from "../occlusion/card_choices.tsx";
import { CoverControls, ZoomButtons } from "../occlusion/cover_controls.tsx";
import { PictureCards } from "../occlusion/picture_cards.ts";
import { CanvasFrame, type OpenedCanvas } from "./canvas_frame.tsx";

const DEFAULT_SIZE = 800;
/**
 * Counts twice, in the height of the footer and in that of the popup, so that the canvas does not
 * shrink when the choices appear, as long as the window has room.
 */
const CHOICES_HEIGHT = 52;
/**
 * Shared by both popups, which also share one popup host.
 */
const FOCUS_ID: FocusId = [{ type: FocusContext.Drawing, key: "drawing_popup_editor", blockUndoRedo: true }];

interface PopupCanvasProps {
  zib: ZibObject;
  drawing: DrawingElement;
  bounds: Extract<DrawingBounds, { type: "fixed" }>;
}

/** As it is now: what was drawn on it a moment ago may still have been on its way when it was clicked. */
export async function editLinkedDrawing(zib: ZibObject, clicked: DrawingElement, numBefore?: number): Promise<void> {
  await ownLinkedDrawings(zib);
  const place = placeOfImage(zib, clicked, numBefore);
  if (place) await ownPicture(zib, place);
  // The element is read again from its place, as the steps before may have replaced it. The
  // clicked one serves when no place or picture is found.
  openDrawingPopup(zib, ((place && pictureAt(zib, place)) as DrawingElement | undefined) ?? clicked);
}

/** A popup that is nothing but a canvas, as large as that. A press beside it closes it. */
export function openCanvasPopup(canvas: ReactElement, options?: PopupOptions): void {
  setPopupContent(
    canvas,
    {
      allowClickOutsideToCancel: true,
      allowCloseButtonToCancel: false,
      forcePopup: true,
      overrideDimensions: true,
      noRadius: true,
      contentClassName: "",
      ...options,
    },
    PopupHostId.INLINE_DRAWING_POPUP,
  );
  void recordUsage(Trackables.OpenDrawingEditor);
}

/** Makes pale what lies beside the page or the picture, since the line won't show it. Goes over the items. */
export function veilAround({ width, height }: PopupCanvasProps["bounds"]): HTMLElement {
  const veil = document.createElement("div");
  veil.className = "drawing-veil-around";
  Object.assign(veil.style, { width: `${width}px`, height: `${height}px` });
  return veil;
}

/** A drawing of a line, large enough to be drawn on. A press beside it closes it. */
export function openDrawingPopup(zib: ZibObject, drawing: DrawingElement, onClose?: () => void): void {
  openCanvasPopup(<PopupEditorDrawingCanvas zib={zib} drawing={drawing} bounds={boundsOf(drawing)} />, { onClose });
}

/**
 * Answers fixed bounds in each case, since the popups compute their size from them. Stored fixed
 * bounds win over the size of the element; otherwise a missing side becomes 800, so a width of 720
 * alone gives 720 by 800.
 */
function boundsOf(drawing: DrawingElement): PopupCanvasProps["bounds"] {
  const stored = drawingOf(drawing).bounds;
  const size = { width: drawing.width ?? DEFAULT_SIZE, height: drawing.height ?? DEFAULT_SIZE };
  return stored?.type === "fixed" ? stored : { type: "fixed", ...size };
}

/** A drawing in notes of others. */
export function showLinkedDrawing(zib: ZibObject, drawing: DrawingElement): void {
  const bounds = boundsOf(drawing);
  const open = (element: HTMLElement): OpenedCanvas => {
    const controller = new DrawingCanvasController(element, {
      knowledgeBaseId: zib.owner,
      documentId: zib._id,
      bounds,
      pagesInfo: [{ background: "blank", width: bounds.width, height: bounds.height }],
      readOnly: true,
      // The controller is given a write function here as well, but nothing of this canvas is
      // stored.
      write: async () => {},
    });
    // Not waited for, because the controller has to be answered at once. The canvas is empty until
    // the items have been read.
    void showItems(controller, zib, drawing);
    return { controller };
  };
  // Leaves 16 pixels on each side: 720 by 400 becomes 752 by 432, unless the window is too small
  // for it.
  const size = { width: `min(${bounds.width + 32}px, 94vw)`, height: `min(${bounds.height + 32}px, 90vh)` };
  openCanvasPopup(
    <div className="flex flex-col" style={size}>
      <CanvasFrame
        open={open}
        focusId={FOCUS_ID}
        className="min-h-0 flex-1"
        takesFocus={() => true}
        Toolbar={ZoomButtons}
      />
    </div>,
  );
}

async function showItems({ store }: DrawingCanvasController, zib: ZibObject, drawing: DrawingElement): Promise<void> {
  const items = await readLinkedDrawing(zib.owner, drawing);
  // Added as coming from storage, so that they are not taken for new strokes. Items that readItem
  // can't read are left out.
  store.applyFromStorage(() => store.addItems(items.flatMap((item) => readItem(item) ?? [])));
}

function PopupEditorDrawingCanvas({ zib, drawing, bounds }: PopupCanvasProps): ReactElement {
  const usesCards = editingSettings.enableFlashcardFeatures.useHook();
  // Made once for as long as the popup is mounted: a later render with another drawing keeps the
  // first object, which the canvas and the choices share.
  const [cards] = useState(() => new PictureCards(zib, drawing.imgId, areasOfImage(drawing)));
  const [controller, setController] = useState<DrawingCanvasController>();
  // Covers that exist already are enough, and so is a tool whose name starts with "occlusion".
  // Until the canvas has opened there is no controller, and the covers alone decide.
  const isCovering = useReactive(
    () => cards.hasCovers || controller?.getCurrentMode().startsWith("occlusion"),
    [cards, controller],
    "isCoveringDrawing",
  );
  const open = (element: HTMLElement): OpenedCanvas => {
    const controller = new DrawingCanvasController(element, {
      knowledgeBaseId: zib.owner,
      documentId: zib._id,
      bounds,
      pagesInfo: [{ background: "blank", width: bounds.width, height: bounds.height }],
      hasOcclusion: usesCards,
      write: (record) => cards.write(record as never),
    });
    controller.overlay.append(veilAround(bounds));
    setController(controller);
    // Subscribed before the stored items are added, so the cards hear of those too. They get the
    // whole list each time, not just the change.
    controller.store.subscribe(() => cards.noteDrawn(controller.store.getItemsArray()));
    void showItems(controller, zib, drawing);
    return { controller };
  };
  // With bounds of 720 by 400 the popup is 802 wide and 520 high, since 432 is below the minimum.
  // The choices raise that to 572. Bounds 600 high give 632, or 684 with the choices.
  const hasChoices = usesCards && isCovering;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its switch does the same
    <div
      className="flex flex-col"
      onKeyDown={(event) => usesCards && toggleByKey(event, zib)}
      style={{
        width: `min(${bounds.width + 82}px, 94vw)`,
        height: `min(${Math.max(520, bounds.height + 32) + (hasChoices ? CHOICES_HEIGHT : 0)}px, 90vh)`,
      }}
    >
      <CanvasFrame
        open={open}
        focusId={FOCUS_ID}
        className="min-h-0 flex-1"
        takesFocus={() => true}
        renderControls={(opened) => <CoverControls controller={opened} zib={zib} />}
      />
      {hasChoices && (
        <footer
          className="flex shrink-0 items-center gap-2 border-t px-4 text-ui zq-clr-background-elevated"
          style={{ height: CHOICES_HEIGHT }}
        >
          <CardChoices zib={zib} cards={cards} hasHint />
        </footer>
      )}
    </div>
  );
}
