import { GraphEdgeType } from "./graph_view.ts";

/** How the layout of the graph view behaves. Forces are in units of the plane for a step. */
export interface GraphViewerSettings {
  /** How far apart linked vertices come to rest, and how hard they are drawn there. */
  springLength: number;
  springK: number;
  /** Draws children below their parents. */
  hierarchyDownForce: number;
  /** Draws everything towards the middle. */
  centerForce: number;
  /** The share of its speed that a vertex loses in a step. */
  damping: number;
  /** Pushes vertices apart that cover each other. */
  collisionForce: number;
  /** Keeps vertices apart that are near each other. */
  bounceForce: number;
  /** The vertex that stands in the middle; 0 for none. */
  centerNodeId: number;
}

export interface GraphViewerRequest {
  vertexIds: ArrayLike<number>;
  radii: ArrayLike<number>;
  locked: ArrayLike<number | boolean>;
  /** The edges by the ids of their ends. */
  edgeStarts: ArrayLike<number>;
  edgeEnds: ArrayLike<number>;
  edgeTypes: ArrayLike<number>;
  settings: GraphViewerSettings;
  /** x and y of each vertex in turn. */
  initialPositionsXY: ArrayLike<number>;
}

const FASTEST = 50;
const GOLDEN_ANGLE = 2.4;
/** At the start everything may stand in one cell: then a vertex feels so many of the others in it. */
const MOST_NEIGHBOURS = 16;

/** Lays out the vertices of the graph view, step by step. Vertices are named by their place in the request. */
export class GraphViewerSim {
  /** x and y of each vertex in turn, changed in place by every step. */
  readonly positionsXY: Float64Array<ArrayBuffer>;
  private readonly velocitiesXY: Float64Array<ArrayBuffer>;
  private readonly radii: Float64Array<ArrayBuffer>;
  private readonly locked: Uint8Array<ArrayBuffer>;
  /** Start, end and type of each edge in turn. */
  private readonly edges: number[] = [];
  private readonly center: number;
  private readonly reach: number;

  constructor(
    request: GraphViewerRequest,
    private readonly settings = request.settings,
  ) {
    const { vertexIds, edgeStarts, edgeEnds, edgeTypes } = request;
    this.positionsXY = Float64Array.from(request.initialPositionsXY);
    this.velocitiesXY = new Float64Array(this.positionsXY.length);
    this.radii = Float64Array.from(request.radii);
    this.locked = Uint8Array.from(request.locked, Number);
    const places = new Map(Array.from(vertexIds, (id, place) => [id, place]));
    for (let edge = 0; edge < edgeStarts.length; edge++) {
      const start = places.get(edgeStarts[edge]!);
      const end = places.get(edgeEnds[edge]!);
      if (start !== undefined && end !== undefined && start !== end) this.edges.push(start, end, edgeTypes[edge]!);
    }
    this.center = places.get(settings.centerNodeId) ?? -1;
    this.reach = Math.max(settings.springLength, 2 * this.radii.reduce((most, radius) => Math.max(most, radius), 1));
  }

  /** A locked vertex stays where it is put. */
  setLocked(vertex: number, isLocked: boolean): void {
    this.locked[vertex] = isLocked ? 1 : 0;
  }

  setPosition(vertex: number, x: number, y: number): void {
    this.positionsXY[2 * vertex] = x;
    this.positionsXY[2 * vertex + 1] = y;
  }

  /** Answers how fast the fastest vertex moved: the layout is at rest when it is near 0. */
  step(): number {
    this.pullEdges();
    this.pushNeighbours();
    return this.move();
  }

