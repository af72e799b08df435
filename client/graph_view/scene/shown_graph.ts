import { GraphEdgeType, type GraphViewData } from "#client/storage/tinygraph/queries/graph_view.ts";
import { classifyGraphNode, GraphNodeKind, type GraphSettings, linkOfEdgeType } from "../graph_settings.ts";

/** The notes that are shown, and how they are linked. Vertices are named by their place in `ids`. */
export interface ShownGraph {
  /** The number ids of the notes. */
  ids: Uint32Array<ArrayBuffer>;
  kinds: Uint8Array<ArrayBuffer>;
  /** The vertex that each stands in, be it some levels above; its own place for those that stand in none. */
  parents: Uint32Array<ArrayBuffer>;
  /** Start, end and type of each edge in turn, each once. */
  edges: Uint32Array<ArrayBuffer>;
  /** How many notes of each kind there are, shown or not. */
  countsByKind: number[];
  countsByLink: Record<keyof GraphSettings["links"], number>;
}

/** What the legend doesn't leave out. */
export interface ForcedNodes {
  center: number;
  /** Notes whose neighbours are shown too. */
  expanded: ReadonlySet<number>;
  /** Notes that somebody brought here. */
  added: ReadonlySet<number>;
}

const NONE = 0xffff_ffff;

/**
 * Chooses what the settings show. What a note that isn't shown refers to counts for the note that it stands in: most links are
 * written in plain lines, and those are left out at first.
 */
export function chooseShownGraph(data: GraphViewData, settings: GraphSettings, forced: ForcedNodes): ShownGraph {
  const { nodes, edges } = data;
  const most = nodes.length > 0 ? nodes.at(-2)! + 1 : 1;
  const isForced = forcedNodes(data, forced, most);
  const everything: GraphSettings = { ...settings, ...allKinds };
  const countsByKind = Object.values(GraphNodeKind).map(() => 0);
  const vertexOf = new Uint32Array(most).fill(NONE);
  const ids = new Uint32Array(nodes.length / 2);
  const kinds = new Uint8Array(ids.length);
  let count = 0;
  for (let at = 0; at < nodes.length; at += 2) {
    const id = nodes[at]!;
    const bits = nodes[at + 1]!;
    const possible = classifyGraphNode(everything, bits, false);
    if (possible !== undefined) countsByKind[possible]!++;
    const kind = classifyGraphNode(settings, bits, isForced[id] === 1);
    if (kind === undefined) continue;
    vertexOf[id] = count;
    ids[count] = id;
    kinds[count++] = kind;
  }
  const parentOf = new Uint32Array(most);
  for (let at = 0; at < edges.length; at += 3) {
    if (edges[at + 2] === GraphEdgeType.PARENT) parentOf[edges[at]!] = edges[at + 1]!;
  }
  const holderOf = findHolders(parentOf, vertexOf);
  const parents = new Uint32Array(count);
  for (let vertex = 0; vertex < count; vertex++) {
    const holder = holderOf[parentOf[ids[vertex]!]!]!;
    parents[vertex] = holder === NONE ? vertex : holder;
  }
  return {
    ids: ids.slice(0, count),
    kinds: kinds.slice(0, count),
    parents,
    countsByKind,
    ...linksBetween(edges, vertexOf, holderOf, parents, settings),
  };
}

const allKinds = {
  INCLUDE_DOCUMENTS: true,
  INCLUDE_CONCEPTS: true,
  INCLUDE_TAG_EDGES: true,
  INCLUDE_TOP_LEVEL_ZIB: true,
  INCLUDE_HEADERS: true,
  INCLUDE_FLASHCARDS: true,
  INCLUDE_ALL: true,
};

function forcedNodes({ edges }: GraphViewData, { center, expanded, added }: ForcedNodes, most: number): Uint8Array {
  const isForced = new Uint8Array(most);
  for (const id of [center, ...expanded, ...added]) isForced[id] = 1;
  if (expanded.size === 0) return isForced;
  for (let at = 0; at < edges.length; at += 3) {
    if (expanded.has(edges[at]!)) isForced[edges[at + 1]!] = 1;
    if (expanded.has(edges[at + 1]!)) isForced[edges[at]!] = 1;
  }
  return isForced;
}

/** By number id: the vertex of the note itself, or of the nearest above it that is shown. */
function findHolders(parentOf: Uint32Array, vertexOf: Uint32Array): Uint32Array {
  const UNKNOWN = NONE - 1;
  const holderOf = new Uint32Array(vertexOf.length).fill(UNKNOWN);
  holderOf[0] = NONE;
  const path: number[] = [];
  for (let id = 1; id < holderOf.length; id++) {
    let above = id;
    while (holderOf[above] === UNKNOWN) {
      path.push(above);
      // Whoever comes by here again while the path is walked stands in itself: no data of ours, but it would never end.
      holderOf[above] = NONE;
      if (vertexOf[above] !== NONE) {
        holderOf[above] = vertexOf[above]!;
        break;
      }
      above = parentOf[above]!;
    }
    const holder = holderOf[above]!;
    for (const each of path) holderOf[each] = holder;
    path.length = 0;
  }
  return holderOf;
}

function linksBetween(
  edges: Uint32Array,
  vertexOf: Uint32Array,
  holderOf: Uint32Array,
  parents: Uint32Array,
  { links }: GraphSettings,
): Pick<ShownGraph, "edges" | "countsByLink"> {
  const count = parents.length;
  // As one number each, so that sorting brings doubles together.
  const found = new Float64Array(edges.length / 3 + count);
  let length = 0;
  const add = (start: number, end: number, type: number) => {
    if (start === NONE || end === NONE || start === end) return;
    found[length++] = (start * count + end) * 8 + type;
  };
  for (let vertex = 0; vertex < count; vertex++) add(vertex, parents[vertex]!, GraphEdgeType.PARENT);
  for (let at = 0; at < edges.length; at += 3) {
    const type = edges[at + 2]!;
    if (type === GraphEdgeType.PARENT) continue;
    // A tag says something of its own note only.
    const places = type === GraphEdgeType.TAG ? vertexOf : holderOf;
    add(places[edges[at]!]!, places[edges[at + 1]!]!, type);
  }
  const sorted = found.subarray(0, length).sort();
  const countsByLink = { references: 0, tags: 0, parents: 0 };
  const shown = new Uint32Array(3 * length);
  let end = 0;
  for (let at = 0; at < length; at++) {
    if (at > 0 && sorted[at] === sorted[at - 1]) continue;
    const type = sorted[at]! % 8;
    const pair = (sorted[at]! - type) / 8;
    const link = linkOfEdgeType[type]!;
    countsByLink[link]++;
    if (!links[link]) continue;
    shown[end++] = Math.floor(pair / count);
    shown[end++] = pair % count;
    shown[end++] = type;
  }
  return { edges: shown.slice(0, end), countsByLink };
}
