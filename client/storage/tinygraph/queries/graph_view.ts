/*
 * Flattens the graph into two number arrays for the graph view: nodes with their bits, and typed
 * edges. One pass over the ids writes each present node, then its link to the parent and its
 * outgoing links. Bits that follow from a node's kind are worked out once per kind, and those that
 * depend on its place or cards are added per node.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { Graph } from "../core/graph.ts";
import { NodeStatus } from "../core/node_ids.ts";
import { type ZibKind, ZibMark } from "../core/zib_kinds.ts";
import { LinkType } from "../graph_codes.ts";
import { hasMark, hasPowerup, isDocument, isEmbeddedSearch, isPortal, isUsedAsTag } from "./kind_tests.ts";
import { isPowerupProperty } from "./tree.ts";

/** What the graph view knows of a node. It picks the kinds to show by these bits. */
export const GraphNodeBit = {
  DOCUMENT: 1,
  CONCEPT: 2,
  NEVER_SHOWN: 4,
  HIDDEN_IN_EDITOR: 8,
  TOP_LEVEL: 16,
  TAG: 32,
  HEADER: 64,
  EMPTY: 128,
  DAILY_DOCUMENT: 256,
  PORTAL: 512,
  POWERUP: 1024,
  FLASHCARD: 2048,
} as const;

/** The view's own names for links. A link to the parent has the number that a reference has elsewhere. */
export const GraphEdgeType = { REFERENCE: 1, TAG: 2, SOURCE: 3, PARENT: 4 } as const;

/**
 * Link types without an entry give undefined, which `addEdge` takes as a sign to leave the link
 * out.
 */
const edgeTypeOfLink: Record<number, number | undefined> = {
  [LinkType.KEY_REFERENCE]: GraphEdgeType.REFERENCE,
  [LinkType.VALUE_REFERENCE]: GraphEdgeType.REFERENCE,
  [LinkType.VALUE_TEXT_LINK]: GraphEdgeType.REFERENCE,
  [LinkType.TAG]: GraphEdgeType.TAG,
  [LinkType.SOURCE]: GraphEdgeType.SOURCE,
};

/** Number id and bits of each node; start, end and type of each edge. */
export interface GraphViewData {
  /**
   * Two entries per node, so node n begins at 2 * n.
   */
  nodes: Uint32Array<ArrayBuffer>;
  /**
   * Three entries per edge. A PARENT edge starts at the child and ends at the parent, and the
   * layout counts on that direction to draw children down.
   */
  edges: Uint32Array<ArrayBuffer>;
}

export function graphViewData(graph: Graph): GraphViewData {
  const { zibs, forest, links, kinds } = graph;
  const present = zibs.count(NodeStatus.PRESENT);
  const nodes = new Uint32Array(2 * present);
  // Room for the most there can be: one parent edge per present node, and every link. Writes past
  // the end of a typed array are dropped silently, so a new sort of edge needs more room here.
  const edges = new Uint32Array(3 * (present + links.count));
  const kindBits = kinds.kinds.map(bitsOfKind);
  let nodesEnd = 0;
  let edgesEnd = 0;
  const addEdge = (from: number, to: number, type: number | undefined) => {
    // The start is known to be present, as the loop skips other nodes; only the target needs the
    // test.
    if (type === undefined || !zibs.isPresent(to)) return;
    edges[edgesEnd++] = from;
    edges[edgesEnd++] = to;
    edges[edgesEnd++] = type;
  };
  for (let zib = 1; zib <= zibs.last; zib++) {
    if (!zibs.isPresent(zib)) continue;
    nodes[nodesEnd++] = zib;
    // Joined with OR because both sides may set NEVER_SHOWN. A document at the top level with
    // cards gets 1 | 16 | 2048 = 2065.
    nodes[nodesEnd++] = kindBits[graph.kindOf[zib]!]! | bitsOfPlace(graph, zib);
    addEdge(zib, forest.parent[zib]!, GraphEdgeType.PARENT);
    links.forEachOut(zib, (target, type) => addEdge(zib, target, edgeTypeOfLink[type]));
  }
  // Cuts off the room that dropped edges left unused.
  return { nodes, edges: edges.slice(0, edgesEnd) };
}

function bitsOfPlace(graph: Graph, zib: number): number {
  let bits = 0;
  if (graph.forest.parent[zib] === 0) bits |= GraphNodeBit.TOP_LEVEL;
  if (graph.cards.hasCards(zib)) bits |= GraphNodeBit.FLASHCARD;
  if (isPowerupProperty(graph, zib)) bits |= GraphNodeBit.NEVER_SHOWN;
  return bits;
}

/**
 * May look at the kind alone, since its result is shared by all nodes of that kind.
 */
function bitsOfKind(kind: ZibKind): number {
  const facts: [boolean, number][] = [
    [isDocument(kind), GraphNodeBit.DOCUMENT],
    [kind.type === ZibType.CONCEPT, GraphNodeBit.CONCEPT],
    [isEmbeddedSearch(kind), GraphNodeBit.NEVER_SHOWN],
    [hasMark(kind, ZibMark.NOT_SHOWN_IN_EDITOR), GraphNodeBit.HIDDEN_IN_EDITOR],
    [isUsedAsTag(kind), GraphNodeBit.TAG],
    [hasPowerup(kind, BuiltInPowerupCode.Header), GraphNodeBit.HEADER],
    [hasMark(kind, ZibMark.EMPTY), GraphNodeBit.EMPTY],
    [hasPowerup(kind, BuiltInPowerupCode.DailyDocument), GraphNodeBit.DAILY_DOCUMENT],
    [isPortal(kind), GraphNodeBit.PORTAL],
    [kind.representsPowerup !== "", GraphNodeBit.POWERUP],
  ];
  return facts.reduce((bits, [isSo, bit]) => (isSo ? bits | bit : bits), 0);
}
