import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { DrawItem } from "../line/needs.ts";
import "./images.css";
import { addressOfImage } from "./stored_images.ts";

/** `image_actions.ts` answers to the button and the grip, where the line can be edited. */
export const drawImage: DrawItem<ImageElement> = (host, element) => {
  const image = document.createElement("img");
  image.draggable = false;
  image.decoding = "async";
  const gone = new AbortController();
  let shown = element;
  image.addEventListener("error", () => {
    showMissing(host, image);
    const retry = () => {
      image.removeAttribute("src");
      show(shown);
    };
    addEventListener("online", retry, { once: true, signal: gone.signal });
  });
  host.classList.add("line-image");
  const show = (next: ImageElement) => {
    shown = next;
    const { url, title, width, height, percent } = next;
    const address = addressOfImage(url);
    if (image.getAttribute("src") !== address) {
      host.replaceChildren(image, ...makeControls());
      image.src = address;
    }
    image.alt = title ?? "";
    // The browser keeps the place free while the image loads.
    if (width && height) image.style.aspectRatio = `${width} / ${height}`;
    host.style.width = percent ? `${percent}%` : width ? `${width}px` : "";
    image.style.width = percent || width ? "100%" : "";
  };
  show(element);
  return { update: show, remove: () => gone.abort() };
};

function makeControls(): HTMLElement[] {
  const menu = document.createElement("button");
  menu.type = "button";
  menu.className = "image-menu-button";
  menu.tabIndex = -1;
  menu.ariaLabel = translate("Image");
  const grip = document.createElement("span");
  grip.className = "image-grip";
  return [menu, grip];
}

function showMissing(host: HTMLElement, image: HTMLImageElement): void {
  const box = document.createElement("span");
  box.className = "missing-image";
  const reason = navigator.onLine ? translate("Unable to find this image.") : translate("You're offline.");
  box.textContent = image.alt ? `${image.alt}: ${reason}` : reason;
  host.replaceChildren(box);
}
