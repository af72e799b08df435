/*
 * Builds the menu of an image and carries out some of its entries. openImageMenu gathers what can
 * be done with any image, adds the entries from changesOf if the line can be edited, and ends with
 * the credit. The exported helpers take a plain element instead of a LineImage, so they also work
 * without a line around the image. Drawing, covering and cropping come from pictureEditors, and an
 * entry is left out when its function is not there.
 */
import type { CSSProperties, MouseEvent } from "react";
import { addressOfFile, hostAddressOfFile } from "#client/model/files/stored_files.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcDownloadFile } from "#client/runtime/window/desktop_host.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import {
  CropIcon,
  DownloadIcon,
  DrawingPenIcon,
  ExpandIcon,
  ImageOcclusionOutlineIcon,
  ImageTwoIcon,
  LargeImageIcon,
  MediumImageIcon,
  ScissorsIcon,
  SmallImageIcon,
  SparklesOneIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import { PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { mayAskAi } from "../line/ai_consent.ts";
import { imageReading } from "../line/needs.ts";
import type { LineImage } from "./image_actions.ts";
import { ImageAttribution } from "./image_attribution.tsx";
import { lastSelectedImagePercent, viewBoxOfImage } from "./image_element.ts";
import { moveToSide } from "./move_to_side.ts";
import { pictureEditors } from "./needs.ts";

/**
 * The percent is what an entry stores on the image and also what marks it as selected. Labels are
 * translated when the menu is built.
 */
const sizes = [
  { label: "Small Image", percent: 25, artwork: SmallImageIcon },
  { label: "Medium Image", percent: 50, artwork: MediumImageIcon },
  { label: "Large Image", percent: 100, artwork: LargeImageIcon },
];

export function openImageMenu(image: LineImage, anchor: PopupAnchor): void {
  // Without an element there is nothing to act on, and no menu opens.
  const { element, line } = image;
  if (!element) return;
  const entries: MenuEntry[] = [
    {
      label: translate("Open Image in Popup"),
      artwork: ExpandIcon,
      shortcut: translate("double click"),
      action: () => showLarge(element),
    },
    { label: translate("Download Image"), artwork: DownloadIcon, action: () => void downloadImage(element) },
  ];
  // In a read-only line, opening, downloading and the credit remain.
  if (!line.inputs.readOnly) entries.push(...changesOf(image));
  showMenu(anchor, [...entries.map((entry) => leaving(image, entry)), ...creditOf(element)]);
}

/** Until something is chosen, the picture is selected for the keys that the menu names. */
function leaving(image: LineImage, entry: MenuEntry): MenuEntry {
  // Dividers and headings have no action to wrap.
  if (entry === "divider" || "heading" in entry) return entry;
  const action = (event?: MouseEvent) => {
    // The image is left before the action runs, so an action that needs it selected has to select
    // it again, as cutting does.
    image.leave();
    entry.action?.(event);
  };
  return { ...entry, action };
}

/** At the end of the menu of any image that has one. */
export const creditOf = (image: ImageElement): MenuEntry[] =>
  URL.canParse(image.attributionUrl ?? "") ? ["divider", { heading: <ImageAttribution image={image} /> }] : [];

/**
 * The number is passed on unchanged to the editors. The two keys are merely shown as shortcuts in
 * the menu; nothing here listens for them.
 */
interface DrawingOnOptions {
  numSameBefore?: number;
  coverKey?: string;
  drawKey?: string;
}

/** What opens the canvas over an image, wherever that stands. */
export function drawingOn(zibId: string, image: ImageElement, options: DrawingOnOptions = {}): MenuEntry[] {
  const { coverKey, drawKey, numSameBefore } = options;
  // Each of these may be undefined. The actions below can still assert them, because the list at
  // the end holds an entry only if its function exists.
  const { coverImage, cropImage, drawOnImage } = pictureEditors();
  const usesCards = editingSettings.enableFlashcardFeatures.getNonReactive();
  const covering = {
    label: translate("Make Image Occlusion Flashcards"),
    artwork: ImageOcclusionOutlineIcon,
    shortcut: coverKey,
    action: () => coverImage!(zibId, image, numSameBefore),
  };
  const drawing = {
    label: translate("Draw on Image"),
    artwork: DrawingPenIcon,
    shortcut: drawKey,
    action: () => drawOnImage!(zibId, image, numSameBefore),
  };
  const cropping = {
    label: translate("Crop Image"),
    artwork: CropIcon,
    action: () => cropImage!(zibId, image, numSameBefore),
  };
  // Covering makes flashcards, so it also needs the flashcard features to be turned on.
  return [
    ...(coverImage && usesCards ? [covering] : []),
    ...(drawOnImage ? [drawing] : []),
    ...(cropImage ? [cropping] : []),
  ];
}

/** Nothing where AI may not read it. */
export const conversionOf = (zibId: string, image: ImageElement, numSameBefore?: number): MenuEntry[] =>
  mayAskAi(imageReading(), zibId)
    ? [
        {
          label: translate("AI Convert to Text"),
          artwork: SparklesOneIcon,
          // The popup's code is loaded when the entry is chosen, not along with the menu.
          action: async () => (await import("./image_text_popup.tsx")).openImageText(zibId, image, numSameBefore),
        },
      ]
    : [];

function changesOf(image: LineImage): MenuEntry[] {
  const { element, line } = image;
  // May be missing. Then drawing, conversion and the move to the side drop out, while sizes,
  // cutting and deleting stay.
  const zibId = line.inputs.contextZibId;
  const cut = () => {
    // The browser's cut command works on the current selection, so the image has to be selected
    // first.
    image.select();
    document.execCommand("cut");
  };
  const [coverKey, drawKey] = [translate("Ctrl click"), translate("Ctrl Shift click")];
  const toSide = {
    label: translate("Turn Into a Right Side Image"),
    artwork: ImageTwoIcon,
    // The assertion holds because this entry is listed only with an id.
    action: () => void moveToSide(zibId!, image),
  };
  // Cells and cards have no place for it.
  const hasSide = line.element.matches(".outline-row > .outline-text");
  return [
    ...(zibId ? drawingOn(zibId, element, { numSameBefore: image.numSameBefore, coverKey, drawKey }) : []),
    ...(zibId ? conversionOf(zibId, element, image.numSameBefore) : []),
    ...(zibId && hasSide ? [toSide] : []),
    "divider",
    ...sizes.map(({ label, percent, artwork }) => ({
      label: translate(label),
      artwork,
      isSelected: element.percent === percent,
      action() {
        // Choosing the medium size sets 50 on this image and keeps 50 in the setting, from which
        // image files added later take their percent.
        image.setPercent(percent);
        void lastSelectedImagePercent.set(percent, NOT_FOR_UNDO);
      },
    })),
    "divider",
    { label: translate("Cut Image"), artwork: ScissorsIcon, shortcut: "Mod+X", action: cut },
    { label: translate("Delete Image"), artwork: TrashIcon, shortcut: "Delete", action: () => image.remove() },
  ];
}

/**
 * Shows the image in a popup of its own, cut to its crop if it has one. The stored address is
 * first turned into one that the page can load.
 */
export function showLarge(shown: ImageElement): void {
  const { url, title = "" } = shown;
  const image = (
    <div className="grid h-full place-items-center">
      <img
        src={addressOfFile(url)}
        alt={title}
        referrerPolicy="no-referrer"
        className="max-h-[80vh] max-w-full"
        style={{ objectViewBox: viewBoxOfImage(shown) } as CSSProperties}
      />
    </div>
  );
  // An image without a title gets a general one for the popup, while its alternative text stays
  // empty.
  setPopupContent(image, { title: title || translate("Image"), size: "page" }, PopupHostId.PICTURE);
}

export async function downloadImage({ url }: ImageElement): Promise<void> {
  try {
    await ipcDownloadFile(hostAddressOfFile(url));
  } catch (error) {
    // Giving up the choice of a folder also arrives as an error and is told apart by this text
    // alone. If the wording changed, the user would see a failure message after cancelling.
    const isGivenUp = String(error).includes("Folder path not selected");
    if (!isGivenUp) toast.error(translate("The image could not be downloaded."));
  }
}
