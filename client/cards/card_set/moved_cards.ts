import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  BACKWARD_CARD_TYPE,
  type CardDocument,
  type CardType,
  FORWARD_CARD_TYPE,
} from "#client/records/card_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { cardTypesInZibThatShouldExist } from "./card_types.ts";
import { allCardsOf, cardIdFor, ensureCardsExistForZib } from "./ensure_cards.ts";

const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET, TYPE } = ZibFieldKeys;

const isSide = (type: CardType): boolean => type === FORWARD_CARD_TYPE || type === BACKWARD_CARD_TYPE;

/** Of lines that were joined with another card, by the ids of their notes. One that had come from elsewhere has its id from there. */
const idsOfLeftCards = new Map<string, readonly string[]>();

/** If the survivor goes on asking its own sides, those of the others leave with their notes until somebody parts the lines again. */
export async function joinCards(survivor: ZibObject, cards: readonly Card[], keepsCard: boolean): Promise<void> {
  const left = keepsCard ? cards.filter(({ cardType }) => isSide(cardType)) : [];
  for (const [zibId, own] of groupedBy(left, (card) => card.zibId)) {
    idsOfLeftCards.set(
      zibId,
      own.map(({ _id }) => _id),
    );
  }
  await giveCards(
    survivor,
    cards.filter((card) => !left.includes(card)),
  );
}

export async function giveCards(zib: ZibObject, cards: readonly Card[]): Promise<void> {
  for (const card of cards) await card.update({ zibId: zib._id });
  const areToBeLearned = cards.some((card) => card.notYetLearned);
  if (areToBeLearned && !zib.is_or_was_need_to_learn_card) await zib.update({ is_or_was_need_to_learn_card: true });
}

/** With what the user has said about them. Cards that the first note still gives stay there. `from`: the id of one that is gone. */
export async function moveCards(
  from: ZibObject | string,
  to: ZibObject,
  withBack = false,
  clozeIds?: readonly string[],
): Promise<void> {
  const mayMove = (type: CardType) => (isSide(type) ? withBack : !clozeIds || clozeIds.includes(type));
  const wanted = cardTypesInZibThatShouldExist(to).filter(mayMove);
  if (wanted.length === 0) return;
  if (typeof from === "string") return takeOverRemoved(from, to, wanted);
  if (from._id === to._id) return;
  const given = cardTypesInZibThatShouldExist(from);
  const moved = wanted.filter((type) => !given.includes(type));
  const isTyped = await takeOverSettings(from, to, moved);
  if (isTyped) await from.update({ [TYPE]: ZibType.DEFAULT_TYPE });
  const cards = (await allCardsOf(from)).filter(({ cardType }) => moved.includes(cardType));
  if (cards.length === 0) return;
  await undoHistory.includingCards(() => giveCards(to, cards));
  // Taken back alone, a paste leaves the words cut: the cards are in a line that asks nothing, and that nobody writes.
  undoHistory.followStep({ undone: () => inBackground(ensureCardsExistForZib(from)), redone() {} });
  await ensureCardsExistForZib(to);
}

/** Answers whether the kind of the note has gone with its sides. */
async function takeOverSettings(from: ZibDocument, to: ZibObject, moved: readonly CardType[]): Promise<boolean> {
  const isOff = (type: CardType) => from[FORGET] || from[DISABLED_CLOZE_IDS]?.includes(type);
  const areOff = moved.filter((type) => !isSide(type) && isOff(type));
  if (areOff.length > 0) await to.update({ [DISABLED_CLOZE_IDS]: [...areOff, ...(to[DISABLED_CLOZE_IDS] ?? [])] });
  if (!moved.some(isSide)) return false;
  const isTyped = from.type === ZibType.CONCEPT || from.type === ZibType.DESCRIPTOR;
  await to.update({
    [FORGET]: from[FORGET],
    [ENABLE_BACK_SR]: from[ENABLE_BACK_SR],
    [DISABLE_FORWARD_CARD]: from[DISABLE_FORWARD_CARD],
    ...(isTyped && { [TYPE]: from.type }),
  });
  return isTyped;
}

/** Somebody has cut all words of a line, and deleted it before they were pasted. */
async function takeOverRemoved(fromId: string, to: ZibObject, moved: readonly CardType[]): Promise<void> {
  const { recallRemoved } = await import("#client/model/undo/removed_unread.ts");
  const [from] = await recallRemoved(to.owner, "quanta", [fromId]);
  if (!from) return;
  await takeOverSettings(from as ZibDocument, to, moved);
  // If the lines were parted by undo, its clozes are among its own ones.
  const ids = new Set([...(idsOfLeftCards.get(fromId) ?? []), ...moved.map((type) => cardIdFor(fromId, type))]);
  const cards = (await recallRemoved(to.owner, "cards", [...ids])) as CardDocument[];
  const wanted = cards.filter(({ cardType }) => moved.includes(cardType));
  await undoHistory.includingCards(async () => {
    for (const card of wanted) await Cards(to.owner).insert({ ...card, zibId: to._id });
  });
  await ensureCardsExistForZib(to);
}

export async function renameClozes(zib: ZibObject, newIds: ReadonlyMap<string, string>): Promise<void> {
  const cards = (await allCardsOf(zib)).filter(({ cardType }) => newIds.has(cardType));
  await undoHistory.includingCards(async () => {
    for (const card of cards) await card.update({ cardType: newIds.get(card.cardType)! });
  });
}
