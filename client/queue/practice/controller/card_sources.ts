import { countCardsOfToday, loadQueueCards, type QueueCardData, todaysCards } from "#client/cards/answer_cards.ts";
import { byExamDate, isUpcomingExamDeck } from "#client/cards/decks/exam_decks.ts";
import { getExamIdsLeftForToday } from "#client/cards/goals/daily_goal.ts";
import { notesInTable } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { CardItem } from "../../queue_items.ts";
import { allClustersDisabled, queueSettings } from "../../queue_settings.ts";
import { clusterRootOf } from "./cluster_branches.ts";
import type { LoadResult } from "./queue_ports.ts";
import { isGlobalQueue, type QueueProps } from "./queue_props.ts";

const { CardCluster } = BuiltInPowerupCode;

/** One load of a queue: some of today's cards, or all of a deck or of a list. */
export async function loadCardsOfQueue(props: QueueProps, idsToIgnore: readonly string[]): Promise<LoadResult> {
  const { knowledgeBaseId, showInOrder } = props;
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const isUnrelated = showInOrder || allClustersDisabled();
  const related = (cards: readonly QueueCardData[]) => (isUnrelated ? [...cards] : withRelations(cards, graph));
  const ignored = new Set(idsToIgnore);
  const isChosen = ({ cardId }: QueueCardData) => !ignored.has(cardId);
  if (!isGlobalQueue(props)) {
    return { cards: related((await getCramItems(props)).filter(isChosen)), extraExternalCardsToFetch: 0 };
  }
  const { heldBack, ...loaded } = await todaysCards(knowledgeBaseId, {
    idsToIgnore,
    shuffleOrder: allClustersDisabled(),
  });
  const chosen = loaded.cards.filter(isChosen);
  const hasOthers = loaded.extraExternalCardsToFetch > 0;
  if (!hasOthers && heldBack.fresh === 0) return { ...loaded, cards: related(chosen) };

  // What comes with a card brings no new ones beyond the day's limit.
  const hasRoom = ({ card }: QueueCardData) => heldBack.fresh === 0 || !card.isNew();
  const cards = related(await withWholeClusters(chosen, ignored, knowledgeBaseId, hasRoom));
  for (const { cardId } of cards) ignored.add(cardId);
  const dependencyIds = isUnrelated ? [] : await dueDependenciesOf(cards, graph);
  const found = await loadQueueCards(
    dependencyIds.filter((id) => !ignored.has(id)),
    knowledgeBaseId,
  );
  const dependencies = related(await withExams(found.filter(hasRoom), knowledgeBaseId));
  for (const { cardId } of dependencies) ignored.add(cardId);
  return {
    ...loaded,
    cards: [...cards, ...dependencies],
    extraExternalCardsToFetch: (await countCardsOfToday(knowledgeBaseId, { without: [...ignored] })).total,
    mayHaveMore: loaded.mayHaveMore || hasOthers,
  };
}

async function getCramItems(props: QueueProps): Promise<QueueCardData[]> {
  const { cardIds, examId, knowledgeBaseId, showInOrder, subQueueAllMode, subQueueId } = props;
  if (cardIds) {
    const cards = await loadQueueCards(cardIds, knowledgeBaseId);
    const examDeck = examId ? await getZibCollection(knowledgeBaseId).findOneAsync(examId) : undefined;
    const practised = cards.filter(({ card }) => subQueueAllMode || card.isDue());
    return examDeck ? practised.map((card) => ({ ...card, examDeck })) : practised;
  }
  const deck = await getZibCollection(knowledgeBaseId).findOneAsync(subQueueId!);
  if (!deck) return [];
  await deck.getTinyGraphAsync();
  const onlyDueCards = !subQueueAllMode;
  // Only for a paused deck all of its cards must be read to find those that are due.
  const includePaused = deck.getDeckActiveStatusRecursiveSlow() === DeckActiveStatus.OnlyInPaused;
  if (showInOrder) return deck.allCramItemsInOrder({ filterByIsDue: onlyDueCards, includePaused });
  return deck.allCramItems({ onlyDueCards, includePaused: includePaused || subQueueAllMode });
}

