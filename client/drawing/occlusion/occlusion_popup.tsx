import { type ReactElement, useState } from "react";
import "#client/model/payloads/drawing_items.ts";
import { SMALLEST_PERCENT } from "#client/editor/images/image_actions.ts";
import { cropOf } from "#client/editor/images/image_element.ts";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { ownLinkedDrawings, readLinkedDrawing, saveLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import { changePicture, ownPicture, pictureAt, placeOfImage, placeOfPicture } from "#client/model/payloads/pictures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CardsIcon } from "#client/ui/icons/icons.ts";
import { dismissPopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DrawingCanvasController } from "../canvas/controller.ts";
import { CanvasFrame, type OpenedCanvas } from "../hosts/canvas_frame.tsx";
import { type DrawingItem, readItem } from "../items/drawing_item.ts";
import type { DrawingBounds } from "../items/pages.ts";
import type { Box } from "../items/points.ts";
import { areasOfImage, boundsOfImage, measuredDrawing, seenPartOf } from "./areas.ts";
import { CoverControls, ZoomButtons } from "./cover_controls.tsx";
import { CoverWordsButton } from "./cover_words.tsx";
import { PictureCropMode } from "./crop_tool.ts";
import "./occlusion.css";
import { openCanvasPopup } from "../hosts/popup_canvas.tsx";

type Order = "random" | "sequence";
const LARGEST_SIDE = 1600;

export type FirstTool = "occlusion_box" | "pen" | "crop";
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
  const place = size && placeOfImage(zib, image, numBefore);
  if (!place) {
    toast.error(translate("The image could not be loaded."));
    return;
  }
  await ownPicture(zib, place);
  await changePicture(zib, place, (now) => ({ drawingData: measuredDrawing(now as ImageElement, size) }));
  const stored = pictureAt(zib, place) as ImageElement;
  // The covers of a copy are new ones.
  if (stored.practiceInOrder) await setOrder(zib, stored.imgId!, "sequence");
  openCanvasPopup(<OcclusionEditor zib={zib} image={stored} tool={tool} bounds={boundsOfImage(stored)} />, {
    "aria-label": titles()[tool],
  });
}

interface OcclusionEditorProps {
  zib: ZibObject;
  image: ImageElement;
  tool: FirstTool;
  bounds: Extract<DrawingBounds, { type: "fixed" }>;
}

