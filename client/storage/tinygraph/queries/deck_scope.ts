import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import type { Graph } from "../core/graph.ts";
import type { Range } from "../core/preorder.ts";
import type { KindTest } from "../core/zib_kinds.ts";
import { DeckActiveStatus, LinkType } from "../graph_codes.ts";
import { KeptSlot } from "../zib_document.ts";
import { isDeck, isEmbeddedSearch, isPortal, isTable } from "./kind_tests.ts";
import { PortalContext, portalItems } from "./portal_context.ts";

const statusOfSlotValue: Record<string, DeckActiveStatus> = {
  Exam: DeckActiveStatus.InAnyExam,
  Active: DeckActiveStatus.InAnyActive,
  Maintaining: DeckActiveStatus.InMaintaining,
  Paused: DeckActiveStatus.OnlyInPaused,
};

/** The status that a deck gives to what it holds. A text that is no status counts as maintaining, none as no priority. */
export function statusOfDeck(graph: Graph, zib: number): DeckActiveStatus {
  const kind = graph.kind(zib);
  const text = kind.slotValues[KeptSlot.DECK_STATUS];
  if (!isDeck(kind) || !text) return DeckActiveStatus.NoPriority;
  return statusOfSlotValue[text] ?? DeckActiveStatus.InMaintaining;
}

/** The Zibs of a deck: whole subtrees as ranges of positions, and Zibs that portals show as single ones. */
export class DeckScope {
  constructor(
    private readonly graph: Graph,
    readonly ranges: Range[] = [],
    readonly single = new Set<number>(),
  ) {}

  /** The number of positions in the ranges: about how many Zibs they hold. */
  get size(): number {
    return this.ranges.reduce((size, range) => size + (range.to - range.from + 1) / 2, this.single.size);
  }

  has(zib: number): boolean {
    if (this.single.has(zib)) return true;
    const position = this.graph.preorder.position[zib]!;
    return this.ranges.some((range) => position >= range.from && position <= range.to);
  }

  /** The same with some more Zibs. */
  with(zibs: readonly number[]): DeckScope {
    return new DeckScope(this.graph, this.ranges, new Set([...this.single, ...zibs]));
  }

  /** Each once. */
  forEachZib(visit: (zib: number) => void): void {
    const seen = new Set<number>();
    const visitOnce = (zib: number) => {
      if (seen.has(zib)) return;
      seen.add(zib);
      visit(zib);
    };
    for (const range of this.ranges) this.graph.preorder.forEachIn(range, visitOnce);
    this.single.forEach(visitOnce);
  }

  /** A value for every position of the ranges, for tests of very many Zibs. */
  mark(positions: Uint8Array, value: number): void {
    for (const { from, to } of this.ranges) positions.fill(value, from, to + 1);
  }
}

/** These break into the plain "everything below" of a deck. */
const canBeClosed: KindTest = (kind) => isDeck(kind) || isEmbeddedSearch(kind);
const isSpecial: KindTest = (kind) => isPortal(kind) || canBeClosed(kind);

/**
 * What counts as part of a deck. It is the deck, its sources, whatever is tagged with them and their own sources, each with
 * everything below. A portal adds what it shows. What lies below a paused deck inside, or in a list that the system
 * added, does not count.
 */
export class DeckScopes {
  private readonly scopes = new Map<number, DeckScope>();
  private readonly specials: { zib: number; position: number }[];
  private readonly specialZibs: ReadonlySet<number>;

  constructor(private readonly graph: Graph) {
    graph.preorder.ensure();
    const specials = graph.zibsOfKind(isSpecial);
    this.specialZibs = new Set(specials);
    // Only a Zib with a range of its own can be left out of another one.
    const closable = specials.find((zib) => canBeClosed(graph.kind(zib)) && graph.preorder.isLoose(zib));
    if (closable !== undefined) graph.preorder.rangeOf(closable);
    this.specials = specials
      .map((zib) => ({ zib, position: graph.preorder.position[zib]! }))
      .sort((one, other) => one.position - other.position);
  }

