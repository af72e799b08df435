import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { openLines } from "../lines/needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { isAudio } from "./media.ts";
import { storedFiles } from "./needs.ts";

/** Recordings within a line, and what becomes of them. */
export interface InlineSounds {
  /** Fills the place that was kept for a recording, or adds one at the end of the line. */
  addOrReplaceInlineAudio(url: string): Promise<void>;
  /** Makes a document of the recording, as a source of the document around it. */
  convertInlineAudioToAudioRecording(url: string): Promise<ZibObject>;
  getOrCreateAssociatedAudioRecordingDocument(): Promise<ZibObject>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends InlineSounds {}
}

const { AudioRecording } = BuiltInPowerupCode;

defineZibMethods<InlineSounds>(
  {
    // The first one may wait for what somebody composes in the line, which no write may.
    write: ["convertInlineAudioToAudioRecording", "getOrCreateAssociatedAudioRecordingDocument"],
  },
  {
    addOrReplaceInlineAudio(url) {
      const fill = (text: RichText) =>
        text.some(isAudioPlaceholder) ? RichTextStore.addOrReplaceAudioElement(text, url) : text;
      if ([...(this.key ?? []), ...(this.value ?? [])].some(isAudioPlaceholder)) {
        return openLines().complete(this, ({ key, value }) => ({
          key: fill(key),
          ...(value && { value: fill(value) }),
        }));
      }
      // The key of a value names its property.
      const isValue = this.getSlotThisRepresentsId() !== undefined;
      return openLines().rewrite(this, ({ key, value }) =>
        isValue
          ? { key, value: RichTextStore.addOrReplaceAudioElement(value ?? [], url) }
          : { key: RichTextStore.addOrReplaceAudioElement(key, url), ...(value && { value }) },
      );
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

/** Kept for a recording that is under way. */
export const isAudioPlaceholder = (item: RichText[number]) => RichTextStore.isRichTextAudioItem(item) && !item.url;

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