function OcclusionEditor({ zib, image, tool, bounds }: OcclusionEditorProps): ReactElement {
  const imgId = image.imgId!;
  const usesCards = editingSettings.enableFlashcardFeatures.useHook();
  const [clozeIds] = useState(() => new ReactiveVar(clozeIdsOf(areasOfImage(image)), Object.is, "coverClozeIds"));
  const open = (element: HTMLElement): OpenedCanvas => {
    const controller = new DrawingCanvasController(element, {
      knowledgeBaseId: zib.owner,
      documentId: zib._id,
      bounds,
      pagesInfo: [{ background: "transparent", width: bounds.width, height: bounds.height }],
      hasOcclusion: usesCards,
      isOnPicture: true,
      write: async (record) => {
        await saveLinkedDrawing(zib, imgId, record as never);
        if (orderOf(zib, imgId) === "sequence") await setOrder(zib, imgId, "sequence");
      },
    });
    const picture = new Image(bounds.width, bounds.height);
    picture.src = addressOfFile(image.url, zib.owner);
    picture.draggable = false;
    picture.style.maxWidth = "none";
    controller.underlay.append(picture);
    const cropMode = new PictureCropMode({
      zoomModule: controller.zoomModule,
      size: bounds,
      crop: cropOf(image),
      onCrop: (crop) => void cropPicture(zib, imgId, crop),
    });
    controller.overlay.append(cropMode.element);
    controller.addMode("crop", cropMode);
    controller.setMode(tool);
    const { store } = controller;
    store.subscribe(() => clozeIds.set(clozeIdsOf(store.getItemsArray())));
    void readLinkedDrawing(zib.owner, image).then((items) =>
      store.applyFromStorage(() => store.addItems(items.flatMap((item) => readItem(item) ?? []))),
    );
    return { controller };
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its switch does the same
    <div
      className="flex flex-col"
      onKeyDown={(event) => {
        const isWriting = (event.target as Element).closest("input, textarea, [contenteditable]");
        if (!usesCards || event.defaultPrevented || isWriting) return;
        if (!matchesShortcutAction(event.nativeEvent, "ImageOcclusionToggleForceRevealOtherClozes")) return;
        event.preventDefault();
        event.stopPropagation();
        void zib.toggleHideAllTestOne();
      }}
      style={{
        width: `min(${Math.max(640, bounds.width + 130)}px, 94vw)`,
        height: `min(${Math.max(580, bounds.height + 132)}px, 90vh)`,
      }}
    >
      <CanvasFrame
        open={open}
        focusId={[{ type: FocusContext.Drawing, key: `${image.url}_popup_editor`, blockUndoRedo: true }]}
        className="min-h-0 flex-1"
        takesFocus
        renderControls={(controller) => (
          <>
            <CoverControls controller={controller} zib={zib} />
            <ZoomButtons controller={controller} />
            <CropHint controller={controller} />
            {usesCards && (
              <div className="absolute right-4 bottom-3">
                <CoverWordsButton
                  {...{ controller, zib, image, bounds }}
                  getSeenPart={() => seenPartOf(imageOf(zib, imgId) ?? image)}
                />
              </div>
            )}
          </>
        )}
      />
      <footer className="flex h-[52px] shrink-0 items-center justify-end gap-2 border-t px-4 text-ui zq-clr-background-elevated">
        {usesCards && <CardChoices zib={zib} imgId={imgId} tool={tool} clozeIds={clozeIds} />}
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
  const place = placeOfPicture(zib, imgId);
  if (!place) return;
  await changePicture(zib, place, (now) => {
    const image = now as ImageElement;
    const { height, width } = boundsOfImage(image);
    const drawingData = {
      ...image.drawingData,
      bounds: { type: "fixed" as const, width, height, ...(crop && { crop }) },
    };
    const growth = (crop?.width ?? width) / seenPartOf(image).width;
    const percent = image.percent && Math.min(100, Math.max(SMALLEST_PERCENT, Math.round(image.percent * growth)));
    return { drawingData, ...(percent && { percent }) };
  });
}

/** One card for each cloze: two covers may share one. */
const clozeIdsOf = (items: readonly DrawingItem[]): readonly string[] => [
  ...new Set(items.flatMap(({ occlusionCard }) => occlusionCard?.cId ?? [])),
];

interface CardChoicesProps {
  zib: ZibObject;
  imgId: string;
  tool: FirstTool;
  clozeIds: ReactiveVar<readonly string[]>;
}

function CardChoices({ zib, imgId, tool, clozeIds }: CardChoicesProps): ReactElement {
  const { hidesAll, order, count } = useReactive(
    () => {
      const now = zib.reactOnUpdates() ?? zib;
      const order = orderOf(now, imgId);
      const all = clozeIds.get();
      const count =
        order === "sequence" ? Math.min(1, all.length) : all.filter((id) => now.isClozeIdEnabled(id)).length;
      return { hidesAll: !!now[ZibFieldKeys.HIDE_ALL_TEST_ONE], order, count };
    },
    [zib, imgId, clozeIds],
    "CardChoices",
  );
  return (
    <>
      <span className="flex flex-1 items-center gap-2 zq-clr-content-secondary">
        <CardsIcon size={16} />
        {count === 0 && tool === "occlusion_box"
          ? translate("Click and drag to create cards")
          : count === 1
            ? translate("1 card")
            : translate("{{count, number}} cards", { count })}
      </span>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it */}
      <label className="mr-6 flex items-center gap-2">
        {translate("Cover all, ask one")}
        <Switch
          checked={hidesAll}
          onChange={() => void zib.toggleHideAllTestOne()}
          aria-label={translate("Cover all, ask one")}
        />
      </label>
      {translate("Order")}
      <Select<Order>
        aria-label={translate("Order")}
        value={order}
        onChange={(next) => void setOrder(zib, imgId, next)}
        options={[
          { value: "random", label: translate("Random") },
          { value: "sequence", label: translate("In order") },
        ]}
      />
    </>
  );
}

const imageOf = (zib: ZibObject, imgId: string) => {
  const place = placeOfPicture(zib, imgId);
  return place && (pictureAt(zib, place) as ImageElement | undefined);
};

const orderOf = (zib: ZibObject, imgId: string): Order =>
  imageOf(zib, imgId)?.practiceInOrder ? "sequence" : "random";

/** In order, the picture is one card that asks for each part in turn, and the parts have none of their own. */
async function setOrder(zib: ZibObject, imgId: string, order: Order): Promise<void> {
  const place = placeOfPicture(zib, imgId);
  const image = imageOf(zib, imgId);
  if (!place || !image) return;
  const isInOrder = order === "sequence";
  if (!!image.practiceInOrder !== isInOrder) {
    await changePicture(zib, place, () => ({ practiceInOrder: isInOrder, testInSequenceOrder: order }));
  }
  for (const clozeId of new Set(areasOfImage(image).map(({ occlusionCard }) => occlusionCard!.cId))) {
    if (zib.isClozeIdEnabled(clozeId) === isInOrder) await zib.setClozeIdEnabled(clozeId, !isInOrder);
  }
}

/** The picture's own proportions: a guess would squash it, and its covers would lie on other words. */
async function sizeOfImage(image: ImageElement): Promise<{ width: number; height: number } | undefined> {
  const element = new Image();
  element.src = addressOfFile(image.url);
  await element.decode().catch(() => {});
  const { naturalWidth: width, naturalHeight: height } = element;
  if (!width || !height) return undefined;
  const scale = Math.min(1, LARGEST_SIDE / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}
