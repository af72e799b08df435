import { GraphViewerSim } from "#client/storage/tinygraph/queries/graph_simulation.ts";
import { GraphEdgeType, type GraphViewData } from "#client/storage/tinygraph/queries/graph_view.ts";
import type { Point } from "../graph_camera.ts";
import { GraphNodeKind, type GraphSettings } from "../graph_settings.ts";
import { radiusOfVertex } from "../vertex_looks.ts";
import { type Layout, layOutAroundHolders } from "./first_layout.ts";
import type { SceneGraph } from "./messages.ts";
import { chooseShownGraph, type ForcedNodes, type ShownGraph } from "./shown_graph.ts";

/** Steps after the first layout and after a touch. Large crowds get fewer: each takes longer, and less of them is seen. */
const MOST_STEPS = 300;
const LEAST_STEPS = 60;
const STEPS_AFTER_TOUCH = 60;
const STEPS_TIMES_VERTICES = 2_000_000;
/** As a share of the room between neighbours: nobody sees less. */
const STILL = 0.002;

/** The notes that are shown, where they stand, and how they move there. */
export class GraphScene {
  readonly graph: ShownGraph;
  readonly radii: Float32Array<ArrayBuffer>;
  readonly room: number;
  /** The vertex of the note that the graph was opened from; -1 without one. */
  readonly center: number;
  /** In the order in which they get names. */
  readonly byImportance: Uint32Array<ArrayBuffer>;
  /** So many of them have names however far away they are. */
  readonly namedFromAfar: number;
  private readonly sim: GraphViewerSim;
  /** By number id: what somebody has put somewhere stays there. */
  private readonly pinned = new Set<number>();
  private stepsLeft: number;
  private readonly stepsInAll: number;

  constructor(
    data: GraphViewData,
    settings: GraphSettings,
    forced: ForcedNodes,
    /** What it takes the place of: notes that were shown stay where they are. */
    before?: GraphScene,
  ) {
    const graph = chooseShownGraph(data, settings, forced);
    const count = graph.ids.length;
    this.graph = graph;
    this.center = graph.ids.indexOf(forced.center);
    const layout = layOutAroundHolders(graph, this.center);
    if (before) keepPlaces(layout, graph, before);
    else if (this.center >= 0) moveToMiddle(layout.positionsXY, this.center);
    this.room = layout.room;
    const edgeCounts = countEdges(graph);
    this.radii = Float32Array.from(graph.kinds, (kind, vertex) =>
      radiusOfVertex(kind as GraphNodeKind, edgeCounts[vertex]!, vertex === this.center),
    );
    const ranks = importanceOf(graph, this.center, edgeCounts);
    this.byImportance = Uint32Array.from(ranks.keys()).sort((one, other) => ranks[other]! - ranks[one]!);
    this.namedFromAfar = ranks.reduce((sum, rank) => sum + (rank >= NAMED_FROM_AFAR ? 1 : 0), 0);
    this.sim = makeSimulation(graph, layout, settings);
    // What one came from stays where it is, and the others settle around it.
    if (this.center >= 0) this.sim.setLocked(this.center, true);
    for (const id of before?.pinned ?? []) this.pin(graph.ids.indexOf(id));
    this.stepsInAll = Math.round(Math.min(MOST_STEPS, Math.max(LEAST_STEPS, STEPS_TIMES_VERTICES / (count + 1))));
    this.stepsLeft = this.stepsInAll;
  }

  get positionsXY(): Float64Array {
    return this.sim.positionsXY;
  }

  get isMoving(): boolean {
    return this.stepsLeft > 0;
  }

  /** Moves on for about so long. */
  moveOn(milliseconds: number): void {
    const end = performance.now() + milliseconds;
    while (this.isMoving && performance.now() < end) {
      const speed = this.sim.step(Math.min(1, (2 * this.stepsLeft) / this.stepsInAll));
      this.stepsLeft = speed < STILL * this.room ? 0 : this.stepsLeft - 1;
    }
  }

  hold(vertex: number, { x, y }: Point): void {
    this.pin(vertex);
    this.sim.setPosition(vertex, x, y);
    this.touch();
  }

  throw(vertex: number, { x, y }: Point): void {
    this.free(vertex);
    this.sim.setVelocity(vertex, x, y);
  }

  free(vertex: number): void {
    this.pinned.delete(this.graph.ids[vertex]!);
    this.sim.setLocked(vertex, false);
    this.touch();
  }

  /** Where it is now. */
  toggleLock(vertex: number): void {
    if (this.pinned.has(this.graph.ids[vertex]!)) this.free(vertex);
    else this.pin(vertex);
  }

  forPage(): SceneGraph {
    const { parents: _, ...graph } = this.graph;
    return { ...graph, radii: this.radii, positionsXY: Float32Array.from(this.positionsXY), room: this.room };
  }

