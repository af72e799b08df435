import { whenZibsMerge } from "#client/model/merging/merge_history.ts";
import { beforeZibsAreRemoved } from "#client/model/removal/clean_ups.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { registerConsumer, runConsumersNextTime } from "#client/storage/locks/consumer_runner.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Cards } from "../card/card_collection.ts";
import { removeCard, removeCardsOfZibs } from "../card/card_removal.ts";
import { allCardsOf, ensureCardsExistForZibs } from "./ensure_cards.ts";

/**
 * Keeps the cards of all notes up to date: a second or two after a note was written, where the database is written. So a
 * card is made whichever way its note came about, and also when the application was killed meanwhile.
 */
export function keepCardsUpToDate(): void {
  registerConsumer({
    topic: "cardsOfNotes",
    collectionName: "quanta",
    mustWait: areCardsOnTheirWay,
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

  whenZibsMerge(async (survivor, merged, keepsCard) => {
    const { joinCards } = await import("./moved_cards.ts");
    await joinCards(survivor, (await Promise.all(merged.map(allCardsOf))).flat(), keepsCard);
  });
}

/**
 * On a new device notes may come before their cards. Cards that were made meanwhile would be new today on all devices, and could take
 * the place of others with their answers.
 */
function areCardsOnTheirWay(owner: string): boolean {
  const cards = Cards(owner);
  if (cards.strictHasFinishedFirstSyncAndNotApplyingStagedChanges()) return false;
  const arrival = cards.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  // Perhaps nobody writes a note after that.
  inBackground(arrival.then(() => runConsumersNextTime(owner, "quanta")));
  return true;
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
