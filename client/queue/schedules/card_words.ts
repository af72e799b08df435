/*
 * Turns the state of cards, decks and dates into short translated labels. The date labels count
 * whole days between starts of days and share dayFromToday for their wording.
 */
import { getDaysFromToday, getStartOfDay } from "#client/cards/learning_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardFields, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";

/** What tables and panels say of a card. */

export function cardTypeName(type: CardType | undefined, zib?: ZibObject): string {
  // The two fixed types are tested first. Any other non-empty type counts as a cloze, unless a
  // note is given and says that it belongs to an image occlusion.
  if (type === FORWARD_CARD_TYPE) return translate("Forward");
  if (type === BACKWARD_CARD_TYPE) return translate("Backward");
  if (!type) return translate("Unknown");
  return zib?.hasImageOcclusionCard(type) ? translate("Image Occlusion") : translate("Cloze");
}

export function priorityName(status: DeckActiveStatus): string {
  return {
    [DeckActiveStatus.InAnyExam]: translate("Exam"),
    [DeckActiveStatus.InAnyActive]: translate("Currently Studying"),
    [DeckActiveStatus.InMaintaining]: translate("Maintaining"),
    [DeckActiveStatus.OnlyInPaused]: translate("Paused"),
    [DeckActiveStatus.NoPriority]: translate("No Priority"),
  }[status];
}

/** Why the card is not practised, or when it is. */
export function dueWords(card: CardFields & { isNew(): boolean }, zib: ZibObject): { text: string; isLate?: boolean } {
  // The first match wins, so the order ranks the reasons: a new card that is also disabled reads
  // "Disabled".
  if (card.noLongerNeeded) return { text: translate("No longer needed") };
  if (!zib.isCardTypeEnabledAndZibEnabled(card.cardType)) return { text: translate("Disabled") };
  if (zib.hasPowerup(BuiltInPowerupCode.EditLater)) return { text: translate("Edit Later") };
  if (card.notYetLearned) return { text: translate("Not yet learned") };
  // This has to precede the day count below, which needs a time.
  if (!card.activeNextTime) return { text: translate("Paused") };
  if (card.isNew()) return { text: translate("New") };
  // The hour plays no part: a card due yesterday evening gives -1 and reads "1 day late".
  const days = getDaysFromToday(getStartOfDay(card.activeNextTime));
  if (days < 0) {
    const late = -days;
    return {
      text: late === 1 ? translate("1 day late") : translate("{{late, number}} days late", { late }),
      isLate: true,
    };
  }
  return { text: dayFromToday(days) };
}

/** "Today", "Tomorrow", "In 5 days", "2 days ago". */
function dayFromToday(days: number): string {
  // With numeric "auto", 1 becomes "tomorrow" where the language has such a word, while 5 becomes
  // "in 5 days".
  const text = new Intl.RelativeTimeFormat(getInterfaceLocale(), { numeric: "auto" }).format(days, "day");
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/**
 * Null, undefined and 0 all give an empty string.
 */
export const momentFromToday = (time: number | null | undefined): string =>
  time ? dayFromToday(getDaysFromToday(getStartOfDay(time))) : "";
