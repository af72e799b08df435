import type { Graph } from "../core/graph.ts";
import { DeckActiveStatus } from "../graph_codes.ts";
import { forEachCard } from "./cards.ts";
import type { DeckStatuses } from "./deck_statuses.ts";
import { isDocument } from "./kind_tests.ts";

/** A deck with the decks of its group that lie below it. */
export interface DeckRow {
  zib: number;
  rows: DeckRow[];
}

export interface FlashcardsHome {
  groups: Record<DeckActiveStatus, DeckRow[]>;
  decks: number[];
  totalNonPriorityCards: number;
}

/**
 * The decks by the status that each has itself, nested as the notes are. Documents that hold cards and belong to no deck
 * make the last group.
 */
export function flashcardsHome(graph: Graph, statuses: DeckStatuses): FlashcardsHome {
  const groups = Object.fromEntries(
    Object.values(DeckActiveStatus).map((status) => {
      const decks = statuses.decks.filter((deck) => deck.status === status).map((deck) => deck.zib);
      return [status, nested(graph, decks)];
    }),
  ) as FlashcardsHome["groups"];

  const withCards = new Set<number>();
  let totalNonPriorityCards = 0;
  forEachCard(graph, undefined, (card) => {
    if (!graph.cards.isActive(card) || statuses.ofCard(card) !== DeckActiveStatus.NoPriority) return;
    totalNonPriorityCards++;
    for (let zib = graph.cards.zib[card]!; zib !== 0 && !withCards.has(zib); zib = graph.forest.parent[zib]!)
      withCards.add(zib);
  });
  const documents = [...withCards].filter((zib) => graph.zibs.isPresent(zib) && isDocument(graph.kind(zib)));
  groups[DeckActiveStatus.NoPriority] = nested(graph, documents);
  return { groups, decks: statuses.decks.map((deck) => deck.zib), totalNonPriorityCards };
}

function nested(graph: Graph, zibs: readonly number[]): DeckRow[] {
  const rows = new Map(zibs.map((zib) => [zib, { zib, rows: [] } as DeckRow]));
  const top: DeckRow[] = [];
  for (const row of rows.values()) {
    const above = graph.forest
      .path(row.zib)
      .slice(0, -1)
      .findLast((ancestor) => rows.has(ancestor));
    if (above === undefined) top.push(row);
    else rows.get(above)!.rows.push(row);
  }
  return top;
}
