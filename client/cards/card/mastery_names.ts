import { MasteryLevelKind } from "#client/records/card_fields.ts";
import { translate } from "#client/runtime/translate.ts";

/** How well a card is known, in the order in which it gets there. */
export const masteryLevelNames = (): Record<MasteryLevelKind, string> => ({
  [MasteryLevelKind.NotYetLearned]: translate("Not yet learned"),
  [MasteryLevelKind.New]: translate("New"),
  [MasteryLevelKind.Acquiring]: translate("Acquiring"),
  [MasteryLevelKind.Growing]: translate("Growing"),
  [MasteryLevelKind.Solidifying]: translate("Solidifying"),
  [MasteryLevelKind.Retaining]: translate("Retaining"),
  [MasteryLevelKind.Stale]: translate("Stale"),
});
