/*
 * Reads what an AI has suggested for a Zib from its AI data field, and takes single descriptors
 * out of it. The definition and the removal both start from getAIData, so a Zib without data
 * yields no definition and causes no write. The check for source highlights is separate and looks
 * only at powerups.
 */
import { dequal } from "dequal/lite";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

export interface Suggestions {
  /** What an AI has suggested for the line, until its text changes. */
  getAIData(): Record<string, unknown> | undefined;
  getDefinition(): string | undefined;
  /** The user wants none of it. */
  removeSuggestedDescriptor(descriptor: unknown): Promise<void>;
  /** Whether the line is a passage marked in a source. */
  isSourceHighlight(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Suggestions {}
}

const { HTMLHighlight, PDFHighlight, VideoHighlight } = BuiltInPowerupCode;
const SUGGESTED_DEFINITION = "SUGGESTED_DEFINITION";
const SUGGESTED_DESCRIPTORS = "SUGGESTED_DESCRIPTORS";

defineZibMethods<Suggestions>(
  { write: ["removeSuggestedDescriptor"] },
  {
    getAIData() {
      return this[ZibFieldKeys.AI_DATA] ?? undefined;
    },
    getDefinition() {
      const definition = this.getAIData()?.[SUGGESTED_DEFINITION] as RichText | undefined;
      return definition && RichTextStore.toString(definition, { knowledgeBaseId: this.owner });
    },
    async removeSuggestedDescriptor(descriptor) {
      const data = this.getAIData();
      const suggested = (data?.[SUGGESTED_DESCRIPTORS] as unknown[] | undefined) ?? [];
      // Deep equality lets a caller pass a copy of the descriptor. Equal duplicates all go at
      // once.
      const others = suggested.filter((each) => !dequal(each, descriptor));
      if (others.length === suggested.length) return;
      // The field is written as one object, so the spread carries its other entries, such as the
      // definition, into the new value.
      await this.update({ [ZibFieldKeys.AI_DATA]: { ...data, [SUGGESTED_DESCRIPTORS]: others } });
    },
    isSourceHighlight() {
      return [PDFHighlight, VideoHighlight, HTMLHighlight].some((code) => this.hasPowerup(code));
    },
  },
);