  private pin(vertex: number): void {
    if (vertex < 0) return;
    this.pinned.add(this.graph.ids[vertex]!);
    this.sim.setLocked(vertex, true);
  }

  private touch(): void {
    this.stepsLeft = Math.max(this.stepsLeft, Math.min(STEPS_AFTER_TOUCH, this.stepsInAll));
  }
}

function makeSimulation(graph: ShownGraph, { positionsXY, room }: Layout, settings: GraphSettings): GraphViewerSim {
  const { ids, edges } = graph;
  const edgeColumn = (column: number) => {
    const values = new Uint32Array(edges.length / 3);
    for (let edge = 0; edge < values.length; edge++) values[edge] = edges[3 * edge + column]!;
    return values;
  };
  const toIds = (vertices: Uint32Array) => vertices.map((vertex) => ids[vertex]!);
  return new GraphViewerSim({
    vertexIds: ids,
    radii: new Uint8Array(ids.length),
    locked: new Uint8Array(ids.length),
    edgeStarts: toIds(edgeColumn(0)),
    edgeEnds: toIds(edgeColumn(1)),
    edgeTypes: edgeColumn(2),
    initialPositionsXY: positionsXY,
    settings: {
      springLength: 1.6 * room * settings.distance,
      springK: 0.1 * settings.pull,
      hierarchyDownForce: 0,
      centerForce: 0.0002,
      damping: 0.3,
      collisionForce: 0,
      bounceForce: 0.12 * room * settings.distance,
      centerNodeId: 0,
    },
  });
}

function moveToMiddle(positionsXY: Float64Array, vertex: number): void {
  const x = positionsXY[2 * vertex]!;
  const y = positionsXY[2 * vertex + 1]!;
  for (let at = 0; at < positionsXY.length; at += 2) {
    positionsXY[at]! -= x;
    positionsXY[at + 1]! -= y;
  }
}

/** New notes come to stand beside the one that they stand in or are linked with. */
function keepPlaces(layout: Layout, graph: ShownGraph, before: GraphScene): void {
  const placesBefore = new Map(Array.from(before.graph.ids, (id, vertex) => [id, vertex]));
  const { positionsXY } = layout;
  const isKept = new Uint8Array(graph.ids.length);
  graph.ids.forEach((id, vertex) => {
    const place = placesBefore.get(id);
    if (place === undefined) return;
    isKept[vertex] = 1;
    positionsXY[2 * vertex] = before.positionsXY[2 * place]!;
    positionsXY[2 * vertex + 1] = before.positionsXY[2 * place + 1]!;
  });
  layout.room = before.room;
  for (let edge = 0; edge < graph.edges.length; edge += 3) {
    const [start, end] = [graph.edges[edge]!, graph.edges[edge + 1]!];
    if (isKept[start] === isKept[end]) continue;
    const [from, to] = isKept[start] ? [start, end] : [end, start];
    isKept[to] = 1;
    const angle = 2.4 * to;
    positionsXY[2 * to] = positionsXY[2 * from]! + layout.room * Math.cos(angle);
    positionsXY[2 * to + 1] = positionsXY[2 * from + 1]! + layout.room * Math.sin(angle);
  }
}

function countEdges({ ids, edges }: ShownGraph): Uint32Array {
  const counts = new Uint32Array(ids.length);
  for (let edge = 0; edge < edges.length; edge += 3) {
    counts[edges[edge]!]!++;
    counts[edges[edge + 1]!]!++;
  }
  return counts;
}

const NAMED_FROM_AFAR = 1 << 20;

/** By the number of links, but first documents and tags, before them what is linked with the center, and that itself. */
function importanceOf({ ids, kinds, edges }: ShownGraph, center: number, edgeCounts: Uint32Array): Float64Array {
  const ranks = Float64Array.from(ids, (_, vertex) => {
    const isStrong = kinds[vertex] === GraphNodeKind.DOCUMENT || kinds[vertex] === GraphNodeKind.TAG;
    return (isStrong ? NAMED_FROM_AFAR : 0) + Math.min(edgeCounts[vertex]!, NAMED_FROM_AFAR - 1);
  });
  const addNeighbour = (vertex: number) => {
    if (ranks[vertex]! < 2 * NAMED_FROM_AFAR) ranks[vertex]! += 2 * NAMED_FROM_AFAR;
  };
  for (let edge = 0; edge < edges.length; edge += 3) {
    if (edges[edge] === center) addNeighbour(edges[edge + 1]!);
    if (edges[edge + 1] === center) addNeighbour(edges[edge]!);
  }
  if (center >= 0) ranks[center] = Number.POSITIVE_INFINITY;
  return ranks;
}

/** Only links between notes have heads: what stands in what is seen from the picture. */
export const hasArrowHead = (edgeType: number) => edgeType !== GraphEdgeType.PARENT;