/**
 * A branch that is asked as a whole comes whole, also what would have its turn in a later load. New cards that the day has no room
 * for come only where one of today's is.
 */
async function withWholeClusters(
  cards: readonly QueueCardData[],
  ignored: ReadonlySet<string>,
  knowledgeBaseId: string,
  hasRoom: (card: QueueCardData) => boolean,
): Promise<QueueCardData[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  // The rows of a table may stand anywhere.
  const mayBeInCluster = ({ q }: QueueCardData) =>
    !!q.getSlotThisRepresentsId() || graph.anyAncestorHasPowerup(q[X_NUMBER_ID] ?? 0, CardCluster);
  const known = new Set([...ignored, ...cards.map(({ cardId }) => cardId)]);
  const found = cards.filter(mayBeInCluster).map(async (card) => ({ card, root: await clusterRootOf(card.q) }));
  const cardsByRoot = new Map<ZibObject, QueueCardData[]>();
  for (const { card, root } of await Promise.all(found)) {
    if (root) cardsByRoot.set(root, [...(cardsByRoot.get(root) ?? []), card]);
  }
  const othersOf = async ([root, asked]: [ZibObject, QueueCardData[]]) => {
    const lines = [root, ...(await (root.isTableView() ? notesInTable(root) : root.allDescendantsAsync()))];
    const dueIds = await graph.dueCardsForZibIds(lines.flatMap((zib) => zib[X_NUMBER_ID] ?? []));
    const others = await loadQueueCards(
      dueIds.filter((id) => !known.has(id)),
      knowledgeBaseId,
    );
    return asked.every(hasRoom) ? others.filter(hasRoom) : others;
  };
  const others = (await Promise.all([...cardsByRoot].map(othersOf))).flat();
  const unique = new Map(others.map((card) => [card.cardId, card]));
  return [...cards, ...(await withExams([...unique.values()], knowledgeBaseId))];
}

/** What comes along with other cards may be asked for an exam, too. The user can leave that for today, or has done so. */
async function withExams(cards: readonly QueueCardData[], knowledgeBaseId: string): Promise<QueueCardData[]> {
  const left = Tracker.nonreactive(() => getExamIdsLeftForToday(knowledgeBaseId));
  const examOf = async ({ q }: QueueCardData) =>
    byExamDate((await q.getDecksInSlowAsync()).filter(isUpcomingExamDeck))[0];
  const found = await Promise.all(cards.map(async (card) => ({ ...card, examDeck: await examOf(card) })));
  return found.filter(({ examDeck }) => !examDeck || !left.has(examDeck._id));
}

/** With what the clusterer goes by, as far as the user wants it to. */
function withRelations(cards: readonly QueueCardData[], graph: TinyGraph): CardItem[] {
  const byReferences = queueSettings.clusterReferences.getNonReactive();
  const byTags = queueSettings.clusterTypeParents.getNonReactive();
  const byDocuments = queueSettings.clusterDocuments.getNonReactive();
  const dependenciesFirst = queueSettings.injectDependenciesFirstInQueue.getNonReactive();
  return cards.map((card) => {
    const numberId = card.q[X_NUMBER_ID];
    if (!numberId) return card;
    const { contexts, dependencies, path, referenced, tags } = graph.cardRelationsOf(numberId);
    // A property names its slot, which says nothing of what it is about.
    const named = byReferences && !card.q.getSlotThisRepresentsId() ? referenced : [];
    return {
      ...card,
      clusterIds: [...new Set([...named, ...(byTags ? tags : []), ...(byDocuments ? contexts : [])])],
      dependencyIds: dependenciesFirst ? dependencies : [],
      placeInTree: byDocuments ? path : [],
    };
  });
}

/** What a card builds on is asked before it, also where its own turn would come in a later load. */
function dueDependenciesOf(cards: readonly CardItem[], graph: TinyGraph): Promise<string[]> {
  const zibs = new Set(cards.flatMap(({ dependencyIds = [] }) => dependencyIds));
  for (const { q } of cards) zibs.delete(q[X_NUMBER_ID]!);
  return graph.dueCardsForZibIds([...zibs].slice(0, cards.length));
}
