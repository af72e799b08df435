import { type CardItem, type QueueItem, withoutItem } from "../queue_items.ts";
import { CardProvider } from "./card_provider.ts";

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
  /** Those without a place yet, shuffled. */
  private cards: CardItem[] = [];
  /** How many settled cards belong to each cluster, since it was last taken. The first one met stands first. */
  private readonly relatedness = new Map<string, number>();

  constructor(private readonly random: () => number = Math.random) {
    super();
  }

  addCards(items: readonly CardItem[]): void {
    for (const item of items) this.removeCard(item);
    this.cards = this.shuffled([...this.cards, ...items]);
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
    return this.nextCards.length + this.cards.length;
  }

  allCards(): CardItem[] {
    return [...this.nextCards, ...this.cards];
  }

  removeCard(item: QueueItem): void {
    this.nextCards = withoutItem(this.nextCards, item);
    this.cards = withoutItem(this.cards, item);
  }

  private settle(count: number): void {
    while (this.nextCards.length < count && this.cards.length > 0) {
      const next = this.withDependenciesFirst(this.cardsOfMostRelatedCluster() ?? this.cards.slice(0, 1));
      this.cards = this.cards.filter((item) => !next.includes(item));
      this.nextCards.push(...next);
      for (const item of next) {
        for (const cluster of item.clusterIds ?? []) {
          this.relatedness.set(cluster, (this.relatedness.get(cluster) ?? 0) + 1);
        }
      }
    }
  }

  private withDependenciesFirst(chosen: readonly CardItem[]): CardItem[] {
    const ordered: CardItem[] = [];
    const visited = new Set<CardItem>();
    const visit = (item: CardItem) => {
      if (visited.has(item)) return;
      visited.add(item);
      const { dependencyIds = [] } = item;
      if (dependencyIds.length > 0) this.cards.filter(({ q }) => dependencyIds.includes(q._id)).forEach(visit);
      ordered.push(item);
    };
    chosen.forEach(visit);
    return ordered;
  }

  private cardsOfMostRelatedCluster(): CardItem[] | undefined {
    const cardsByCluster = new Map<string, CardItem[]>();
    for (const item of this.cards) {
      for (const cluster of item.clusterIds ?? []) {
        const cards = cardsByCluster.get(cluster);
        if (cards) cards.push(item);
        else cardsByCluster.set(cluster, [item]);
      }
    }
    let best: { cluster: string; count: number; cards: CardItem[] } | undefined;
    for (const [cluster, count] of this.relatedness) {
      const cards = cardsByCluster.get(cluster);
      if (!cards) continue;
      const isBetter = !best || count > best.count || (count === best.count && cards.length > best.cards.length);
      if (isBetter) best = { cluster, count, cards };
    }
    if (best) this.relatedness.delete(best.cluster);
    return best?.cards;
  }

  private shuffled(items: CardItem[]): CardItem[] {
    for (let i = items.length - 1; i > 0; i--) {
      const other = Math.floor(this.random() * (i + 1));
      [items[i], items[other]] = [items[other]!, items[i]!];
    }
    return items;
  }
}
