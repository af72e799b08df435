/*
 * Decides whether the cards of a Zib are on, and switches them one by one, for the entire Zib or
 * for all that stands below it. Three layers are read together: a powerup that also counts when it
 * stands further up, a field for the entire Zib, and a field for each kind of card. Switching a
 * card on first clears the upper layers through askToEnableEntireZib and writes the card's own
 * field only if that succeeds.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { openLines } from "../lines/needs.ts";
import { toasts } from "../needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { clozesBackOn } from "./clozes_back_on.ts";
import { questions } from "./needs.ts";

export interface EnableEntireZibResult {
  entireZibIsEnabled: boolean;
}

/** Single cards of a Zib can be off, all of them, or those of everything in a folder. A card type is "f", "b" or the id of a cloze. */
export interface EnabledCards {
  isEntireZibCardsDisabled(): boolean;
  isCardTypeEnabledAndZibEnabled(cardType: string): boolean;
  /**
   * Looks at the switch of this cloze alone. Whether the entire Zib is off is for
   * isCardTypeEnabledAndZibEnabled to add.
   */
  isClozeIdEnabled(clozeId: string): boolean;
  setClozeIdEnabled(clozeId: string, isEnabled: boolean): Promise<void>;
  /** Switching one on may need the user to switch on all of them first. */
  setEnableCardType(cardType: string, isEnabled: boolean): Promise<EnableEntireZibResult>;
  /**
   * Answers true without a question when neither the Zib's field nor the powerup holds the cards
   * back.
   */
  askToEnableEntireZib(): Promise<EnableEntireZibResult>;
  /** Asks before it switches cards off, and then answers with the Zibs that had them. */
  toggleDisableDescendantCards(): Promise<ZibObject[]>;

  mergeAllClozes(): Promise<void>;
  /** The card of one cloze hides the others too. */
  toggleHideAllTestOne(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends EnabledCards {}
}

const { DisableCards } = BuiltInPowerupCode;
const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET, HIDE_ALL_TEST_ONE } = ZibFieldKeys;

// Those that ask the user are no writes: nothing may wait for a person inside one.
defineZibMethods<EnabledCards>(
  { write: ["setClozeIdEnabled", "toggleHideAllTestOne"] },
  {
    isEntireZibCardsDisabled() {
      dependOnFields(this, FORGET);
      return !!this[FORGET] || this.hasRecursivePowerup(DisableCards);
    },
    isCardTypeEnabledAndZibEnabled(cardType) {
      if (this.isEntireZibCardsDisabled()) return false;
      // Forward cards and clozes are stored by what is off, backward cards by what is on. With
      // none of these fields set, "f" and any cloze are on and "b" is off.
      if (cardType === "f") return !this[DISABLE_FORWARD_CARD];
      return cardType === "b" ? !!this[ENABLE_BACK_SR] : this.isClozeIdEnabled(cardType);
    },
    isClozeIdEnabled(clozeId) {
      return !this[DISABLED_CLOZE_IDS]?.includes(clozeId);
    },
    setClozeIdEnabled(clozeId, isEnabled) {
      const others = new Set(this[DISABLED_CLOZE_IDS]);
      // Taken out in both cases, so that the id never stands in the list twice. From ["a", "b"],
      // switching "b" off gives ["b", "a"], and switching it on gives ["a"].
      others.delete(clozeId);
      return this.update({ [DISABLED_CLOZE_IDS]: isEnabled ? [...others] : [clozeId, ...others] });
    },
    async setEnableCardType(cardType, isEnabled) {
      // Switching off asks nothing. Its result is true whatever the state of the Zib.
      const result = isEnabled ? await this.askToEnableEntireZib() : { entireZibIsEnabled: true };
      if (!result.entireZibIsEnabled) return result;
      if (cardType === "f") await this.update({ [DISABLE_FORWARD_CARD]: !isEnabled });
      else if (cardType === "b") await this.update({ [ENABLE_BACK_SR]: isEnabled });
      else await this.setClozeIdEnabled(cardType, isEnabled);
      return result;
    },
    async askToEnableEntireZib() {
      if (this[FORGET]) {
        const cards = this.cardTypesInZibThatShouldExist().length;
        const text = "All cards of this line are disabled. Do you want to enable its {{cards}} cards?";
        const isAccepted = await questions().confirm(translate(text, { cards }), { title: translate("Enable cards?") });
        if (!isAccepted) return { entireZibIsEnabled: false };
        await this.update({ [FORGET]: false, ...clozesBackOn(this) });
      }
      await this.getTinyGraphAsync();
      // Reached with the Zib's own field off, perhaps cleared just now. A powerup can still make
      // the answer false, and then the cleared field stays cleared.
      if (!this.hasRecursivePowerup(DisableCards)) return { entireZibIsEnabled: true };
      toasts().warning(translate("The cards here are disabled by a folder above. Enable them there first."));
      return { entireZibIsEnabled: false };
    },
    async toggleDisableDescendantCards() {
      if (this.hasPowerup(DisableCards)) {
        await this.removePowerupByCode(DisableCards);
        // Switching on again gives the same empty list as a refused question, so callers can't
        // tell these two apart by the result.
        return [];
      }
      const { mayDisableCardsBelow } = await import("./disabling_question.ts");
      if (!(await mayDisableCardsBelow([this]))) return [];
      await this.addPowerupByCode(DisableCards);
      // The Zib itself comes first, then all its descendants, whether or not they have cards.
      return [this, ...(await this.allDescendantsAsync())];
    },

    mergeAllClozes() {
      // Front and back are merged separately. A line without a back gets no value at all, rather
      // than an empty one.
      return openLines().rewrite(this, ({ key, value }) => ({
        key: RichTextStore.mergeAllClozes(key),
        ...(value && { value: RichTextStore.mergeAllClozes(value) }),
      }));
    },
    toggleHideAllTestOne() {
      return this.update({ [HIDE_ALL_TEST_ONE]: !this[HIDE_ALL_TEST_ONE] });
    },
  },
);
