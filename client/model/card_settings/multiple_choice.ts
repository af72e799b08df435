/*
 * Makes the children of a Zib options of a multiple-choice card and keeps track of which are
 * right. Being multiple-choice is a powerup of the parent, while being right is a field of each
 * option, so the methods of an option read and change its parent and siblings. The parent is
 * switched first, because the field counts for nothing under any other parent.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

/** A multiple-choice card is a multi-line card whose items are options. At least one of them is right. */
export interface MultipleChoice {
  getIsMultiChoiceCard(): boolean;
  setIsMultiChoiceCard(isMultipleChoice?: boolean): Promise<void>;
  /** Whether the Zib is an option. */
  getIsMultiChoiceCardItem(): boolean;
  setIsMultipleChoiceCardItem(isOption: boolean): Promise<void>;
  getIsCorrectMultipleChoiceAnswerCardItem(): boolean;
  /** Answers false for the last right option, which stays so. */
  setIsMultipleChoiceCorrectAnswerCardItem(
    isCorrect: boolean,
    options?: { skipDefaultCorrect?: boolean },
  ): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends MultipleChoice {}
}

const { MULTIPLE_CHOICE_CORRECT_ANSWER } = ZibFieldKeys;
const { MultiLineCard, MultipleChoice: MultipleChoiceCard } = BuiltInPowerupCode;

defineZibMethods<MultipleChoice>(
  { write: ["setIsMultiChoiceCard", "setIsMultipleChoiceCardItem", "setIsMultipleChoiceCorrectAnswerCardItem"] },
  {
    getIsMultiChoiceCard() {
      // The powerup alone is not enough: at least one child must have the multi-line powerup as
      // well.
      return this.hasPowerup(MultipleChoiceCard) && this.anyChildHasPowerup(MultiLineCard);
    },
    setIsMultiChoiceCard(isMultipleChoice = true) {
      return isMultipleChoice
        ? this.addPowerupByCode(MultipleChoiceCard)
        : this.removePowerupByCode(MultipleChoiceCard);
    },
    getIsMultiChoiceCardItem() {
      return this.getIsCardItem() && !!this.parentZib()?.getIsMultiChoiceCard();
    },
    async setIsMultipleChoiceCardItem(isOption) {
      const parent = await this.parentZibAsync();
      // An item that is already as wanted changes nothing, and no usage is recorded a second time.
      if (!parent || isOption === this.getIsMultiChoiceCardItem()) return;
      // The switch belongs to the parent, so the siblings become options, or stop being options,
      // together with this one.
      await parent.setIsMultiChoiceCard(isOption);
      if (!isOption) return;
      const siblings = (await this.siblingZibAsync()) ?? [];
      for (const sibling of siblings) await sibling.setIsListItem(false);
      // A single option has to be the right one.
      if (siblings.length === 0) await this.setIsMultipleChoiceCorrectAnswerCardItem(true);
      void recordUsage(Trackables.createMultipleChoiceCard);
    },
    getIsCorrectMultipleChoiceAnswerCardItem() {
      // A field that is still set under a parent that is no multiple-choice card answers false.
      return !!this[MULTIPLE_CHOICE_CORRECT_ANSWER] && this.getIsMultiChoiceCardItem();
    },
    async setIsMultipleChoiceCorrectAnswerCardItem(isCorrect, { skipDefaultCorrect } = {}) {
      const parent = await this.parentZibAsync();
      if (!parent?.getIsMultiChoiceCard()) await parent?.setIsMultiChoiceCard(true);
      const siblings = (await this.siblingZibAsync()) ?? [];
      // False counts as a decision too. Only where no sibling has either value is the first one
      // made right by default.
      const isDecided = siblings.some((zib) => typeof zib[MULTIPLE_CHOICE_CORRECT_ANSWER] === "boolean");
      if (!skipDefaultCorrect && !isDecided) await siblings[0]?.update({ [MULTIPLE_CHOICE_CORRECT_ANSWER]: true });
      // Take A as the only sibling of B, both undecided, and B to be set wrong. By default A has
      // just become right, so B may be wrong. With skipDefaultCorrect nothing else is right, and B
      // is refused unchanged.
      if (!isCorrect && !siblings.some((zib) => zib.getIsCorrectMultipleChoiceAnswerCardItem())) return false;
      await this.update({ [MULTIPLE_CHOICE_CORRECT_ANSWER]: isCorrect });
      return true;
    },
  },
);
