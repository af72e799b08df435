import { picturesOf } from "#client/model/payloads/pictures.ts";
import { imageElementHasClozeIdentifier } from "#client/model/rich_text/clozes.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { CardItem } from "../../queue_items.ts";

/** Cards of one note give each other away. Which ones were seen lately is known on all devices of the user. */

export interface SeenCard {
  cardIdentifierTuple: { zibId: string; cardType: CardType };
  timestamp: number;
}

/** One card, or all of a note but one. */
export type SpoilerPattern = { zibId: string } & ({ cardType: CardType } | { allExceptCardType: CardType });

const RECENT_MS = 30 * 60_000;

const recentlySeenCards = createSetting<readonly SeenCard[]>({
  key: "recentlySeenCardsTuples",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/** Those whose write may still fail or wait. */
let pendingSeenCards: readonly SeenCard[] = [];

export async function addRecentlySeenCard({ cardType, q }: CardItem): Promise<void> {
  const seen: SeenCard = { cardIdentifierTuple: { zibId: q._id, cardType }, timestamp: currentTimeMs() };
  pendingSeenCards = [...pendingSeenCards.filter(isRecent), seen];
  await afterNextPaint();
  try {
    await recentlySeenCards.set((stored) => [...stored.filter(isRecent), seen], NOT_FOR_UNDO);
    pendingSeenCards = pendingSeenCards.filter((card) => card !== seen);
  } catch {
    // It stays among the pending ones, which is enough for as long as it matters.
  }
}

/** It was on screen when the user was interrupted, perhaps by the end of the application. */
export function wasSeenLast({ cardType, q }: CardItem): boolean {
  const seen = [...recentlySeenCards.getNonReactive(), ...pendingSeenCards].at(-1)?.cardIdentifierTuple;
  return seen?.zibId === q._id && seen.cardType === cardType;
}

export function latestSpoilerSeenAt(item: CardItem): number | undefined {
  return latestSpoilerTime(spoilerPatternsOf(item), [...recentlySeenCards.getNonReactive(), ...pendingSeenCards]);
}

export function latestSpoilerTime(
  patterns: readonly SpoilerPattern[],
  seenCards: readonly SeenCard[],
): number | undefined {
  const times = seenCards
    .filter((seen) => isRecent(seen) && patterns.some((pattern) => isMatch(pattern, seen.cardIdentifierTuple)))
    .map(({ timestamp }) => timestamp);
  return times.length > 0 ? Math.max(...times) : undefined;
}

/** The cards that show the answer of this one. */
export function spoilerPatternsOf({ cardType, q }: Pick<CardItem, "cardType" | "q">): SpoilerPattern[] {
  const others: SpoilerPattern = { zibId: q._id, allExceptCardType: cardType };
  if (cardType === FORWARD_CARD_TYPE) return [others];
  if (cardType === BACKWARD_CARD_TYPE) {
    const parentId = q.getType() === ZibType.DESCRIPTOR ? q.parent : undefined;
    return parentId ? [{ zibId: parentId, cardType }, others] : [others];
  }
  if (isOcclusionCard(q, cardType)) return [];
  if (!q.hide_all_test_one) return [others];
  return [FORWARD_CARD_TYPE, BACKWARD_CARD_TYPE].map((type) => ({ zibId: q._id, cardType: type }));
}

/** What an area of a picture hides says nothing about the others. */
export function isOcclusionCard(zib: CardItem["q"], cardType: CardType): boolean {
  const { HandwrittenDocument, UploadedFile } = BuiltInPowerupCode;
  if (cardType === FORWARD_CARD_TYPE || cardType === BACKWARD_CARD_TYPE) return false;
  const isArea = picturesOf(zib).some((picture) => imageElementHasClozeIdentifier(picture, cardType));
  return isArea || zib.hasPowerup(HandwrittenDocument) || zib.hasPowerup(UploadedFile);
}

/** Another device's clock may go ahead by minutes, and ours may have been set back by days. */
const isRecent = ({ timestamp }: SeenCard) => Math.abs(currentTimeMs() - timestamp) < RECENT_MS;

function isMatch(pattern: SpoilerPattern, seen: SeenCard["cardIdentifierTuple"]): boolean {
  if (pattern.zibId !== seen.zibId) return false;
  return "cardType" in pattern ? pattern.cardType === seen.cardType : pattern.allExceptCardType !== seen.cardType;
}
