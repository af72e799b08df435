import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { openLines } from "../lines/needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { storedFiles } from "./needs.ts";
import { imageSlotOfImagePowerup, placeOfOcclusion } from "./pictures.ts";

/** Images and sound on a line. */
export interface Media {
  /** Beside the text. Without both sizes it is shown small. */
  addRightSideImage(image: Omit<ImageElement, "i">): Promise<void>;
  getRightSideImageUrl(): string;
  /** Whether an image of the Zib covers something under this cloze. */
  hasImageOcclusionCard(clozeId: string): boolean;

  /** Fills the place that was kept for a recording, or adds one at the end of the line. */
  addOrReplaceInlineAudio(url: string): Promise<void>;
  /** Whether the line is nothing but this recording. */
  isInlineAudioConversionCandidate(url: string): boolean;
  /** Makes a document of the recording, as a source of the document around it. */
  convertInlineAudioToAudioRecording(url: string): Promise<ZibObject>;
  getOrCreateAssociatedAudioRecordingDocument(): Promise<ZibObject>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Media {}
}

const { AudioRecording, Image } = BuiltInPowerupCode;
const ImageSlot = PowerupSlotCodes.Image.Image;
const SMALL_SIZE = 150;

defineZibMethods<Media>(
  {
    write: [
      "addRightSideImage",
      "addOrReplaceInlineAudio",
      "convertInlineAudioToAudioRecording",
      "getOrCreateAssociatedAudioRecordingDocument",
    ],
  },
  {
    addRightSideImage({ url, width, height, ...fields }) {
      const size = width && height ? { width, height } : { width: SMALL_SIZE, height: SMALL_SIZE };
      const image = RichTextStore.createRichTextWithSingleImage(url, { ...fields, ...size });
      return this.setPowerupProperty(Image, ImageSlot, image);
    },
    getRightSideImageUrl() {
      const [image] = imageSlotOfImagePowerup(this) ?? [];
      return RichTextStore.isRichTextImageItem(image) ? image.url : "";
    },
    hasImageOcclusionCard(clozeId) {
      return !!placeOfOcclusion(this, clozeId);
    },

    addOrReplaceInlineAudio(url) {
      const isPlaceholder = (item: RichText[number]) => RichTextStore.isRichTextAudioItem(item) && !item.url;
      // The key of a value names its property.
      const isValue = this.getSlotThisRepresentsId() !== undefined;
      return openLines().rewrite(this, ({ key, value }) =>
        !key.some(isPlaceholder) && (isValue || value?.some(isPlaceholder))
          ? { key, value: RichTextStore.addOrReplaceAudioElement(value ?? [], url) }
          : { key: RichTextStore.addOrReplaceAudioElement(key, url), ...(value && { value }) },
      );
    },
    isInlineAudioConversionCandidate(url) {
      const items = this.getText().filter((item) => RichTextStore.textOfItem(item)?.trim() !== "");
      const isOnlyThis = items.length === 1 && isAudio(url)(items[0]!);
      return isOnlyThis && !!this.parent && !this.hasChildren() && !!storedFiles().nameOfUrl(url);
    },
    async convertInlineAudioToAudioRecording(url) {
      const parent = await this.parentZibAsync();
      if (!parent) throw new Error("Inline audio Zib has no parent");
      if (!this.isInlineAudioConversionCandidate(url)) {
        throw new Error("Only an uploaded audio-only Zib can be converted");
      }
      const isNeeded = await isNamedElsewhere(this);
      const recording = await createZib(this.owner);
      await recording.setIsDocument(true);
      const fileNames = JSON.stringify([storedFiles().nameOfUrl(url)]);
      await recording.setPowerupPropertyAsEnum(
        AudioRecording,
        PowerupSlotCodes.AudioRecording.AudioFileNames,
        fileNames,
      );
      await parent.addSource(recording);
      if (!isNeeded) await this.remove(RemoveReason.CONVERT_INLINE_AUDIO_TO_AUDIO_RECORDING);
      else await openLines().rewrite(this, ({ key, value }) => withoutAudio({ key, value }, url));
      return recording;
    },
    async getOrCreateAssociatedAudioRecordingDocument() {
      const existing = (await this.getSourcesAsync()).find((source) => source.hasPowerup(AudioRecording));
      if (existing) return existing;
      const recording = await createZib(this.owner);
      await recording.addPowerupByCode(AudioRecording);
      await this.addSource(recording);
      return recording;
    },
  },
);

const isAudio = (url: string) => (item: RichText[number]) =>
  RichTextStore.isRichTextAudioItem(item) && item.url === url;

function withoutAudio({ key, value }: { key: RichText; value?: RichText }, url: string) {
  const strip = (text: RichText) => text.filter((item) => !isAudio(url)(item));
  return { key: strip(key), ...(value && { value: strip(value) }) };
}

/** Whether something would be lost with the Zib besides its text. */
async function isNamedElsewhere(zib: ZibObject): Promise<boolean> {
  if (zib.hasAnyPowerups() || zib.isPowerup() || zib.isPortal() || zib.typeParentIds().length > 0) return true;
  const users = await Promise.all([
    zib.typeChildrenZibIdsAsync(),
    zib.referencedZibIdsAsync(),
    zib.powerupSlotReferenceZibsAsync(),
  ]);
  return zib.getAliases().length > 0 || users.some((ids) => ids.length > 0);
}
