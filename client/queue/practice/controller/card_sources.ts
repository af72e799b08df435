import {
  loadQueueCards,
  type QueueCardData,
  type TodaysCardsOptions,
  todaysCards,
} from "#client/cards/answer_cards.ts";
import { notesInTable } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { CardItem } from "../../queue_items.ts";
import { allClustersDisabled, queueSettings } from "../../queue_settings.ts";
import { clusterRootOf } from "./cluster_branches.ts";
import type { LoadResult } from "./queue_ports.ts";
import { isGlobalQueue, type QueueProps } from "./queue_props.ts";

const { CardCluster } = BuiltInPowerupCode;

/** One load of a queue: some of today's cards, or all of a deck or of a list. */
export async function loadCardsOfQueue(
  props: QueueProps,
  idsToIgnore: readonly string[],
  choices: Pick<TodaysCardsOptions, "wantedToday" | "skippedExamIds"> = {},
): Promise<LoadResult> {
  const { knowledgeBaseId, showInOrder } = props;
  const ignored = new Set(idsToIgnore);
  const loaded = isGlobalQueue(props)
    ? await todaysCards(knowledgeBaseId, { idsToIgnore, shuffleOrder: allClustersDisabled(), ...choices })
    : { cards: await getCramItems(props), extraExternalCardsToFetch: 0 };
  const chosen = loaded.cards.filter(({ cardId }) => !ignored.has(cardId));
  const cards =
    loaded.extraExternalCardsToFetch > 0 ? await withWholeClusters(chosen, ignored, knowledgeBaseId) : chosen;
  if (showInOrder || allClustersDisabled()) return { ...loaded, cards };

  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const related = withRelations(cards, graph);
  if (loaded.extraExternalCardsToFetch === 0) return { ...loaded, cards: related };
  for (const { cardId } of cards) ignored.add(cardId);
  const dependencyIds = (await dueDependenciesOf(related, graph)).filter((id) => !ignored.has(id));
  // What a card builds on comes with it, but no new card beyond the day's limit.
  const isWanted = ({ card }: QueueCardData) =>
    !card.isNew() || !("extraCards" in loaded && loaded.extraCards.fresh > 0);
  const found = (await loadQueueCards(dependencyIds, knowledgeBaseId)).filter(isWanted);
  const dependencies = withRelations(found, graph);
  const extraExternalCardsToFetch = Math.max(0, loaded.extraExternalCardsToFetch - dependencies.length);
  return { ...loaded, cards: [...related, ...dependencies], extraExternalCardsToFetch, mayHaveMore: true };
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

/** A branch that is asked as a whole comes whole, also what would have its turn in a later load. */
async function withWholeClusters(
  cards: readonly QueueCardData[],
  ignored: ReadonlySet<string>,
  knowledgeBaseId: string,
): Promise<QueueCardData[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  // The rows of a table may stand anywhere.
  const mayBeInCluster = ({ q }: QueueCardData) =>
    !!q.getSlotThisRepresentsId() || graph.anyAncestorHasPowerup(q[X_NUMBER_ID] ?? 0, CardCluster);
  const found = await Promise.all(cards.filter(mayBeInCluster).map(({ q }) => clusterRootOf(q)));
  const roots = [...new Set(found)].filter((root) => root !== undefined);
  if (roots.length === 0) return [...cards];
  const notesOf = (root: ZibObject) => (root.isTableView() ? notesInTable(root) : root.allDescendantsAsync());
  const lines = [...roots, ...(await Promise.all(roots.map(notesOf))).flat()];
  const known = new Set([...ignored, ...cards.map(({ cardId }) => cardId)]);
  const dueIds = await graph.dueCardsForZibIds(lines.flatMap((zib) => zib[X_NUMBER_ID] ?? []));
  const others = dueIds.filter((id) => !known.has(id));
  return [...cards, ...(await loadQueueCards(others, knowledgeBaseId))];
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
