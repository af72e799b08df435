/*
 * Marks features as used when the notes of a knowledge base show that they have been. It asks the
 * graph for notes with certain powerups, turns each finding into a yes or no with the events that
 * it stands for, and then records the events of every yes.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { getTinyGraphAsync } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

const { Document, List, Quote, Slot, TagTemplate, UsedAsTag } = BuiltInPowerupCode;

/** Tutorials need not show what the user's notes use already. */
export const recordEarlierUse: UpgradeAction = async ({ knowledgeBaseId }) => {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  // Powerups can themselves be tagged with a powerup. They are no sign of use, so they are
  // dropped.
  const madeByUser = async (code: string) => {
    const zibs: ZibObject[] = await graph.getZibTaggedWithPowerupAsync(code);
    return zibs.filter((zib) => !zib.isPowerup());
  };
  const properties = await madeByUser(Slot);
  const hasCards = (zib: ZibObject) => !!zib[ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN];
  // Lists are counted by ids, without the filter above, so a single one doesn't count as use: one
  // gives no event, two give both.
  const used: [boolean, string[]][] = [
    [(await graph.getZibIdsTaggedWithPowerupAsync(List)).length > 1, [Trackables.typeOneDot, Trackables.setIsListItem]],
    [(await madeByUser(Document)).some((zib) => zib.hideBulletsInDoc()), [Trackables.hideDocumentBullets]],
    [properties.some(hasCards), [Trackables.enableFlashcardsForProperty]],
    [properties.length > 0, [Trackables.manuallyCreateProperty, Trackables.changePropertyName]],
    [(await madeByUser(UsedAsTag)).length > 0, [Trackables.createTag, Trackables.addedWIPTag]],
    [(await madeByUser(TagTemplate)).length > 0, [Trackables.createTemplate]],
    [(await madeByUser(Quote)).length > 0, [Trackables.addQuote, Trackables.typeQuoteCharacter]],
  ];
  // Recorded one after the other, and only once each, so what was recorded before is not counted
  // again.
  for (const event of used.flatMap(([isUsed, events]) => (isUsed ? events : []))) {
    await recordUsage(event, undefined, { onlyRecordOnce: true });
  }
};
