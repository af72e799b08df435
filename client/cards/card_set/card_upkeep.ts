import { whenZibsMerge } from "#client/model/merging/merge_history.ts";
import { beforeZibsAreRemoved } from "#client/model/removal/clean_ups.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { registerConsumer } from "#client/storage/locks/consumer_runner.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";
import { removeCard, removeCardsOfZibs } from "../card/card_removal.ts";
import { cardTypesInZibThatShouldExist } from "./card_types.ts";
import { allCardsOf, ensureCardsExistForZib, ensureCardsExistForZibs } from "./ensure_cards.ts";

const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET, TYPE } = ZibFieldKeys;

/**
 * Keeps the cards of all notes up to date: a second or two after a note was written, where the database is written. So a
 * card is made whichever way its note came about, and also when the application was killed meanwhile.
 */
export function keepCardsUpToDate(): void {
  registerConsumer({
    topic: "cardsOfNotes",
    collectionName: "quanta",
    async run({ knowledgeBaseId, ids, removedIds }) {
      await removeLeftCards(knowledgeBaseId, removedIds);
      const changed = await getZibCollection(knowledgeBaseId).findManyAsync(ids, { reactive: false });
      const askers = await Promise.all(changed.map(askerOf));
      const suspects = await cardsAtOddsWithSurroundings(knowledgeBaseId);
      const concerned = [...changed, ...askers.filter((zib) => !!zib), ...suspects.zibs];
      await ensureCardsExistForZibs([...new Map(concerned.map((zib) => [zib._id, zib])).values()]);
      suspects.noteChecked();
    },
  });

  beforeZibsAreRemoved((removed, numberIds) => removeCardsOfZibs(removed[0]!.owner, numberIds));

  whenZibsMerge(async (survivor, merged) => {
    await giveCards(survivor, (await Promise.all(merged.map(allCardsOf))).flat());
  });
}

async function giveCards(zib: ZibObject, cards: readonly Card[]): Promise<void> {
  for (const card of cards) await card.update({ zibId: zib._id });
  const areToBeLearned = cards.some((card) => card.notYetLearned);
  if (areToBeLearned && !zib.is_or_was_need_to_learn_card) await zib.update({ is_or_was_need_to_learn_card: true });
}

/** With what the user has said about them. Cards that the first note still gives stay there. */
export async function moveCards(
  from: ZibObject,
  to: ZibObject,
  withBack = false,
  clozeIds?: readonly string[],
): Promise<void> {
  const isSide = (type: CardType) => type === FORWARD_CARD_TYPE || type === BACKWARD_CARD_TYPE;
  const mayMove = (type: CardType) => (isSide(type) ? withBack : !clozeIds || clozeIds.includes(type));
  const wanted = cardTypesInZibThatShouldExist(to).filter(mayMove);
  if (wanted.length === 0 || from._id === to._id) return;
  const given = cardTypesInZibThatShouldExist(from);
  const moved = wanted.filter((type) => !given.includes(type));
  const areOff = moved.filter((type) => !isSide(type) && (from[FORGET] || !from.isClozeIdEnabled(type)));
  if (areOff.length > 0) await to.update({ [DISABLED_CLOZE_IDS]: [...areOff, ...(to[DISABLED_CLOZE_IDS] ?? [])] });
  if (moved.some(isSide)) {
    const isTyped = from.type === ZibType.CONCEPT || from.type === ZibType.DESCRIPTOR;
    await to.update({
      [FORGET]: from[FORGET],
      [ENABLE_BACK_SR]: from[ENABLE_BACK_SR],
      [DISABLE_FORWARD_CARD]: from[DISABLE_FORWARD_CARD],
      ...(isTyped && { [TYPE]: from.type }),
    });
    if (isTyped) await from.update({ [TYPE]: ZibType.DEFAULT_TYPE });
  }
  const cards = (await allCardsOf(from)).filter(({ cardType }) => moved.includes(cardType));
  if (cards.length === 0) return;
  await undoHistory.includingCards(() => giveCards(to, cards));
  await ensureCardsExistForZib(to);
}

export async function renameClozes(zib: ZibObject, newIds: ReadonlyMap<string, string>): Promise<void> {
  const cards = (await allCardsOf(zib)).filter(({ cardType }) => newIds.has(cardType));
  await undoHistory.includingCards(async () => {
    for (const card of cards) await card.update({ cardType: newIds.get(card.cardType)! });
  });
}

/** An undo takes a note back whose cards have been made behind the user's back, after the step. */
async function removeLeftCards(owner: string, removedIds: readonly string[]): Promise<void> {
  if (removedIds.length === 0) return;
  const graph = await getTinyGraphAsync(owner);
  const present = new Set((await getZibCollection(owner).findManyAsync([...removedIds])).map(({ _id }) => _id));
  for (const id of removedIds.filter((each) => !present.has(each))) {
    const number = await graph.zibIdToNumberIdMapper.getPossiblyMissingNumberIdAsync__DANGEROUS__(id);
    const cards = number ? await Cards(owner).findManyFromNumberIdsAsync(graph.cardNumberIdsInZib(number)) : [];
    // What was learnt is never thrown away here.
    for (const card of cards) if (card.history.length === 0) await removeCard(card, { dontAddToUndoRedo: true });
  }
}

/** The note whose answer this line is, or was: a powerup that was taken off stays as an entry. */
async function askerOf(line: ZibObject): Promise<ZibObject | undefined> {
  const isAnswer = BuiltInPowerupCode.MultiLineCard in (line.applied_powerups ?? {});
  return isAnswer ? line.parentZibAsync({ reactive: false }) : undefined;
}

/** The number ids of cards that rest for a reason of their own. They are looked at once, not with each write. */
const checkedCardsByGraph = new WeakMap<TinyGraph, ReadonlySet<number>>();

/**
 * Cards rest and wake without their notes being written: a deck is paused, a folder is moved out of a paused one, a portal
 * is removed. Only the graph index sees all the ways.
 */
async function cardsAtOddsWithSurroundings(owner: string): Promise<{ zibs: ZibObject[]; noteChecked(): void }> {
  const graph = await getTinyGraphAsync(owner);
  const atOdds = graph.cardsAtOddsWithSurroundings();
  const checked = checkedCardsByGraph.get(graph);
  const cards = await Cards(owner).findManyFromNumberIdsAsync(atOdds.filter((card) => !checked?.has(card)));
  const zibIds = [...new Set(cards.map((card) => card.zibId))];
  return {
    zibs: await getZibCollection(owner).findManyAsync(zibIds, { reactive: false }),
    noteChecked() {
      // One that is no longer at odds, for whatever reason, must be looked at when it is again.
      const left = new Set(graph.cardsAtOddsWithSurroundings());
      checkedCardsByGraph.set(graph, new Set(atOdds.filter((card) => left.has(card))));
    },
  };
}
