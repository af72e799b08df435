import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { type CardItem, type QueueItem, queueItemKey, type Topic, withoutItem } from "../../queue_items.ts";
import { CardProvider } from "./card_provider.ts";

const NUM_SAMPLED_CARDS = 10;

/** Cards that got their places at once. */
export interface SourceCluster {
  /** Absent where a card is related to none before it. */
  id?: number;
  how: "recent" | "extra";
  cards: readonly CardItem[];
}

/**
 * Brings related cards together: what comes next is the cluster that most of the cards before belong to. A card that is
 * related to none of them begins something new.
 *
 * The order follows from the cards alone, however often somebody looks ahead: a card counts as seen when its place in the
 * order is settled.
 */
export class ClustererCardProvider extends CardProvider {
  readonly name = "clusterer";
  /** In the order in which they come out. */
  private nextCards: CardItem[] = [];
  /** Those without a place yet by their keys, shuffled. The two lookups hold the same cards in the same order. */
  private readonly unplaced = new Map<string, CardItem>();
  private readonly cardsByCluster = new CardLookup((item) => item.clusterIds ?? []);
  private readonly cardsByZib = new CardLookup((item) => [item.q[X_NUMBER_ID] ?? 0]);
  /** How many settled cards belong to each cluster. The first one met stands first. */
  private readonly relatednessCounts = new Map<number, number>();
  /** By card, for people who look into how a queue chooses. */
  private readonly sourceClusters = new Map<string, SourceCluster>();

  constructor(private readonly random: () => number = Math.random) {
    super();
  }

  /** A card that is here already loses its place. */
  addCards(items: readonly CardItem[]): void {
    const all = new Map([...this.unplaced, ...items.map((item) => [item.cardId, item] as const)]);
    this.nextCards = this.nextCards.filter(({ cardId }) => !all.has(cardId));
    for (const item of [...this.unplaced.values()]) this.take(item);
    for (const item of this.shuffled([...all.values()])) {
      this.unplaced.set(item.cardId, item);
      this.cardsByCluster.add(item);
      this.cardsByZib.add(item);
    }
  }

  popCard(): QueueItem | undefined {
    this.settle(1);
    return this.nextCards.shift();
  }

  peekNextCards(count: number): QueueItem[] {
    this.settle(count);
    return this.nextCards.slice(0, Math.max(0, count));
  }

  numRemainingCards(): number {
    return this.nextCards.length + this.unplaced.size;
  }

  allCards(): CardItem[] {
    return [...this.nextCards, ...this.unplaced.values()];
  }

  removeCard(item: QueueItem): void {
    const unplaced = this.unplaced.get(queueItemKey(item));
    if (unplaced) this.take(unplaced);
    else this.nextCards = withoutItem(this.nextCards, item);
  }

  /** With what the card came. Nothing while it has no place. */
  sourceClusterOf({ cardId }: CardItem): SourceCluster | undefined {
    return this.sourceClusters.get(cardId);
  }

  /** For the user to choose from: of some cards, the largest cluster each that is a topic. */
  randomlySampleClusters(isTopic: (clusterId: number) => boolean): Topic[] {
    const cards = this.allCards();
    const topics = new CardLookup((item) => item.clusterIds?.filter(isTopic) ?? []);
    for (const item of cards) topics.add(item);
    const sizeOf = (clusterId: number) => topics.get(clusterId).size;
    const picks = this.shuffled(cards)
      .slice(0, NUM_SAMPLED_CARDS)
      .flatMap(({ clusterIds = [] }) => clusterIds.toSorted((a, b) => sizeOf(b) - sizeOf(a)).slice(0, 1));
    return [...new Set(picks)]
      .map((clusterId) => ({ clusterId, numCards: sizeOf(clusterId) }))
      .filter(({ numCards }) => numCards);
  }

  setNextClusterAndLoadCards(clusterId: number): void {
    this.relatednessCounts.clear();
    this.addCards(this.nextCards);
    this.placeCluster(clusterId);
  }

