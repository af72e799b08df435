import type { Graph } from "../core/graph.ts";
import { DeckScopes } from "./deck_scope.ts";
import { DeckStatuses } from "./deck_statuses.ts";

/** What was worked out about decks, for as long as no change concerns them. Most lines that people write do not. */
export class KeptDecks {
  readonly scopes: DeckScopes;
  private keptStatuses?: DeckStatuses;
  private readonly structureVersion: number;
  private readonly numbering: number;

  constructor(readonly graph: Graph) {
    // Making the scopes may number the forest anew.
    this.scopes = new DeckScopes(graph);
    this.numbering = graph.preorder.numbering;
    this.structureVersion = graph.structureVersion;
    graph.changedAlone.clear();
  }

  get statuses(): DeckStatuses {
    this.keptStatuses ??= new DeckStatuses(this.graph, this.scopes);
    return this.keptStatuses;
  }

  /** Takes in what has changed. When it answers false, this one is of no use any more. */
  isCurrent(): boolean {
    const { changedAlone, preorder, structureVersion } = this.graph;
    if (structureVersion !== this.structureVersion) return false;
    if (!preorder.isComplete || preorder.numbering !== this.numbering) return false;
    for (const zib of changedAlone) if (this.scopes.dependOn(zib)) return false;
    for (const zib of changedAlone) this.keptStatuses?.follow(zib);
    changedAlone.clear();
    return true;
  }
}
