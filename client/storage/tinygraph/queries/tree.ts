import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { Graph } from "../core/graph.ts";
import { ZibMark } from "../core/zib_kinds.ts";
import { LinkType } from "../graph_codes.ts";
import { hasMark, hasPowerup, isEmbeddedSearch, isPrivate } from "./kind_tests.ts";

/** Every present Zib below, parents before children and siblings in order, without the Zib itself. */
export function descendantsInOrder(
  graph: Graph,
  zib: number,
  goesBelow: (zib: number) => boolean = () => true,
): number[] {
  const descendants: number[] = [];
  const seen = new Set([zib]);
  const waiting = [zib];
  while (waiting.length > 0) {
    const current = waiting.pop()!;
    if (current !== zib) descendants.push(current);
    if (!goesBelow(current)) continue;
    const children = graph.forest.orderedChildren(current);
    for (let index = children.length - 1; index >= 0; index--) {
      const child = children[index]!;
      if (!seen.has(child)) waiting.push(child);
      seen.add(child);
    }
  }
  return descendants;
}

export function countDescendants(graph: Graph, zib: number): number {
  if (!graph.forest.hasChildren(zib)) return 0;
  let count = -1;
  graph.preorder.forEachIn(graph.preorder.rangeOf(zib), (node) => {
    if (node === zib || graph.zibs.isPresent(node)) count++;
  });
  return count;
}

/** The given Zibs as a reader meets them: those that lie in the document, or all, one document after the other. */
export function inDocumentOrder(graph: Graph, zibs: readonly number[], document?: number): number[] {
  const wanted = new Set(zibs);
  const tops = document ? [document] : new Set(zibs.map((zib) => graph.forest.path(zib)[0]!));
  return [...tops].flatMap((top) => [top, ...descendantsInOrder(graph, top)].filter((zib) => wanted.has(zib)));
}

export function nearestAncestor(graph: Graph, zib: number, test: (ancestor: number) => boolean): number {
  const path = graph.forest.path(zib);
  for (let depth = path.length - 2; depth >= 0; depth--) if (test(path[depth]!)) return path[depth]!;
  return 0;
}

/** The property that a Zib holds the value of for its parent, 0 for none. */
export function slotOfPropertyChild(graph: Graph, zib: number): number {
  if (!hasMark(graph.kind(zib), ZibMark.KEY_IS_ONE_REFERENCE)) return 0;
  const slot = graph.links.linked(zib, LinkType.KEY_REFERENCE)[0] ?? 0;
  const kind = graph.kind(slot);
  return hasPowerup(kind, BuiltInPowerupCode.Slot) || hasMark(kind, ZibMark.REPRESENTS_POWERUP_SLOT) ? slot : 0;
}

/** Whether it is the value of a private property, or stands in one. */
export const isInPrivateProperty = (graph: Graph, zib: number): boolean =>
  graph.forest.path(zib).some((each) => isPrivate(graph.kind(slotOfPropertyChild(graph, each))));

/** Whether a Zib stands for a slot of a powerup that its parent has. */
export function isPowerupProperty(graph: Graph, zib: number): boolean {
  if (hasMark(graph.kind(zib), ZibMark.POWERUP_PROPERTY)) return true;
  const slot = slotOfPropertyChild(graph, zib);
  return slot !== 0 && hasMark(graph.kind(slot), ZibMark.REPRESENTS_POWERUP_SLOT);
}

interface OutlineChildrenOptions {
  embeddedSearches?: boolean;
  hiddenNotes?: boolean;
  /** Such as the deck of an imported card. Tables show them in their columns. */
  notesOutOfSight?: boolean;
}
/** On such children programs keep what nobody reads as lines. */
const hiddenKinds = [BuiltInPowerupCode.DrawingItems, BuiltInPowerupCode.LearnPDFContent];

/** Children as the outline counts them. Each exclusion comes on top of powerup properties, which never count. */
export function countOutlineChildren(graph: Graph, zib: number, without: OutlineChildrenOptions = {}): number {
  return graph.forest.unorderedChildren(zib).filter((child) => isOutlineChild(graph, child, without)).length;
}

export function hasOutlineChildren(graph: Graph, zib: number, without: OutlineChildrenOptions = {}): boolean {
  return graph.forest.someChild(zib, (child) => isOutlineChild(graph, child, without));
}

function isOutlineChild(graph: Graph, child: number, without: OutlineChildrenOptions): boolean {
  const kind = graph.kind(child);
  if (without.embeddedSearches && isEmbeddedSearch(kind)) return false;
  if (without.hiddenNotes && hiddenKinds.some((code) => hasPowerup(kind, code))) return false;
  if (without.notesOutOfSight && hasMark(kind, ZibMark.NOT_SHOWN_IN_EDITOR)) return false;
  return !isPowerupProperty(graph, child);
}
