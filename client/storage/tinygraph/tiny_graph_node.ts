import type { TinyGraph } from "./tiny_graph.ts";

/** One Zib as the graph knows it. Who looks into trouble goes from here to others without loading a single note. */
export class TinyGraphNode {
  constructor(
    private readonly graph: TinyGraph,
    readonly numberId: number,
  ) {}

  /** Nothing when this thread has not met the Zib yet. */
  get id(): string | undefined {
    return this.graph.zibIdToNumberIdMapper.getStringIdFromCache(this.numberId);
  }

  get parent(): TinyGraphNode | undefined {
    const parent = this.graph.graph.forest.parent[this.numberId];
    return parent ? new TinyGraphNode(this.graph, parent) : undefined;
  }

  get children(): TinyGraphNode[] {
    return [...this.graph.orderedChildrenNumberIds(this.numberId)].map((child) => new TinyGraphNode(this.graph, child));
  }

  get links(): ReturnType<TinyGraph["_getAllRawLinksForZib"]> {
    return this.graph._getAllRawLinksForZib(this.numberId);
  }
}
