import type { ShownGraph } from "./shown_graph.ts";

/** The width of the whole: the fixed steps of the zoom then fit ten notes as well as 100,000. */
const PLANE_WIDTH = 2000;
/** Of a few notes, each may have so much room. */
const MOST_ROOM = 240;
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5));
/** The share of the ground that the circles cover. */
const DENSITY = 0.7;

export interface Layout {
  /** x and y of each vertex in turn. */
  positionsXY: Float64Array<ArrayBuffer>;
  /** How far neighbours stand from each other. */
  room: number;
}

/** A linked note that holds more than this stays where it belongs. */
const MOST_MOVED = 40;

/**
 * Where the notes stand at first: what stands in a note lies around it, and what the center is linked with lies around that. The
 * simulation would need minutes to find this from places by chance.
 */
export function layOutAroundHolders(graph: Pick<ShownGraph, "parents" | "edges">, center: number): Layout {
  const count = graph.parents.length;
  const parents = center < 0 ? graph.parents : bringNeighbours(graph, center);
  const children = childrenByParent(parents, pathUp(parents, center));
  const radii = new Float64Array(count);
  const offsetsXY = new Float64Array(2 * count);
  const downwards = fromTheTop(parents, children);
  for (let at = count - 1; at >= 0; at--) {
    const vertex = downwards[at]!;
    radii[vertex] = packAround(0.5, children.of(vertex), radii, offsetsXY);
  }
  const tops = topOf(parents, downwards);
  const [middle, ...others] = byNearness(tops, graph.edges, center, radii);
  const radius = middle === undefined ? 1 : packAround(radii[middle]!, others, radii, offsetsXY);
  const room = Math.min(MOST_ROOM, PLANE_WIDTH / 2 / radius);
  const positionsXY = new Float64Array(2 * count);
  for (const vertex of downwards) {
    const parent = parents[vertex]!;
    const isTop = parent === vertex;
    positionsXY[2 * vertex] = room * offsetsXY[2 * vertex]! + (isTop ? 0 : positionsXY[2 * parent]!);
    positionsXY[2 * vertex + 1] = room * offsetsXY[2 * vertex + 1]! + (isTop ? 0 : positionsXY[2 * parent + 1]!);
  }
  return { positionsXY, room };
}

/** The parents, with notes that are linked with the center below it. */
function bringNeighbours({ parents, edges }: Pick<ShownGraph, "parents" | "edges">, center: number): Uint32Array {
  const brought = parents.slice();
  const above = new Set(pathUp(parents, center));
  const held = new Uint32Array(parents.length);
  for (const parent of parents) held[parent]!++;
  for (let at = 0; at < edges.length; at += 3) {
    const [start, end] = [edges[at]!, edges[at + 1]!];
    const other = start === center ? end : end === center ? start : undefined;
    // One above the center would stand in itself.
    if (other !== undefined && !above.has(other) && held[other]! <= MOST_MOVED) brought[other] = center;
  }
  return brought;
}

/** A vertex and all that it stands in. */
function pathUp(parents: Uint32Array, vertex: number): number[] {
  if (vertex < 0) return [];
  const path = [vertex];
  for (let above = vertex; parents[above] !== above; path.push(above)) above = parents[above]!;
  return path;
}

/**
 * Puts circles around one with the radius `inner`, each a golden angle on from the one before, as seeds stand in a flower: the
 * first ones nearest, and everywhere as dense. Large ones may overlap a little. Answers the radius that has room for all.
 */
function packAround(inner: number, circles: ArrayLike<number>, radii: Float64Array, offsetsXY: Float64Array): number {
  let square = inner ** 2;
  for (let at = 0; at < circles.length; at++) {
    const circle = circles[at]!;
    const radius = radii[circle]!;
    const distance = Math.sqrt(square) + radius * (1 - 0.5 * Math.min(1, Math.sqrt(square) / (8 * radius)));
    offsetsXY[2 * circle] = distance * Math.cos(GOLDEN_ANGLE * at);
    offsetsXY[2 * circle + 1] = distance * Math.sin(GOLDEN_ANGLE * at);
    square += radius ** 2 / DENSITY;
  }
  return Math.sqrt(square);
}

/** `first`: they come before the others that stand in the same, and so next to it. */
function childrenByParent(parents: Uint32Array, first: readonly number[]) {
  const starts = new Uint32Array(parents.length + 2);
  parents.forEach((parent, vertex) => {
    if (parent !== vertex) starts[parent + 2]!++;
  });
  for (let at = 1; at < starts.length; at++) starts[at]! += starts[at - 1]!;
  const children = new Uint32Array(starts.at(-1)!);
  const isPlaced = new Uint8Array(parents.length);
  const place = (vertex: number) => {
    const parent = parents[vertex]!;
    if (parent === vertex || isPlaced[vertex]) return;
    isPlaced[vertex] = 1;
    children[starts[parent + 1]!++] = vertex;
  };
  for (const vertex of first) place(vertex);
  for (let vertex = 0; vertex < parents.length; vertex++) place(vertex);
  return { of: (vertex: number) => children.subarray(starts[vertex], starts[vertex + 1]) };
}

/** Each after the one that it stands in. */
function fromTheTop(parents: Uint32Array, children: ReturnType<typeof childrenByParent>): Uint32Array {
  const order = new Uint32Array(parents.length);
  let end = 0;
  parents.forEach((parent, vertex) => {
    if (parent === vertex) order[end++] = vertex;
  });
  for (let at = 0; at < end; at++) {
    for (const child of children.of(order[at]!)) order[end++] = child;
  }
  return order;
}

/** The vertex at the top of what each stands in. */
function topOf(parents: Uint32Array, downwards: Uint32Array): Uint32Array {
  const tops = new Uint32Array(parents.length);
  for (const vertex of downwards) tops[vertex] = parents[vertex] === vertex ? vertex : tops[parents[vertex]!]!;
  return tops;
}

/** The groups, first that of the center, then by how many links lead there; the larger ones before the smaller ones. */
function byNearness(tops: Uint32Array, edges: Uint32Array, center: number, radii: Float64Array): number[] {
  const linked = new Map<number, Set<number>>();
  const link = (one: number, other: number) => {
    const others = linked.get(one);
    if (others) others.add(other);
    else linked.set(one, new Set([other]));
  };
  for (let at = 0; at < edges.length; at += 3) {
    const [start, end] = [tops[edges[at]!]!, tops[edges[at + 1]!]!];
    if (start === end) continue;
    link(start, end);
    link(end, start);
  }
  const bySize = [...new Set(tops)].sort((one, other) => radii[other]! - radii[one]!);
  const ranks = new Map(bySize.map((top, rank) => [top, rank]));
  const order = new Set<number>();
  for (const beginning of center < tops.length ? [tops[center]!, ...bySize] : bySize) {
    if (order.has(beginning)) continue;
    order.add(beginning);
    const queue = [beginning];
    for (const top of queue) {
      const next = [...(linked.get(top) ?? [])].filter((other) => !order.has(other));
      for (const other of next.sort((one, another) => ranks.get(one)! - ranks.get(another)!)) {
        order.add(other);
        queue.push(other);
      }
    }
  }
  return [...order];
}
