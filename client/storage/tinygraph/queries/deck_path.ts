import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import type { Graph } from "../core/graph.ts";
import { LinkType } from "../graph_codes.ts";
import { isPowerup, isTable } from "./kind_tests.ts";
import { PortalContext } from "./portal_context.ts";

/** How a note leads to the next one on the way to a deck. */
export type DeckPathStep = "zib" | "has_tag" | "source" | "in_portal" | "topic" | "deck";

export interface DeckPathItem {
  type: DeckPathStep;
  zib: number;
}

/**
 * The shortest way by which the cards of a note belong to a deck: through what it stands in, its tags, the documents that
 * it is a source of, and the portals that show it. Without a deck, to the first note that stands in no other. Empty when
 * there is none.
 */
export function pathToDeck(graph: Graph, start: number, deck?: number): DeckPathItem[] {
  if (!graph.zibs.isPresent(start)) return [];
  const topics = new Set(deck === undefined ? [] : graph.linkedZibs(deck, LinkType.SOURCE));
  /** From where each note was reached first. A map also visits what is added on the way. */
  const reached = new Map<number, DeckPathItem | undefined>([[start, undefined]]);
  const wayTo = (zib: number): DeckPathItem[] => {
    const path: DeckPathItem[] = [];
    for (let item = reached.get(zib); item; item = reached.get(item.zib)) path.unshift(item);
    return path;
  };
  for (const zib of reached.keys()) {
    if (zib === deck) return [...wayTo(zib), { type: "deck", zib }];
    if (topics.has(zib)) return [...wayTo(zib), { type: "topic", zib }, { type: "deck", zib: deck! }];
    const parents = graph.linkedZibs(zib, LinkType.PARENT);
    if (parents.length === 0 && deck === undefined) return [...wayTo(zib), { type: "zib", zib }];
    const steps: [DeckPathStep, number[]][] = [
      ["zib", parents],
      ["has_tag", graph.linkedZibs(zib, LinkType.TAG).filter((tag) => !isPowerup(graph.kind(tag)))],
      ["source", graph.links.sourcesOf(zib, [LinkType.SOURCE]).filter((other) => graph.zibs.isPresent(other))],
      [
        "in_portal",
        graph.linkedZibs(zib, LinkType.PORTALS_WITH_THIS).filter((portal) => showsCard(graph, portal, zib)),
      ],
    ];
    for (const [type, others] of steps) {
      for (const other of others) if (!reached.has(other)) reached.set(other, { type, zib });
    }
  }
  return [];
}

/** The list of a tag's instances leads nowhere that the tag doesn't. */
function showsCard(graph: Graph, portal: number, zib: number): boolean {
  const kind = graph.kind(portal);
  if (kind.embeddedSearch === EmbeddedSearchKind.TYPE_CHILD) return false;
  return isTable(kind) || new PortalContext(graph, portal).shows(zib);
}