  private pullEdges(): void {
    const { positionsXY, velocitiesXY, settings } = this;
    for (let edge = 0; edge < this.edges.length; edge += 3) {
      const start = 2 * this.edges[edge]!;
      const end = 2 * this.edges[edge + 1]!;
      const x = positionsXY[end]! - positionsXY[start]!;
      const y = positionsXY[end + 1]! - positionsXY[start + 1]!;
      const distance = Math.hypot(x, y) || 1;
      const pull = (settings.springK * (distance - settings.springLength)) / distance / 2;
      velocitiesXY[start]! += pull * x;
      velocitiesXY[start + 1]! += pull * y;
      velocitiesXY[end]! -= pull * x;
      velocitiesXY[end + 1]! -= pull * y;
      if (this.edges[edge + 2] !== GraphEdgeType.PARENT) continue;
      velocitiesXY[start + 1]! += settings.hierarchyDownForce / 2;
      velocitiesXY[end + 1]! -= settings.hierarchyDownForce / 2;
    }
  }

  /** Only vertices in the same or in neighbouring cells of a grid can reach each other. */
  private pushNeighbours(): void {
    const cells = new Map<number, number[]>();
    const cellOf = (x: number, y: number) => Math.floor(x / this.reach) * 1_000_003 + Math.floor(y / this.reach);
    for (let vertex = 0; vertex < this.radii.length; vertex++) {
      const cell = cellOf(this.positionsXY[2 * vertex]!, this.positionsXY[2 * vertex + 1]!);
      const others = cells.get(cell);
      if (others) others.push(vertex);
      else cells.set(cell, [vertex]);
    }
    for (const [cell, vertices] of cells) {
      for (const [place, vertex] of vertices.entries()) {
        const end = Math.min(vertices.length, place + 1 + MOST_NEIGHBOURS);
        for (let other = place + 1; other < end; other++) this.push(vertex, vertices[other]!);
      }
      // Half of the cells around: the others look at this one.
      for (const offset of [1, 1_000_002, 1_000_003, 1_000_004]) {
        const others = cells.get(cell + offset)?.slice(0, MOST_NEIGHBOURS);
        if (others) for (const vertex of vertices) for (const other of others) this.push(vertex, other);
      }
    }
  }

  private push(one: number, other: number): void {
    const { positionsXY, velocitiesXY, settings } = this;
    let x = positionsXY[2 * other]! - positionsXY[2 * one]!;
    let y = positionsXY[2 * other + 1]! - positionsXY[2 * one + 1]!;
    if (x === 0 && y === 0) {
      // On one spot: each pair parts in a direction of its own.
      x = Math.cos(GOLDEN_ANGLE * (one + other));
      y = Math.sin(GOLDEN_ANGLE * (one + other));
    }
    const distance = Math.hypot(x, y);
    if (distance >= this.reach) return;
    const covered = Math.max(0, this.radii[one]! + this.radii[other]! - distance);
    const force =
      (settings.bounceForce * (1 - distance / this.reach) + settings.collisionForce * covered) / distance / 2;
    velocitiesXY[2 * one]! -= force * x;
    velocitiesXY[2 * one + 1]! -= force * y;
    velocitiesXY[2 * other]! += force * x;
    velocitiesXY[2 * other + 1]! += force * y;
  }

  private move(): number {
    const { positionsXY, velocitiesXY, settings } = this;
    let fastest = 0;
    for (let vertex = 0; vertex < this.radii.length; vertex++) {
      const at = 2 * vertex;
      if (this.locked[vertex] === 1) {
        velocitiesXY.fill(0, at, at + 2);
        continue;
      }
      const pull = vertex === this.center ? 10 * settings.centerForce : settings.centerForce;
      const x = (velocitiesXY[at]! - pull * positionsXY[at]!) * (1 - settings.damping);
      const y = (velocitiesXY[at + 1]! - pull * positionsXY[at + 1]!) * (1 - settings.damping);
      const speed = Math.hypot(x, y);
      const share = speed > FASTEST ? FASTEST / speed : 1;
      velocitiesXY[at] = x * share;
      velocitiesXY[at + 1] = y * share;
      positionsXY[at]! += x * share;
      positionsXY[at + 1]! += y * share;
      fastest = Math.max(fastest, speed * share);
    }
    return fastest;
  }
}
