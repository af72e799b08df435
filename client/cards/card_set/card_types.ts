import { clozeIdsOfZib } from "#client/model/payloads/cover_clozes.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";

/**
 * Which cards a note makes: one for each direction in which its front and back are asked, and one for each cloze. All of
 * this is reactive.
 */

interface CardTypeOptions {
  /** Cards in paused decks count too. */
  ignorePausing?: boolean;
  /** Cards that the user wants to rewrite first count too. */
  ignoreEditLater?: boolean;
  /** Cards that are switched off with all others of a document count too. */
  ignoreDisabledAbove?: boolean;
}

/** The types that the user has switched on and that can be practised now. */
export function cardTypesInZib(zib: ZibObject, options: CardTypeOptions = {}): CardType[] {
  const types = cardTypesInZibThatShouldExist(zib).filter((type) => isCardTypeEnabled(zib, type));
  const isOff =
    types.length > 0 &&
    ((options.ignoreDisabledAbove ? !!zib.forget : zib.isEntireZibCardsDisabled()) ||
      (!options.ignoreEditLater && zib.hasPowerup(BuiltInPowerupCode.EditLater)) ||
      (!options.ignorePausing && zib.getDeckActiveStatusRecursiveSlow() === DeckActiveStatus.OnlyInPaused));
  return isOff ? [] : types;
}

/** The types whose cards have a next time. */
export function cardTypesInZibForActiveNextTime(zib: ZibObject): CardType[] {
  return cardTypesInZib(zib);
}

/** The types that the note's content gives, whether or not the user has switched them off. */
export function cardTypesInZibThatShouldExist(zib: ZibObject): CardType[] {
  if (!canHaveCards(zib)) return [];
  const clozes = clozeIdsOfZib(zib);
  return hasFrontAndBack(zib) && !isOfColumnWithoutCards(zib)
    ? [FORWARD_CARD_TYPE, BACKWARD_CARD_TYPE, ...clozes]
    : clozes;
}

export function canGenerateCards(zib: ZibObject): boolean {
  return cardTypesInZib(zib, { ignorePausing: true, ignoreEditLater: true }).length > 0;
}

/** Only by what the note itself says of this type. */
function isCardTypeEnabled(zib: ZibObject, type: CardType): boolean {
  if (type === FORWARD_CARD_TYPE) return !zib.disable_forward_card;
  if (type === BACKWARD_CARD_TYPE) return !!zib.enableBackSR;
  return zib.isClozeIdEnabled(type);
}

/** Media that lie on a server are not there offline. */
export function needsInternet(zib: ZibObject): boolean {
  return [...(zib.key ?? []), ...(zib.value ?? [])].some((item) => {
    const url = typeof item === "object" && "url" in item && item.i !== "m" && item.i !== "u" ? item.url : undefined;
    return !!url && /^https?:/.test(url);
  });
}

/** Its answer is several lines, which are graded one by one. */
export function isMultiLineCard(zib: ZibObject): boolean {
  return zib.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard);
}

/** Somebody has just begun to write the answer. */
export async function hasOnlyEmptyAnswerLines(zib: ZibObject): Promise<boolean> {
  if (!isMultiLineCard(zib)) return false;
  const children = await zib.childrenZibAsync();
  return children.filter((child) => child.getIsCardItem()).every((item) => item.isEmpty());
}

function hasFrontAndBack(zib: ZibObject): boolean {
  return hasText(zib.key) && (hasText(zib.value) || isMultiLineCard(zib));
}

/** Neither a hint nor a blank beside the delimiter is an answer. */
function hasText(value: RichText | null | undefined): boolean {
  const isHint = (item: RichText[number]) =>
    typeof item === "object" && item.i === "m" && !!(item.frontHint || item.backHint || item.multilineHint);
  return !!value && !RichTextStore.empty(RichTextStore.trim(value.filter((item) => !isHint(item))));
}

function canHaveCards(zib: ZibObject): boolean {
  if (zib.type === ZibType.PORTAL || zib.isPowerup() || zib.getIsSlot()) return false;
  return !zib.rcrp && !zib.deprecated_represents_powerup_property_list_item;
}

/** The value of a property is asked only where its column says so. Clozes in it always are. */
function isOfColumnWithoutCards(zib: ZibObject): boolean {
  const slot = zib.getSlotThisRepresents();
  return !!slot && !slot.generate_cards_for_column;
}
