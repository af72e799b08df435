/*
 * Gives Zibs the formats of a whole line: list item, quote, callout, text colour, highlight and
 * the Edit Later mark. Apart from the text colour these are kept as powerups or their slots, which
 * the setters add, fill or remove. The text colour is a mark inside the rich text of both sides,
 * so it goes through openLines, which may hold words that are not written yet. Starting a list
 * item or a quote also records usage, and a change of Edit Later is followed by card upkeep.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, type RichTextColor, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { toasts } from "../needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { defineZibMethods } from "../zib/zib_object.ts";
import { openLines } from "./needs.ts";

/** How a line looks and what it is marked with. Nothing is written where nothing changes. */
export interface Formats {
  setIsListItem(isListItem: boolean): Promise<void>;
  /** From 1. Any other line between them begins a new list. */
  getListItemIndex(): number | undefined;
  getIsQuote(): boolean;
  setIsQuote(isQuote: boolean): Promise<void>;
  setIsCallout(isCallout: boolean): Promise<void>;

  setTextColor(color: RichTextColor | undefined): Promise<void>;
  /** Behind the whole line, such as "Yellow". */
  getHighlightColor(): string | undefined;
  setHighlightColor(color: string | undefined): Promise<void>;

  /** Something is to be done about this line. Its cards rest meanwhile. */
  isInEditLater(): boolean;
  /** `withMessage` gives the user a place to say what. Answers false for documents, which can't be marked. */
  setEditLater(isOn: boolean, options?: { withMessage?: boolean }): Promise<boolean>;
  toggleEditLater(): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Formats {}
}

const { Callout, EditLater, HandwrittenDocument, Highlight, List, Quote, UploadedFile } = BuiltInPowerupCode;

defineZibMethods<Formats>(
  {
    write: [
      "setIsListItem",
      "setIsQuote",
      "setIsCallout",
      "setTextColor",
      "setHighlightColor",
      "setEditLater",
      "toggleEditLater",
    ],
  },
  {
    async setIsListItem(isListItem) {
      if (isListItem === this.getIsListItem()) return;
      if (!isListItem) return this.removePowerupByCode(List);
      // A line that becomes a list item first stops being an item of a multiple-choice card, so
      // that it does not end up as both.
      await this.setIsMultipleChoiceCardItem(false);
      await this.addPowerupByCode(List);
      void recordUsage(Trackables.setIsListItem);
    },
    getListItemIndex() {
      if (!this.getIsListItem()) return undefined;
      const siblings = this.parentZib()?.childrenZibLazy() ?? [];
      // Hidden siblings are dropped before counting. One that stands between two items neither
      // breaks the list nor uses up a number.
      const lines = siblings.filter((zib) => !zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
      const before = lines.slice(
        0,
        lines.findIndex(({ _id }) => _id === this._id),
      );
      // findLastIndex gives the place of the nearest line before this one that is no item, or -1
      // if there is none. With a, b, x, c, d and x plain, d has four lines before it and x at 2,
      // so 4 - 2 = 2. For b it is 1 - (-1) = 2.
      return before.length - before.findLastIndex((zib) => !zib.getIsListItem());
    },
    getIsQuote() {
      return this.hasPowerup(Quote);
    },
    async setIsQuote(isQuote) {
      if (isQuote === this.getIsQuote()) return;
      if (!isQuote) return this.removePowerupByCode(Quote);
      await this.addPowerupByCode(Quote);
      void recordUsage(Trackables.addQuote);
    },
    setIsCallout(isCallout) {
      return isCallout ? this.addPowerupByCode(Callout) : this.removePowerupByCode(Callout);
    },

    setTextColor(color) {
      // The range covers the text from 0 to its full length. No colour is passed on as false,
      // which takes the mark away.
      const colored = (text: RichText) =>
        RichTextStore.modifyMarkOnRange(text, 0, RichTextStore.length(text), RichTextMark.TEXT_COLOR, color ?? false);
      // A line without a back returns no value, so that colouring does not give it an empty one.
      return openLines().rewrite(this, ({ key, value }) => ({
        key: colored(key),
        ...(value && { value: colored(value) }),
      }));
    },
    getHighlightColor() {
      return this.getPowerupProperty(Highlight, PowerupSlotCodes.Highlight.Color);
    },
    setHighlightColor(color) {
      return this.setPowerupPropertyAsEnum(Highlight, PowerupSlotCodes.Highlight.Color, color);
    },

    isInEditLater() {
      return this.hasPowerup(EditLater);
    },
    async setEditLater(isOn, { withMessage } = {}) {
      const isDocument =
        this.isTaggedAsDocument() || this.hasPowerup(HandwrittenDocument) || this.hasPowerup(UploadedFile);
      // Only marking is refused. Taking the mark off goes through for documents as well.
      if (isOn && isDocument) {
        toasts().error(translate("You can't mark an entire document as 'Edit Later'"));
        return false;
      }
      // Writing an empty message into the slot is enough to mark the line, and leaves a place for
      // the user's words. Without a message the bare powerup is added.
      if (!isOn) await this.removePowerupByCode(EditLater);
      else if (withMessage) await this.setPowerupProperty(EditLater, PowerupSlotCodes.EditLater.Message, []);
      else await this.addPowerupByCode(EditLater);
      // Comes after the powerup has changed, in either direction, because the cards rest or return
      // depending on the mark.
      await cardUpkeep().ensureCardsExistForZib(this);
      return true;
    },
    toggleEditLater() {
      return this.setEditLater(!this.isInEditLater(), { withMessage: true });
    },
  },
);
