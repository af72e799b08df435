/*
 * Turns the delimiter typed in a card into the fields that say its type and the directions in
 * which it is asked. The exported map is the one list of known delimiters, and `setDelimiterInfo`
 * looks them up there and writes the fields in a single update.
 */
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

/** What was typed between the front and the back of a card says what the card is and which way it goes. */
export interface CardDelimiters {
  /** Unknown delimiters change nothing. */
  setDelimiterInfo(delimiter: string, options?: { keepType?: boolean }): Promise<void>;
  /** A delimiter without cards is drawn grey. */
  getDelimiterClassName(): string;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CardDelimiters {}
}

type Direction = "forward" | "backward" | "both";
const { DISABLE_FORWARD_CARD, ENABLE_BACK_SR, FORGET, TYPE } = ZibFieldKeys;
const { CONCEPT, DEFAULT_TYPE, DESCRIPTOR } = ZibType;

export const cardDelimiters: ReadonlyMap<string, { type: ZibType; direction: Direction }> = new Map([
  [">>", { type: DEFAULT_TYPE, direction: "forward" }],
  ["<<", { type: DEFAULT_TYPE, direction: "backward" }],
  ["<>", { type: DEFAULT_TYPE, direction: "both" }],
  ["::", { type: CONCEPT, direction: "both" }],
  [";;", { type: DESCRIPTOR, direction: "forward" }],
]);

defineZibMethods<CardDelimiters>(
  { write: ["setDelimiterInfo"] },
  {
    async setDelimiterInfo(delimiter, { keepType } = {}) {
      const card = cardDelimiters.get(delimiter);
      if (!card) return;
      // Two flags hold the direction: ">>" sets both to false, "<<" both to true, and "<>" only
      // `ENABLE_BACK_SR`. Both are written each time, so nothing of an earlier delimiter remains.
      // With `keepType` the type is left out of the update.
      await this.update({
        ...(!keepType && { [TYPE]: card.type }),
        [FORGET]: false,
        [ENABLE_BACK_SR]: card.direction !== "forward",
        [DISABLE_FORWARD_CARD]: card.direction === "backward",
      });
      if (!keepType && card.type === DEFAULT_TYPE) void recordUsage(Trackables.FlashcardsDelimiter);
      // A line without a parent counts as indented too, since only a parent that is a document
      // prevents the record.
      if (!(await this.parentZibAsync())?.isTaggedAsDocument()) void recordUsage(Trackables.createIndentedCard);
    },
    getDelimiterClassName() {
      return this.areNoCardsGenerated() ? "text-gray-40" : "";
    },
  },
);
