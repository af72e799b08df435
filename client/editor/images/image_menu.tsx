import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  DownloadIcon,
  ExpandIcon,
  LargeImageIcon,
  MediumImageIcon,
  ScissorsIcon,
  SmallImageIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import type { LineImage } from "./image_actions.ts";
import { lastSelectedImagePercent } from "./image_element.ts";
import { addressOfImage } from "./stored_images.ts";

const sizes = [
  { label: "Small Image", percent: 25, artwork: SmallImageIcon },
  { label: "Medium Image", percent: 50, artwork: MediumImageIcon },
  { label: "Large Image", percent: 100, artwork: LargeImageIcon },
];

export function openImageMenu(image: LineImage, anchor: Element): void {
  const { element } = image;
  // The image is selected: its keys do what the browser does with them.
  const press = (command: "cut" | "delete") => () => {
    image.select();
    document.execCommand(command);
  };
  showMenu(anchor, [
    { label: translate("Open Image in Popup"), artwork: ExpandIcon, action: () => showLarge(element) },
    { label: translate("Download Image"), artwork: DownloadIcon, action: () => void download(element) },
    "divider",
    ...sizes.map(({ label, percent, artwork }) => ({
      label: translate(label),
      artwork,
      isSelected: element.percent === percent,
      action() {
        image.setPercent(percent);
        void lastSelectedImagePercent.set(percent);
      },
    })),
    "divider",
    { label: translate("Cut Image"), artwork: ScissorsIcon, shortcut: "Mod+X", action: press("cut") },
    { label: translate("Delete Image"), artwork: TrashIcon, shortcut: "Delete", action: press("delete") },
  ]);
}

export function showLarge({ url, title = "" }: ImageElement): void {
  const image = <img src={addressOfImage(url)} alt={title} className="m-auto max-h-[80vh] max-w-full" />;
  setPopupContent(image, { title: title || translate("Image"), size: "page" });
}

async function download({ url, title }: ImageElement): Promise<void> {
  const content = await (await fetch(addressOfImage(url))).blob();
  const link = document.createElement("a");
  link.download = title || "image";
  link.href = URL.createObjectURL(content);
  link.click();
  // The browser reads it after this.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
