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

const GOLDEN_ANGLE = 2.4;
/** What a note stands in holds it more than what it refers to. */
const PULL_OF_OTHER_LINKS = 0.4;
/** At the start everything may stand in one cell: then a vertex feels so many of the others in it. */
const MOST_NEIGHBOURS = 16;

/**
 * Lays out the vertices of the graph view, step by step. Vertices are named by their place in the request. A step of 100,000
 * vertices takes about 16 ms: all it touches lies in plain arrays, the vertices of a cell side by side.
 */
export class GraphViewerSim {
  /** x and y of each vertex in turn, changed in place by every step. */
  readonly positionsXY: Float64Array<ArrayBuffer>;
  private readonly velocitiesXY: Float64Array<ArrayBuffer>;
  private readonly radii: Float64Array<ArrayBuffer>;
  private readonly locked: Uint8Array<ArrayBuffer>;
  /** Start, end and type of each edge in turn. */
  private readonly edges: Uint32Array<ArrayBuffer>;
  /** How many edges each vertex has. */
  private readonly degrees: Uint32Array<ArrayBuffer>;
  private readonly center: number;
  private readonly reach: number;
  /** A square of cells, about one for each vertex, that goes on at its other side: however far vertices spread, it is enough. */
  private readonly columns: number;
  private readonly cellOf: Uint32Array<ArrayBuffer>;
  /** Where the vertices of each cell begin in `byCell`. */
  private readonly cellStarts: Uint32Array<ArrayBuffer>;
  private readonly byCell: Uint32Array<ArrayBuffer>;

  constructor(
    request: GraphViewerRequest,
    private readonly settings = request.settings,
  ) {
    const count = request.vertexIds.length;
    this.positionsXY = Float64Array.from(request.initialPositionsXY);
    this.velocitiesXY = new Float64Array(this.positionsXY.length);
    this.radii = Float64Array.from(request.radii);
    this.locked = Uint8Array.from(request.locked, Number);
    const places = new Map<number, number>();
    for (let place = 0; place < count; place++) places.set(request.vertexIds[place]!, place);
    this.edges = edgesBetween(request, places);
    this.degrees = new Uint32Array(count);
    for (let edge = 0; edge < this.edges.length; edge += 3) {
      this.degrees[this.edges[edge]!]!++;
      this.degrees[this.edges[edge + 1]!]!++;
    }
    this.center = places.get(settings.centerNodeId) ?? -1;
    this.reach = Math.max(settings.springLength, 2 * this.radii.reduce((most, radius) => Math.max(most, radius), 1));
    // Fewer than three, and a cell would be its own neighbour.
    this.columns = Math.ceil(Math.sqrt(count)) + 3;
    this.cellOf = new Uint32Array(count);
    this.cellStarts = new Uint32Array(this.columns ** 2 + 1);
    this.byCell = new Uint32Array(count);
  }

  /** A locked vertex stays where it is put. */
  setLocked(vertex: number, isLocked: boolean): void {
    this.locked[vertex] = isLocked ? 1 : 0;
  }

  setPosition(vertex: number, x: number, y: number): void {
    this.positionsXY[2 * vertex] = x;
    this.positionsXY[2 * vertex + 1] = y;
  }

  /** Lets a vertex fly on from where it is. */
  setVelocity(vertex: number, x: number, y: number): void {
    this.velocitiesXY[2 * vertex] = x;
    this.velocitiesXY[2 * vertex + 1] = y;
  }

  /**
   * Answers how fast the fastest vertex moved: the layout is at rest when it is near 0. With less and less `heat`, from 1 down
   * to 0, also a crowd comes to rest that would tremble for ever.
   */
  step(heat = 1): number {
    this.pullEdges();
    this.sortByCell();
    this.pushNeighbours();
    return this.move(heat);
  }

  /** The end with fewer edges gives way: else a note that many refer to would be torn out of their middle. */
  private pullEdges(): void {
    const { positionsXY, velocitiesXY, edges, degrees } = this;
    const { springK, springLength, hierarchyDownForce } = this.settings;
    for (let edge = 0; edge < edges.length; edge += 3) {
      const startDegree = degrees[edges[edge]!]!;
      const endDegree = degrees[edges[edge + 1]!]!;
      const start = 2 * edges[edge]!;
      const end = 2 * edges[edge + 1]!;
      const x = positionsXY[end]! - positionsXY[start]!;
      const y = positionsXY[end + 1]! - positionsXY[start + 1]!;
      const distance = Math.sqrt(x * x + y * y) || 1;
      const share = edges[edge + 2] === GraphEdgeType.PARENT ? 1 : PULL_OF_OTHER_LINKS;
      const pull = (share * springK * (distance - springLength)) / distance / Math.min(startDegree, endDegree);
      const ofStart = (pull * endDegree) / (startDegree + endDegree);
      const ofEnd = pull - ofStart;
      velocitiesXY[start]! += ofStart * x;
      velocitiesXY[start + 1]! += ofStart * y;
      velocitiesXY[end]! -= ofEnd * x;
      velocitiesXY[end + 1]! -= ofEnd * y;
      if (edges[edge + 2] !== GraphEdgeType.PARENT) continue;
      velocitiesXY[start + 1]! += hierarchyDownForce / 2;
      velocitiesXY[end + 1]! -= hierarchyDownForce / 2;
    }
  }

