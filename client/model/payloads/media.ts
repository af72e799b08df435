import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { defineZibMethods } from "../zib/zib_object.ts";
import { storedFiles } from "./needs.ts";
import { imageSlotOfImagePowerup, placeOfOcclusion } from "./pictures.ts";

/** What can be asked of a line with images or sound. `inline_sounds.ts` changes its sounds. */
export interface Media {
  /** Beside the text. Without both sizes it is shown small. */
  addRightSideImage(image: Omit<ImageElement, "i">): Promise<void>;
  getRightSideImageUrl(): string;
  /** Whether an image of the Zib covers something under this cloze. */
  hasImageOcclusionCard(clozeId: string): boolean;
  /** Whether the line is nothing but this recording. */
  isInlineAudioConversionCandidate(url: string): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Media {}
}

const ImageSlot = PowerupSlotCodes.Image.Image;
const SMALL_SIZE = 150;

defineZibMethods<Media>(
  { write: ["addRightSideImage"] },
  {
    addRightSideImage({ url, width, height, ...fields }) {
      const size = width && height ? { width, height } : { width: SMALL_SIZE, height: SMALL_SIZE };
      const image = RichTextStore.createRichTextWithSingleImage(url, { ...fields, ...size });
      return this.setPowerupProperty(BuiltInPowerupCode.Image, ImageSlot, image);
    },
    getRightSideImageUrl() {
      const [image] = imageSlotOfImagePowerup(this) ?? [];
      return RichTextStore.isRichTextImageItem(image) ? image.url : "";
    },
    hasImageOcclusionCard(clozeId) {
      return !!placeOfOcclusion(this, clozeId);
    },
    isInlineAudioConversionCandidate(url) {
      const items = this.getText().filter((item) => RichTextStore.textOfItem(item)?.trim() !== "");
      const isOnlyThis = items.length === 1 && isAudio(url)(items[0]!);
      return isOnlyThis && !!this.parent && !this.hasChildren() && !!storedFiles().nameOfUrl(url);
    },
  },
);

export const isAudio = (url: string) => (item: RichText[number]) =>
  RichTextStore.isRichTextAudioItem(item) && item.url === url;
