import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, PortalHiddenState, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { compareOrderKeys, DEFAULT_ORDER_KEY } from "../core/forest.ts";
import type { Graph } from "../core/graph.ts";
import { ZibMark } from "../core/zib_kinds.ts";
import { LinkType, PortalEntry } from "../graph_codes.ts";
import { hasMark, hasPowerup, isEmbeddedSearch, isPortal } from "./kind_tests.ts";
import { slotOfPropertyChild } from "./tree.ts";

/** The items of a portal in the order of their keys. Many share one: those stay in the order in which they were added. */
export function portalItems(graph: Graph, portal: number): number[] {
  const items: { zib: number; key: string }[] = [];
  graph.links.forEachOut(portal, (zib, type, key) => {
    if (type === LinkType.PORTAL_ITEM && graph.zibs.isPresent(zib))
      items.push({ zib, key: graph.texts.textOf(key) || DEFAULT_ORDER_KEY });
  });
  return items.sort((one, other) => compareOrderKeys(one.key, other.key)).map(({ zib }) => zib);
}

/**
 * What an outline shows when its root is this Zib: a portal, with its own items and states, or a document. The same Zib may
 * be collapsed in one and open in another.
 */
export class PortalContext {
  private readonly isPortal: boolean;
  private readonly items = new Set<number>();
  private readonly entries = new Map<number, number>();
  /** Parents of which only some children are shown. */
  private readonly partlyShownParents = new Set<number>();

  constructor(
    private readonly graph: Graph,
    readonly root: number,
  ) {
    this.isPortal = isPortal(graph.kind(root));
    graph.links.forEachOut(root, (zib, type, datum) => {
      if (type === LinkType.PORTAL_ITEM) this.items.add(zib);
      if (type !== LinkType.PORTAL_ENTRY) return;
      this.entries.set(zib, datum);
      const isExplicit = datum >> PortalEntry.STATE_SHIFT === PortalHiddenState.EXPLICITLY_INCLUDED;
      if (isExplicit) this.partlyShownParents.add(graph.forest.parent[zib]!);
    });
  }

  isCollapsed(zib: number): boolean {
    const kind = this.graph.kind(zib);
    const isAlwaysOpen =
      zib === this.root ||
      hasMark(kind, ZibMark.SIMPLE_TABLE) ||
      hasPowerup(kind, BuiltInPowerupCode.Columns) ||
      hasPowerup(kind, BuiltInPowerupCode.SingleColumn);
    if (isAlwaysOpen) return false;
    const root = this.graph.kind(this.root);
    if (isEmbeddedSearch(kind) && root.embeddedSearch !== EmbeddedSearchKind.DEPRECATED_ALL_TAG_VIEWS) return false;
    const isOfTable = this.items.has(zib) || slotOfPropertyChild(this.graph, zib) !== 0;
    if (root.viewType === SearchPortalViewType.TABLE && isOfTable) return false;
    if (this.isPortal) return ((this.entries.get(zib) ?? 0) & PortalEntry.EXPANDED) === 0;
    return hasMark(kind, ZibMark.COLLAPSED);
  }

  /** Whether the Zib is shown when its parent is. */
  isShownAsChild(zib: number, parent: number): boolean {
    if (this.isCollapsed(parent) || hasMark(this.graph.kind(zib), ZibMark.NOT_SHOWN_IN_EDITOR)) return false;
    const state = this.stateOf(zib);
    if (state === PortalHiddenState.HIDDEN) return false;
    const isIncluded =
      state === PortalHiddenState.EXPLICITLY_INCLUDED || state === PortalHiddenState.ROOT_INCLUDED_IN_FLAT_LIST;
    return isIncluded || !this.partlyShownParents.has(parent);
  }

  /** Whether the Zib can be seen here, with nothing collapsed or hidden on the way to it. */
  shows(zib: number): boolean {
    if (zib === this.root) return false;
    const { parent } = this.graph.forest;
    const seen = new Set<number>();
    for (let current = zib; current !== 0 && !seen.has(current); current = parent[current]!) {
      if (current === this.root || (this.items.has(current) && this.isListed(current))) return true;
      seen.add(current);
      if (parent[current] !== 0 && !this.isShownAsChild(current, parent[current]!)) return false;
    }
    return false;
  }

  /** What the outline lists at its top, in order. */
  topLevel(): readonly number[] {
    if (this.isPortal) return portalItems(this.graph, this.root).filter((item) => this.isListed(item));
    return this.shownChildren(this.root);
  }

  shownChildren(parent: number): number[] {
    return this.graph.forest.orderedChildren(parent).filter((child) => this.isShownAsChild(child, parent));
  }

  /** Everything that is shown, line by line. `onOpened` hears of each Zib whose children were looked at. */
  inView(onOpened?: (zib: number) => void): number[] {
    return [...this.linesInView(onOpened)];
  }

  /** The same, found as far as somebody asks: the first lines of a long document are there at once. */
  *linesInView(onOpened: (zib: number) => void = () => {}): Generator<number> {
    onOpened(this.root);
    const seen = new Set<number>();
    const waiting = [...this.topLevel()].reverse();
    while (waiting.length > 0) {
      const zib = waiting.pop()!;
      if (seen.has(zib)) continue;
      seen.add(zib);
      yield zib;
      if (isPortal(this.graph.kind(zib)) || this.isCollapsed(zib)) continue;
      onOpened(zib);
      for (const child of this.shownChildren(zib).reverse()) waiting.push(child);
    }
  }

  private stateOf(zib: number): number {
    if (this.isPortal) return (this.entries.get(zib) ?? 0) >> PortalEntry.STATE_SHIFT;
    return this.graph.kind(zib).hiddenState;
  }

  /** An item that stands below another one is shown there or not at all. */
  private isListed(item: number): boolean {
    return this.stateOf(item) === PortalHiddenState.ROOT_INCLUDED_IN_FLAT_LIST || !this.isBelowItem(item);
  }

  private isBelowItem(zib: number): boolean {
    const path = this.graph.forest.path(zib);
    for (let depth = path.length - 1; depth > 0; depth--) {
      if (this.stateOf(path[depth]!) === PortalHiddenState.HIDDEN) return false;
      if (this.items.has(path[depth - 1]!)) return true;
    }
    return false;
  }
}