  /** By counting: how many each cell has, where it begins, and then each vertex to its place. */
  private sortByCell(): void {
    const { positionsXY, cellOf, cellStarts, byCell, columns, reach } = this;
    const wrap = (place: number) => {
      const rest = Math.floor(place / reach) % columns;
      return rest < 0 ? rest + columns : rest;
    };
    cellStarts.fill(0);
    for (let vertex = 0; vertex < cellOf.length; vertex++) {
      const cell = wrap(positionsXY[2 * vertex + 1]!) * columns + wrap(positionsXY[2 * vertex]!);
      cellOf[vertex] = cell;
      cellStarts[cell + 1]!++;
    }
    for (let cell = 1; cell < cellStarts.length; cell++) cellStarts[cell]! += cellStarts[cell - 1]!;
    // From the last vertex on, each goes before those already placed; the starts end up where they were.
    for (let vertex = cellOf.length - 1; vertex >= 0; vertex--) {
      const cell = cellOf[vertex]!;
      byCell[--cellStarts[cell + 1]!] = vertex;
    }
    // Now the entry behind a cell tells its own beginning.
    cellStarts.copyWithin(0, 1);
    cellStarts[cellStarts.length - 1] = cellOf.length;
  }

  /** Only vertices in the same or in neighbouring cells can reach each other. */
  private pushNeighbours(): void {
    const { cellStarts, columns } = this;
    for (let row = 0; row < columns; row++) {
      const below = ((row + 1) % columns) * columns;
      for (let column = 0; column < columns; column++) {
        const start = cellStarts[row * columns + column]!;
        const end = cellStarts[row * columns + column + 1]!;
        if (start === end) continue;
        for (let at = start; at < end; at++) this.pushAll(at, at + 1, end);
        const left = column === 0 ? columns - 1 : column - 1;
        const right = column === columns - 1 ? 0 : column + 1;
        // Half of the cells around: the others look at this one.
        this.pushCell(start, end, row * columns + right);
        this.pushCell(start, end, below + left);
        this.pushCell(start, end, below + column);
        this.pushCell(start, end, below + right);
      }
    }
  }

  private pushCell(start: number, end: number, other: number): void {
    const from = this.cellStarts[other]!;
    const to = this.cellStarts[other + 1]!;
    if (from === to) return;
    for (let at = start; at < end; at++) this.pushAll(at, from, to);
  }

  /** One vertex, and those in a part of `byCell`. */
  private pushAll(at: number, from: number, to: number): void {
    const { byCell } = this;
    const end = Math.min(to, from + MOST_NEIGHBOURS);
    for (let other = from; other < end; other++) this.push(byCell[at]!, byCell[other]!);
  }

  private push(one: number, other: number): void {
    const { positionsXY, velocitiesXY, settings, reach } = this;
    let x = positionsXY[2 * other]! - positionsXY[2 * one]!;
    let y = positionsXY[2 * other + 1]! - positionsXY[2 * one + 1]!;
    const square = x * x + y * y;
    if (square >= reach * reach) return;
    let distance = Math.sqrt(square);
    if (distance === 0) {
      // On one spot: each pair parts in a direction of its own.
      x = Math.cos(GOLDEN_ANGLE * (one + other));
      y = Math.sin(GOLDEN_ANGLE * (one + other));
      distance = 1;
    }
    const covered = Math.max(0, this.radii[one]! + this.radii[other]! - distance);
    const force = (settings.bounceForce * (1 - distance / reach) + settings.collisionForce * covered) / distance / 2;
    velocitiesXY[2 * one]! -= force * x;
    velocitiesXY[2 * one + 1]! -= force * y;
    velocitiesXY[2 * other]! += force * x;
    velocitiesXY[2 * other + 1]! += force * y;
  }

  private move(heat: number): number {
    const { positionsXY, velocitiesXY, settings } = this;
    const kept = 1 - settings.damping;
    // In one step nothing goes past a neighbour that it hasn't felt.
    const most = this.reach;
    let fastest = 0;
    for (let vertex = 0; vertex < this.radii.length; vertex++) {
      const at = 2 * vertex;
      if (this.locked[vertex] === 1) {
        velocitiesXY[at] = 0;
        velocitiesXY[at + 1] = 0;
        continue;
      }
      const pull = vertex === this.center ? 10 * settings.centerForce : settings.centerForce;
      const x = (velocitiesXY[at]! - pull * positionsXY[at]!) * kept;
      const y = (velocitiesXY[at + 1]! - pull * positionsXY[at + 1]!) * kept;
      const speed = Math.sqrt(x * x + y * y);
      const share = speed > most ? most / speed : 1;
      velocitiesXY[at] = x * share;
      velocitiesXY[at + 1] = y * share;
      positionsXY[at]! += x * share * heat;
      positionsXY[at + 1]! += y * share * heat;
      fastest = Math.max(fastest, speed * share * heat);
    }
    return fastest;
  }
}

/** Those whose ends are both shown. */
function edgesBetween(
  { edgeStarts, edgeEnds, edgeTypes }: GraphViewerRequest,
  places: ReadonlyMap<number, number>,
): Uint32Array<ArrayBuffer> {
  const edges = new Uint32Array(3 * edgeStarts.length);
  let length = 0;
  for (let edge = 0; edge < edgeStarts.length; edge++) {
    const start = places.get(edgeStarts[edge]!);
    const end = places.get(edgeEnds[edge]!);
    if (start === undefined || end === undefined || start === end) continue;
    edges[length++] = start;
    edges[length++] = end;
    edges[length++] = edgeTypes[edge]!;
  }
  return edges.slice(0, length);
}
