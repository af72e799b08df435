import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** The size that the user last chose. New images come in it. */
export const lastSelectedImagePercent = createSetting<number>({
  key: "lastSelectedImagePercent",
  syncType: SettingSyncType.Sync,
});

/** `size` reads "100x50", or names the width alone. */
export function imageElement(url: string, title: string, size = ""): ImageElement {
  const [width, height] = (size.match(/\d+(\.\d+)?/g) ?? []).map(Number);
  return {
    i: RichTextElementKind.IMAGE,
    url,
    ...(title && { title }),
    ...(width && { width }),
    ...(height && { height }),
  };
}

/** Of an image that pasted texts may bring along. */
export function isImageAddress(text: string): boolean {
  return /^(https?:\/\/\S|data:image\/)/i.test(text);
}
