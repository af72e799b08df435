import { addressOfFile } from "#client/model/files/stored_files.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { isTaskCompleted } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { Env } from "#libs/shared/env.ts";
import type { DrawItem } from "../line/needs.ts";
import { cropOf, displayedImageSize, viewBoxOfImage } from "./image_element.ts";
import { pictureEditors } from "./needs.ts";
import "./images.css";

/** Printing waits for the images that it finds by this class. */
export const PRINT_MODE_IMAGE_NODE_LOCATOR = "print-mode-editor-image-node-locator";

/** On an image with a shorter side, its button would be in the way. */
const SMALL_SIDE = 80;

/** `image_actions.ts` answers to the buttons and the grip, where the line can be edited. */
export const drawImage: DrawItem<ImageElement> = (host, element) => {
  const image = document.createElement("img");
  image.draggable = false;
  image.decoding = "async";
  // The page that has it is not told which note shows it.
  image.referrerPolicy = "no-referrer";
  const gone = new AbortController();
  const { signal } = gone;
  let shown = element;
  let address: string | undefined;
  let brought: string | undefined;

  const load = () => {
    const { coverImage } = pictureEditors();
    const usesCards = editingSettings.enableFlashcardFeatures.getNonReactive();
    const buttons = [makeButton("image-menu-button", translate("Image"))];
    if (coverImage && usesCards) buttons.push(makeCoverButton());
    // Right before the text that follows, it would make the browser lose what an input method has begun there.
    host.replaceChildren(image, makeGrip(), ...buttons);
    image.src = address!;
  };
  const show = (next: ImageElement) => {
    shown = next;
    image.alt = next.title ?? "";
    drawSize(host, image, next);
    if (address !== addressOfFile(next.url)) {
      address = addressOfFile(next.url);
      load();
    }
    pictureEditors().drawCovers?.(host, next, signal);
  };
  image.addEventListener("error", async () => {
    const { describeMissingImage, bringImage } = await import("./missing_image.ts");
    const { url } = shown;
    // One that is here and cannot be shown would be tried for ever.
    const isBrought = async (options?: { mayBeOnItsWay: boolean }) => {
      if (brought === url || !(await bringImage(shown, options)) || signal.aborted) return false;
      brought = url;
      tryAgain();
      return true;
    };
    if (await isBrought()) return;
    const box = await describeMissingImage(shown);
    // Another address may have loaded meanwhile.
    if (image.naturalWidth > 0 || !image.complete) return;
    host.replaceChildren(box, makeButton("image-delete-button", translate("Delete Image")));
    host.style.width = "";
    addEventListener("online", tryAgain, { once: true, signal });
    await isBrought({ mayBeOnItsWay: true });
  });
  const tryAgain = () => {
    address = undefined;
    show(shown);
  };
  const showLarge = async ({ target }: Event) => {
    if (target === image) (await import("./image_menu.tsx")).showLarge(shown);
  };
  host.addEventListener("dblclick", showLarge, { signal });
  const measure = () =>
    host.classList.toggle("is-small", host.offsetWidth < SMALL_SIDE || host.offsetHeight < SMALL_SIDE);
  host.addEventListener("pointerenter", measure, { signal });
  const offerCovers = () => {
    measure();
    const isFirst = host === document.querySelector(".outline-text .line-image");
    if (isFirst && !Env.mobile.mode.isPhone) markUntilDrawnOn(host, signal);
  };
  image.addEventListener("load", offerCovers, { once: true, signal });
  image.addEventListener("load", () => {
    // Some drawings say their proportions alone, and are as wide as what is around them, which is as wide as they are.
    if (image.offsetWidth === 0) image.width = image.naturalWidth;
  });
  host.classList.add("line-image", PRINT_MODE_IMAGE_NODE_LOCATOR);
  show(element);
  return { update: show, remove: () => gone.abort() };
};

function drawSize(host: HTMLElement, image: HTMLImageElement, element: ImageElement): void {
  const { percent } = element;
  const { width, height } = displayedImageSize(element);
  const crop = cropOf(element);
  // The browser keeps the place free while the image loads, and then goes by the image itself.
  image.style.aspectRatio = width && height ? `${crop ? "" : "auto "}${width} / ${height}` : "";
  host.style.width = percent ? `${percent}%` : width ? `${width}px` : "";
  image.style.width = percent || width ? "100%" : "";
  image.style.setProperty("object-view-box", viewBoxOfImage(element));
}

/** Who has never drawn on an image sees on the first one, without pointing at it, that this can be done. */
function markUntilDrawnOn(host: HTMLElement, gone: AbortSignal): void {
  const marking = Tracker.autorun(
    () => host.classList.toggle("offers-covers", !isTaskCompleted(Trackables.OpenDrawingEditor)),
    "showImageOcclusionTooltip",
  );
  gone.addEventListener("abort", () => marking.stop());
}

function makeButton(className: string, label: string): HTMLElement {
  const button = document.createElement("button");
  return Object.assign(button, { type: "button", className, tabIndex: -1, ariaLabel: label });
}

function makeCoverButton(): HTMLElement {
  const title = translate("Make flashcards from this image");
  return Object.assign(makeButton("image-cover-button", title), { title });
}

function makeGrip(): HTMLElement {
  return Object.assign(document.createElement("span"), { className: "image-grip" });
}
