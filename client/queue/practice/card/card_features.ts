/*
 * Typing the answer and reading aloud are two extras of a card, described by objects of one shape
 * so that the same two functions can switch either. An extra can be on through a setting for all
 * cards, a flag on a column's slot, or a powerup on a note or one above it. switchOn writes to one
 * of these places, while switchOff clears those where it finds the extra and answers with the
 * widest.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { queueSettings } from "../../queue_settings.ts";
import { isAutoAnswering } from "../auto_answer/auto_answer.ts";

/** What a card can have besides its question: the user chooses for which cards. */
export interface CardFeature {
  name: string;
  powerup: string;
  /**
   * Key of the flag on the slot that a note represents; the powerup marks notes themselves.
   */
  columnField: typeof ENABLE_TEXT_TO_SPEECH_FOR_COLUMN | typeof ENABLE_TYPE_IN_ANSWER_FOR_COLUMN;
  /** Reactive. */
  isOnFor(zib: ZibObject): boolean;
  isOnForAll(): boolean;
  setForAll(isOn: boolean): Promise<void>;
  /**
   * switchOn calls this for a card or document, but not for a column or for all, where it returns
   * earlier.
   */
  wasEnabled?(): void;
  /** Tells why not. */
  isPossible?(): Promise<boolean>;
}

const { ENABLE_TEXT_TO_SPEECH_FOR_COLUMN, ENABLE_TYPE_IN_ANSWER_FOR_COLUMN } = ZibFieldKeys;
const { queueTypeAnswer } = queueSettings;

export const typeInAnswer: CardFeature = {
  name: translate("Type in Answer"),
  powerup: BuiltInPowerupCode.TypeInAnswer,
  columnField: ENABLE_TYPE_IN_ANSWER_FOR_COLUMN,
  isOnFor: (zib) =>
    queueTypeAnswer.get() ||
    isAutoAnswering() ||
    zib.hasRecursivePowerup(BuiltInPowerupCode.TypeInAnswer) ||
    !!zib.getSlotThisRepresents()?.[ENABLE_TYPE_IN_ANSWER_FOR_COLUMN],
  isOnForAll: () => queueTypeAnswer.getNonReactive(),
  setForAll: (isOn) => queueTypeAnswer.set(isOn),
  wasEnabled: () => void recordUsage(Trackables.addTypeInAnswerPowerup),
};

export const textToSpeech: CardFeature = {
  name: translate("Text to Speech"),
  powerup: BuiltInPowerupCode.TextToSpeech,
  columnField: ENABLE_TEXT_TO_SPEECH_FOR_COLUMN,
  isOnFor: (zib) => readingAloud().isEnabledFor(zib),
  isOnForAll: () => readingAloud().isEnabledForAll(),
  setForAll: (isOn) => readingAloud().setForAll(isOn),
  isPossible: () => readingAloud().canRead(),
};

export type FeatureScope = "card" | "column" | "document" | "all";

export async function switchOn(feature: CardFeature, zib: ZibObject, scope: FeatureScope): Promise<void> {
  const { columnField, powerup } = feature;
  if (scope === "all") return feature.setForAll(true);
  // A note that represents no slot has no column to flag, so nothing is written.
  if (scope === "column") return zib.getSlotThisRepresents()?.update({ [columnField]: true });
  const marked = scope === "card" ? zib : zib.ancestorThatIsADocument();
  await writeGuarantee(`enableFor.${scope}`, async () => marked?.addPowerupByCode(powerup));
  feature.wasEnabled?.();
}

/** Off means off, wherever it was on. Answers the widest of these places. */
export async function switchOff(feature: CardFeature, zib: ZibObject): Promise<FeatureScope> {
  const { columnField, powerup } = feature;
  // All places are read before the first write, because the answer at the end tells where the
  // feature was, not where it is.
  const column = zib.getSlotThisRepresents();
  const marked = (await zib.getAncestorsAsync()).filter((each) => each.hasPowerup(powerup));
  const wasOnForAll = feature.isOnForAll();
  const wasOnForColumn = !!column?.[columnField];
  if (wasOnForAll) await feature.setForAll(false);
  await writeGuarantee("disableCardFeature", async () => {
    if (wasOnForColumn) await column!.update({ [columnField]: false });
    for (const each of marked) await each.removePowerupByCode(powerup);
  });
  if (wasOnForAll) return "all";
  // With marks on both the note and its document, the answer is "document", as for any other
  // marked ancestor. "card" is also the answer when nothing was on.
  if (marked.some(({ _id }) => _id !== zib._id)) return "document";
  return wasOnForColumn ? "column" : "card";
}
