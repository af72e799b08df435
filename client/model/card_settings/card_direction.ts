/*
 * Translates between three stored flags of a Zib and the direction of its cards. FORGET outranks
 * the other two; below it, ENABLE_BACK_SR switches the backward card on while DISABLE_FORWARD_CARD
 * switches the forward card off, so a Zib without any of them asks forward. The setters that take
 * a direction look up a ready change set and write it in one update. The toggles work from the
 * current flags, and when they bring back a forgotten Zib they merge in the changes from
 * clozesBackOn.
 */
import { GenerateCards, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods } from "../zib/zib_object.ts";
import { clozesBackOn } from "./clozes_back_on.ts";

/** Which of its sides a Zib asks for. "not_front_back" leaves its clozes on, "none" no card at all. */
export type FlashcardDirection = "front" | "back" | "both" | "not_front_back" | "none";

/** The forward card asks for the back of a line, the backward card for its front. */
export interface CardDirection {
  getFlashcardDirection(): FlashcardDirection;
  /** "none" leaves the direction that the cards would have. */
  setCardDirectionFromString(direction: FlashcardDirection): Promise<void>;
  /** Leaves cards off that are off altogether. */
  setPracticeDirection(direction: "forward" | "backward" | "both" | "none"): Promise<void>;
  setCardDirectionFromGenerateCards(value: GenerateCards | null | undefined): Promise<void>;

  isFlashcardEnabled(): boolean;
  /** Clozes may still be cards. */
  areNoCardsGenerated(): boolean;
  toggleEnableForwardSR(): Promise<void>;
  toggleEnableBackSR(): Promise<void>;
  toggleForgetForFrontBack(): Promise<void>;
  /** Switched on again, a Zib has at least its two cards. */
  setForgetForFrontBack(isForgotten: boolean): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends CardDirection {}
}

const { DISABLE_FORWARD_CARD, ENABLE_BACK_SR, FORGET, HISTORY } = ZibFieldKeys;

/**
 * The forward flag is stored inverted: flags(true, false) writes false to all three fields. FORGET
 * is cleared too, so writing one of these sets also brings a forgotten Zib back.
 */
const flags = (hasForward: boolean, hasBackward: boolean): ChangeSet => ({
  [FORGET]: false,
  [ENABLE_BACK_SR]: hasBackward,
  [DISABLE_FORWARD_CARD]: !hasForward,
});
/**
 * "none" writes FORGET alone. The other two flags keep their values, so the former direction is
 * still there once FORGET is cleared.
 */
const changesByDirection = new Map<string, ChangeSet>([
  ["front", flags(true, false)],
  ["back", flags(false, true)],
  ["both", flags(true, true)],
  ["not_front_back", flags(false, false)],
  ["none", { [FORGET]: true }],
]);
/**
 * FORGET is left out of these sets on purpose of the rule above: "none" here switches off both
 * cards, which reads back as "not_front_back" unless the Zib is forgotten.
 */
const practiceChanges = new Map<string, ChangeSet>([
  ["forward", { [ENABLE_BACK_SR]: false, [DISABLE_FORWARD_CARD]: false }],
  ["backward", { [ENABLE_BACK_SR]: true, [DISABLE_FORWARD_CARD]: true }],
  ["both", { [ENABLE_BACK_SR]: true, [DISABLE_FORWARD_CARD]: false }],
  ["none", { [ENABLE_BACK_SR]: false, [DISABLE_FORWARD_CARD]: true }],
]);
/**
 * The key type is unknown so that null and undefined can be looked up as well; they find nothing
 * and the caller falls back to "not_front_back".
 */
const directionByColumn = new Map<unknown, FlashcardDirection>([
  [GenerateCards.BACKWARD, "back"],
  [GenerateCards.FORWARD, "front"],
  [GenerateCards.BOTH, "both"],
]);

defineZibMethods<CardDirection>(
  {
    write: [
      "setCardDirectionFromString",
      "setPracticeDirection",
      "setCardDirectionFromGenerateCards",
      "toggleEnableForwardSR",
      "toggleEnableBackSR",
      "toggleForgetForFrontBack",
      "setForgetForFrontBack",
    ],
  },
  {
    getFlashcardDirection() {
      // Names all three fields before the branches, because an early return would otherwise leave
      // some of them unread.
      dependOnFields(this, FORGET, ENABLE_BACK_SR, DISABLE_FORWARD_CARD);
      if (this[FORGET]) return "none";
      // With ENABLE_BACK_SR set and DISABLE_FORWARD_CARD missing this gives "both", since a
      // missing flag counts as false.
      if (this[ENABLE_BACK_SR]) return this[DISABLE_FORWARD_CARD] ? "back" : "both";
      return this[DISABLE_FORWARD_CARD] ? "not_front_back" : "front";
    },
    async setCardDirectionFromString(direction) {
      await this.update(changesByDirection.get(direction) ?? {});
    },
    async setPracticeDirection(direction) {
      await this.update(practiceChanges.get(direction) ?? {});
    },
    setCardDirectionFromGenerateCards(value) {
      return this.setCardDirectionFromString(directionByColumn.get(value) ?? "not_front_back");
    },

    isFlashcardEnabled() {
      return !this[FORGET] && !this.areNoCardsGenerated();
    },
    areNoCardsGenerated() {
      return !this[ENABLE_BACK_SR] && !!this[DISABLE_FORWARD_CARD];
    },
    toggleEnableForwardSR() {
      // For a forgotten Zib this is no toggle: it gets the forward card alone, whatever the two
      // flags held before.
      if (this[FORGET]) return this.update({ ...changesByDirection.get("front"), ...clozesBackOn(this) });
      return this.update({ [DISABLE_FORWARD_CARD]: !this[DISABLE_FORWARD_CARD] });
    },
    toggleEnableBackSR() {
      if (this[FORGET]) return this.update({ ...changesByDirection.get("back"), ...clozesBackOn(this) });
      return this.update({ [ENABLE_BACK_SR]: !this[ENABLE_BACK_SR] });
    },
    toggleForgetForFrontBack() {
      // A Zib with neither card counts as not enabled, so it is switched on rather than forgotten.
      // For DEPRECATED_TEXT the argument is false in each case, so this call can't forget such a
      // Zib.
      return this.setForgetForFrontBack(this.isFlashcardEnabled() && this.type !== ZibType.DEPRECATED_TEXT);
    },
    setForgetForFrontBack(isForgotten) {
      const entry = { forget: isForgotten, date: currentTimeMs() };
      // Spreading false adds nothing, so forgetting writes just FORGET and HISTORY. The history
      // gets an entry on each call, even if FORGET already had that value.
      return this.update({
        ...(!isForgotten && this.areNoCardsGenerated() && flags(true, true)),
        ...(!isForgotten && clozesBackOn(this)),
        [FORGET]: isForgotten,
        [HISTORY]: [...(this[HISTORY] ?? []), entry],
      });
    },
  },
);
