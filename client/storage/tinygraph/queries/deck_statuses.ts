import type { Graph } from "../core/graph.ts";
import { DeckActiveStatus } from "../graph_codes.ts";
import { type DeckScopes, statusOfDeck } from "./deck_scope.ts";
import { isDeck } from "./kind_tests.ts";

/** For every Zib the highest status of the decks that hold it. */
export class DeckStatuses {
  readonly decks: readonly { zib: number; status: DeckActiveStatus }[];
  /** By number id. */
  readonly ofZib: Uint8Array<ArrayBuffer>;
  private readonly ofPosition: Uint8Array<ArrayBuffer>;

  constructor(
    private readonly graph: Graph,
    scopes: DeckScopes,
  ) {
    // A higher status is marked later and covers the lower ones.
    this.decks = graph
      .zibsOfKind(isDeck)
      .map((zib) => ({ zib, status: statusOfDeck(graph, zib) }))
      .sort((one, other) => one.status - other.status || one.zib - other.zib);
    const ofPosition = new Uint8Array(graph.preorder.length);
    // With room for new Zibs.
    const ofSingle = new Uint8Array(graph.preorder.position.length);
    for (const { zib, status } of this.decks) {
      const scope = scopes.scopeOf(zib);
      scope.mark(ofPosition, status);
      for (const single of scope.single) ofSingle[single] = status;
    }
    const { position } = graph.preorder;
    this.ofPosition = ofPosition;
    this.ofZib = ofSingle;
    for (let zib = 1; zib <= graph.zibs.last; zib++) {
      const status = Math.max(ofPosition[position[zib]!]!, ofSingle[zib]!);
      ofSingle[zib] = graph.zibs.isPresent(zib) ? status : DeckActiveStatus.NoPriority;
    }
  }

  /** For a Zib that changed without a change of any deck: it has the status of its place. */
  follow(zib: number): void {
    const status = this.ofPosition[this.graph.preorder.position[zib]!]!;
    this.ofZib[zib] = this.graph.zibs.isPresent(zib) ? status : DeckActiveStatus.NoPriority;
  }

  ofCard(card: number): DeckActiveStatus {
    return this.ofZib[this.graph.cards.zib[card]!] as DeckActiveStatus;
  }
}