  scopeOf(deck: number): DeckScope {
    let scope = this.scopes.get(deck);
    if (!scope) {
      scope = this.computeScope(deck);
      this.scopes.set(deck, scope);
    }
    return scope;
  }

  /** Whether a change of this Zib alone may change what a deck holds. */
  dependOn(zib: number): boolean {
    if (this.scopes.has(zib) || this.specialZibs.has(zib) || isSpecial(this.graph.kind(zib))) return true;
    const { links, forest } = this.graph;
    if (links.linked(zib, LinkType.TAG).length > 0) return true;
    if ([LinkType.PORTAL_ITEM, LinkType.SOURCE].some((type) => links.sourcesOf(zib, [type]).length > 0)) return true;
    const parent = forest.parent[zib]!;
    // Shown in a portal, or placed too lately to be part of a range.
    for (const { single } of this.scopes.values()) if (single.has(zib) || single.has(parent)) return true;
    return false;
  }

  private computeScope(deck: number): DeckScope {
    const scope = new DeckScope(this.graph);
    if (!this.graph.zibs.isPresent(deck)) return scope;
    const roots = [deck, ...this.graph.linkedZibs(deck, LinkType.SOURCE)];
    const all = roots.flatMap((root) => [
      root,
      ...this.graph.linkedZibs(root, LinkType.TAGGED_WITH_THIS),
      ...this.graph.linkedZibs(root, LinkType.SOURCE),
    ]);
    const walk: Walk = { deck, scope, subtrees: new Set(), portals: new Set() };
    for (const root of new Set(all)) this.addSubtree(walk, root);
    return scope;
  }

  private addSubtree(walk: Walk, root: number): void {
    if (walk.subtrees.has(root)) return;
    walk.subtrees.add(root);
    if (this.isClosed(walk, root)) {
      walk.scope.single.add(root);
      return;
    }
    if (isPortal(this.graph.kind(root))) this.addShown(walk, root);
    const { preorder } = this.graph;
    if (preorder.isLoose(root)) {
      walk.scope.single.add(root);
      for (const child of this.graph.forest.unorderedChildren(root)) this.addSubtree(walk, child);
      return;
    }
    const range = preorder.rangeOf(root);
    let from = range.from;
    for (let index = this.firstSpecialFrom(range.from); index < this.specials.length; index++) {
      const { zib, position } = this.specials[index]!;
      if (position > range.to) break;
      // Inside a part that was left out, or the root itself.
      if (position < from || zib === root) continue;
      if (this.isClosed(walk, zib)) {
        walk.scope.single.add(zib);
        walk.scope.ranges.push({ from, to: position - 1 });
        from = preorder.rangeOf(zib).to + 1;
      } else if (isPortal(this.graph.kind(zib))) this.addShown(walk, zib);
    }
    if (from <= range.to) walk.scope.ranges.push({ from, to: range.to });
  }

  /** A table's rows count with everything below them, other portals only with what is in view. */
  private addShown(walk: Walk, portal: number): void {
    if (walk.portals.has(portal)) return;
    walk.portals.add(portal);
    if (isTable(this.graph.kind(portal))) {
      for (const row of portalItems(this.graph, portal)) this.addSubtree(walk, row);
      return;
    }
    for (const zib of new PortalContext(this.graph, portal).inView()) {
      walk.scope.single.add(zib);
      if (isPortal(this.graph.kind(zib)) && !this.isClosed(walk, zib)) this.addShown(walk, zib);
    }
  }

  private isClosed(walk: Walk, zib: number): boolean {
    if (zib === walk.deck) return false;
    const { embeddedSearch } = this.graph.kind(zib);
    if (embeddedSearch !== 0 && embeddedSearch !== EmbeddedSearchKind.TYPE_CHILD) return true;
    return statusOfDeck(this.graph, zib) === DeckActiveStatus.OnlyInPaused;
  }

  private firstSpecialFrom(position: number): number {
    let low = 0;
    let high = this.specials.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.specials[middle]!.position < position) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}

interface Walk {
  deck: number;
  scope: DeckScope;
  subtrees: Set<number>;
  portals: Set<number>;
}