  private settle(count: number): void {
    while (this.nextCards.length < count && this.unplaced.size > 0) {
      const clusterId = this.selectNextCluster();
      if (clusterId === undefined) this.place([this.unplaced.values().next().value!]);
      else this.placeCluster(clusterId);
    }
  }

  private selectNextCluster(): number | undefined {
    let best: { cluster: number; count: number; cards: ReadonlySet<CardItem> } | undefined;
    for (const [cluster, count] of this.relatednessCounts) {
      const cards = this.cardsByCluster.get(cluster);
      const isBetter = !best || count > best.count || (count === best.count && cards.size > best.cards.size);
      if (cards.size === 0) this.relatednessCounts.delete(cluster);
      else if (isBetter) best = { cluster, count, cards };
    }
    return best?.cluster;
  }

  private placeCluster(id: number): void {
    this.place([...this.cardsByCluster.get(id)], { id, how: "recent" });
  }

  private place(cards: readonly CardItem[], source: Omit<SourceCluster, "cards"> = { how: "extra" }): void {
    const start = this.nextCards.length;
    for (const item of inTreeOrder(cards)) this.addCardWithDependenciesFirst(item);
    const cluster = { ...source, cards: this.nextCards.slice(start) };
    for (const { cardId } of cluster.cards) this.sourceClusters.set(cardId, cluster);
  }

  private addCardWithDependenciesFirst(card: CardItem): void {
    if (!this.unplaced.has(card.cardId)) return;
    this.take(card);
    // A stack of our own: notes can refer to each other in longer chains than calls may nest.
    const waiting = [card];
    while (waiting.length > 0) {
      const dependency = this.unplacedDependencyOf(waiting.at(-1)!);
      if (dependency) {
        this.take(dependency);
        waiting.push(dependency);
      } else this.addNext(waiting.pop()!);
    }
  }

  private unplacedDependencyOf({ dependencyIds = [] }: CardItem): CardItem | undefined {
    for (const zib of dependencyIds) {
      const [dependency] = this.cardsByZib.get(zib);
      if (dependency) return dependency;
    }
  }

  private addNext(item: CardItem): void {
    this.nextCards.push(item);
    for (const cluster of item.clusterIds ?? []) {
      this.relatednessCounts.set(cluster, (this.relatednessCounts.get(cluster) ?? 0) + 1);
    }
  }

  private take(item: CardItem): void {
    this.unplaced.delete(item.cardId);
    this.cardsByCluster.delete(item);
    this.cardsByZib.delete(item);
  }

  private shuffled(items: CardItem[]): CardItem[] {
    for (let i = items.length - 1; i > 0; i--) {
      const other = Math.floor(this.random() * (i + 1));
      [items[i], items[other]] = [items[other]!, items[i]!];
    }
    return items;
  }
}

/** The cards of each branch together, a note before those below it. Branches come as their first cards do. */
function inTreeOrder(cards: readonly CardItem[]): CardItem[] {
  const ranks = new Map<number, number>();
  for (const { placeInTree = [] } of cards) for (const id of placeInTree) if (!ranks.has(id)) ranks.set(id, ranks.size);
  return cards.toSorted(({ placeInTree: one = [] }, { placeInTree: other = [] }) => {
    const fork = one.findIndex((id, depth) => id !== other[depth]);
    const isOnOneWay = fork < 0 || fork >= other.length;
    return isOnOneWay ? one.length - other.length : ranks.get(one[fork]!)! - ranks.get(other[fork]!)!;
  });
}

const NO_CARDS: ReadonlySet<CardItem> = new Set();

class CardLookup {
  private readonly cardsById = new Map<number, Set<CardItem>>();

  constructor(private readonly idsOf: (item: CardItem) => readonly number[]) {}

  get(id: number): ReadonlySet<CardItem> {
    return this.cardsById.get(id) ?? NO_CARDS;
  }

  add(item: CardItem): void {
    for (const id of this.idsOf(item)) this.cardsById.set(id, (this.cardsById.get(id) ?? new Set()).add(item));
  }

  delete(item: CardItem): void {
    for (const id of this.idsOf(item)) this.cardsById.get(id)?.delete(item);
  }
}
