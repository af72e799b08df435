/*
 * Opens an image of a line in a popup where it can be drawn on, cropped or covered for cards.
 * openImagePopup measures the image, finds its place in the zib and stores a measured drawing
 * there; only then does it show OcclusionEditor with the stored picture. What is drawn goes from
 * the canvas through PictureCards into storage, while a crop goes through cropPicture. Once the
 * popup is open, the picture is found by its imgId and no longer by the place it had at the start.
 */
import { type ReactElement, useState } from "react";
import "#client/model/payloads/drawing_holders.ts";
import { SMALLEST_PERCENT } from "#client/editor/images/image_actions.ts";
import { cropOf } from "#client/editor/images/image_element.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { ownLinkedDrawings, ownPicture, readLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import { changePicture, pictureAt, placeOfImage, placeOfPicture } from "#client/model/payloads/pictures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { dismissPopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DrawingCanvasController } from "../canvas/controller.ts";
import { CanvasFrame, type OpenedCanvas } from "../hosts/canvas_frame.tsx";
import { readItem } from "../items/drawing_item.ts";
import type { DrawingBounds } from "../items/pages.ts";
import type { Box } from "../items/points.ts";
import { areasOfImage, boundsOfImage, measuredDrawing, seenPartOf } from "./areas.ts";
import { CardChoices, toggleByKey } from "./card_choices.tsx";
import { CoverControls, ZoomButtons } from "./cover_controls.tsx";
import { CoverWordsButton } from "./cover_words.tsx";
import { CoversBeside } from "./covers_beside.tsx";
import { PictureCropMode } from "./crop_tool.ts";
import { PictureCards } from "./picture_cards.ts";
import "./occlusion.css";
import { openCanvasPopup, veilAround } from "../hosts/popup_canvas.tsx";

/**
 * In units of the drawing. Smaller images keep their own size.
 */
const LARGEST_SIDE = 1600;

/**
 * Each value is also the name of a canvas mode, as it goes straight to setMode.
 */
export type FirstTool = "occlusion_box" | "pen" | "crop";
/**
 * A function, so that the titles are translated when a popup opens and not when the module loads.
 */
const titles = (): Record<FirstTool, string> => ({
  occlusion_box: translate("Make Image Occlusion Flashcards"),
  pen: translate("Draw on Image"),
  crop: translate("Crop Image"),
});

/** Opens an image of a line to draw on it, to crop it, or to cover parts of it. Each of those becomes a card. */
export async function openImagePopup(
  zib: ZibObject,
  image: ImageElement,
  tool: FirstTool,
  numBefore = 0,
): Promise<void> {
  const size = await sizeOfImage(image);
  await ownLinkedDrawings(zib);
  // Undefined both when the image could not be measured and when it has no place in the zib, so
  // one check answers both before anything is written to the picture.
  const place = size && placeOfImage(zib, image, numBefore);
  if (!place) {
    toast.error(translate("The image could not be loaded."));
    return;
  }
  await ownPicture(zib, place);
  await changePicture(zib, place, (now) => ({ drawingData: measuredDrawing(now as ImageElement, size) }));
  // Read again, because the image passed in is older than the two changes above. The editor takes
  // its imgId, covers and bounds from this one.
  const stored = pictureAt(zib, place) as ImageElement;
  openCanvasPopup(<OcclusionEditor zib={zib} image={stored} tool={tool} bounds={boundsOfImage(stored)} />, {
    "aria-label": titles()[tool],
  });
}

interface OcclusionEditorProps {
  zib: ZibObject;
  image: ImageElement;
  tool: FirstTool;
  /**
   * The whole picture, even when it is cropped. Canvas page, picture element, veil and crop tool
   * share this size, which keeps them aligned.
   */
  bounds: Extract<DrawingBounds, { type: "fixed" }>;
}

