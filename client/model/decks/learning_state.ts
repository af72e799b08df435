/*
 * Ends the learning of a document by switching off the cards below it that were never learnt. The
 * Zibs are handled one after another, and the InProgress power-up goes last, so a failing update
 * leaves the document in progress.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface LearningState {
  /** The user is done with a document that was being learnt: cards that were not learnt until now are switched off. */
  doneLearningMoveOutOfInProgress(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends LearningState {}
}

const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET } = ZibFieldKeys;

defineZibMethods<LearningState>(
  { write: ["doneLearningMoveOutOfInProgress"] },
  {
    async doneLearningMoveOutOfInProgress() {
      for (const zib of await this.allDescendantsAndZibInDescendantPortalsAsync()) await disableUnlearned(zib);
      await this.removePowerupByCode(BuiltInPowerupCode.InProgress);
    },
  },
);

async function disableUnlearned(zib: ZibObject): Promise<void> {
  // Disabled cards are fetched too: leaving out a learnt one could make the rest look wholly
  // unlearned and set FORGET.
  const cards = await zib.getCards({ ignorePausing: true, includeDisabled: true });
  const unlearned = cards.filter((card) => card.notYetLearned).map((card) => card.cardType);
  // Also true without any cards, as 0 equals 0.
  if (unlearned.length === cards.length) {
    await zib.update({ [FORGET]: true });
    return;
  }
  // What is neither f nor b is a cloze id. Ids disabled earlier are kept, and the Set drops
  // repeats.
  const clozes = unlearned.filter((type) => type !== "f" && type !== "b");
  await zib.update({
    ...(unlearned.includes("f") && { [DISABLE_FORWARD_CARD]: true }),
    ...(unlearned.includes("b") && { [ENABLE_BACK_SR]: false }),
    ...(clozes.length > 0 && { [DISABLED_CLOZE_IDS]: [...new Set([...clozes, ...(zib[DISABLED_CLOZE_IDS] ?? [])])] }),
  });
}