function OcclusionEditor({ zib, image, tool, bounds }: OcclusionEditorProps): ReactElement {
  const imgId = image.imgId!;
  const usesCards = editingSettings.enableFlashcardFeatures.useHook();
  // Made once and kept across renders, since it remembers the chosen order and which cards were
  // off. The covers given here are only its start; noteDrawn replaces them.
  const [cards] = useState(() => new PictureCards(zib, imgId, areasOfImage(image)));
  const open = (element: HTMLElement): OpenedCanvas => {
    const controller = new DrawingCanvasController(element, {
      knowledgeBaseId: zib.owner,
      documentId: zib._id,
      bounds,
      pagesInfo: [{ background: "transparent", width: bounds.width, height: bounds.height }],
      hasOcclusion: usesCards,
      isOnPicture: true,
      // Strokes and covers alike go through the cards, which turn off the cards of new covers,
      // where the order asks for that, before the drawing is saved.
      write: (record) => cards.write(record as never),
    });
    const picture = new Image(bounds.width, bounds.height);
    picture.src = addressOfFile(image.url, zib.owner);
    picture.draggable = false;
    // A style sheet that limits the width of images would shrink the picture under its covers.
    picture.style.maxWidth = "none";
    controller.underlay.append(picture);
    const cropMode = new PictureCropMode({
      zoomModule: controller.zoomModule,
      size: bounds,
      crop: cropOf(image),
      onCrop: (crop) => void cropPicture(zib, imgId, crop),
    });
    controller.overlay.append(veilAround(bounds), cropMode.element);
    controller.addMode("crop", cropMode);
    // Comes after addMode, because the first tool may be "crop".
    controller.setMode(tool);
    const { store } = controller;
    // The number of cards follows the canvas, so a cover counts before it is written.
    store.subscribe(() => cards.noteDrawn(store.getItemsArray()));
    // The canvas is handed over without waiting for the stored items, which appear once they are
    // read. An item that readItem gives nothing for is left out.
    void readLinkedDrawing(zib.owner, image).then((items) =>
      store.applyFromStorage(() => store.addItems(items.flatMap((item) => readItem(item) ?? []))),
    );
    return { controller };
  };
  // The popup is at least 640 by 580 pixels and grows with the picture up to the window's limits:
  // a picture of 1000 by 400 asks for 1130 by 580.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its switch does the same
    <div
      className="flex flex-col"
      onKeyDown={(event) => usesCards && toggleByKey(event, zib)}
      style={{
        width: `min(${Math.max(640, bounds.width + 130)}px, 94vw)`,
        height: `min(${Math.max(580, bounds.height + 132)}px, 90vh)`,
      }}
    >
      <CanvasFrame
        open={open}
        focusId={[{ type: FocusContext.Drawing, key: `${image.url}_popup_editor`, blockUndoRedo: true }]}
        className="min-h-0 flex-1"
        takesFocus={() => true}
        renderControls={(controller) => (
          <>
            <CoverControls controller={controller} zib={zib} />
            <ZoomButtons controller={controller} />
            <CropHint controller={controller} />
            {usesCards && <CoversBeside controller={controller} picture={{ x: 0, y: 0, ...bounds }} />}
            {usesCards && (
              <div className="absolute right-4 bottom-3">
                <CoverWordsButton {...{ controller, zib }} getImage={() => imageOf(zib, imgId) ?? image} />
              </div>
            )}
          </>
        )}
      />
      <footer className="flex h-[52px] shrink-0 items-center justify-end gap-2 border-t px-4 text-ui zq-clr-background-elevated">
        {usesCards && <CardChoices zib={zib} cards={cards} hasHint={tool === "occlusion_box"} />}
        <Button kind="primary" className="ml-4" onClick={() => void dismissPopup()}>
          {translate("Done")}
        </Button>
      </footer>
    </div>
  );
}

function CropHint({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  const isCropping = useReactive(() => controller.getCurrentMode() === "crop", [controller], "isCropping");
  if (!isCropping) return null;
  return (
    <p className="pointer-events-none absolute bottom-8 left-1/2 w-max max-w-[90%] -translate-x-1/2 rounded-md px-3 py-2 text-ui shadow-50 zq-clr-background-elevated">
      {translate("Drag over the part that should stay. A click brings the whole image back.")}
    </p>
  );
}

/** Where the image has a size in the line, what stays is shown as large as before. */
async function cropPicture(zib: ZibObject, imgId: string, crop?: Box): Promise<void> {
  // Looked up at the time of the crop, since the line may have changed while the popup was open.
  // Without a place the crop is dropped.
  const place = placeOfPicture(zib, imgId);
  if (!place) return;
  await changePicture(zib, place, (now) => {
    const image = now as ImageElement;
    const { height, width } = boundsOfImage(image);
    // The bounds are built anew, so a call without a crop removes an earlier one.
    const drawingData = {
      ...image.drawingData,
      bounds: { type: "fixed" as const, width, height, ...(crop && { crop }) },
    };
    // The new visible width against the one before: cropping 1000 units to 400 gives 0.4 and turns
    // 50 percent into 20. Bringing the whole back gives 2.5, and 50 again, unless a limit cut in.
    const growth = (crop?.width ?? width) / seenPartOf(image).width;
    const percent = image.percent && Math.min(100, Math.max(SMALLEST_PERCENT, Math.round(image.percent * growth)));
    // An image without a percent gets none.
    return { drawingData, ...(percent && { percent }) };
  });
}

/**
 * Reads the picture anew on each call, so that it includes what was saved since the popup opened.
 */
const imageOf = (zib: ZibObject, imgId: string) => {
  const place = placeOfPicture(zib, imgId);
  return place && (pictureAt(zib, place) as ImageElement | undefined);
};

/** The picture's own proportions: a guess would squash it, and its covers would lie on other words. */
async function sizeOfImage(image: ImageElement): Promise<{ width: number; height: number } | undefined> {
  const element = new Image();
  element.src = addressOfFile(image.url);
  // An image that cannot be read has no width.
  await element.decode().catch(() => {});
  const { naturalWidth: width, naturalHeight: height } = element;
  // Also keeps a zero out of the division below.
  if (!width || !height) return undefined;
  // 3200 by 2400 is halved to 1600 by 1200, while 800 by 600 stays, as the scale is at most 1.
  const scale = Math.min(1, LARGEST_SIDE / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}
