import type { ArrowItem, DrawingItem } from "./drawing_item.ts";
import { doBoxesMeet, type Point } from "./points.ts";

/** Between the edge of a node and those of its children. */
const LEVEL_GAP = 64;
const SIBLING_GAP = 24;

export type Side = "left" | "right";

export interface MindMapNode {
  item: DrawingItem;
  parent?: MindMapNode;
  /** What joins it to its parent. */
  edge?: ArrowItem;
  children: MindMapNode[];
}

/** The maps are not stored: a node is the child of another when a line leads from that to it. */
export function mindMapNodes(items: readonly DrawingItem[]): Map<string, MindMapNode> {
  const byId = new Map(items.map((item) => [item._id, item]));
  const nodes = new Map<string, MindMapNode>();
  const nodeOf = (item: DrawingItem) => {
    let node = nodes.get(item._id);
    if (!node) nodes.set(item._id, (node = { item, children: [] }));
    return node;
  };
  for (const item of items) if (item.type === "mindmap") nodeOf(item);
  for (const edge of items) {
    if (edge.type !== "arrow" || !edge.snapTailOntoItemId || !edge.snapHeadOntoItemId) continue;
    const [tail, head] = [byId.get(edge.snapTailOntoItemId), byId.get(edge.snapHeadOntoItemId)];
    if (!tail || !head || (tail.type !== "mindmap" && head.type !== "mindmap") || edge.arrowType !== "line") continue;
    const [parent, child] = [nodeOf(tail), nodeOf(head)];
    // A ring of lines would have no beginning.
    if (child.parent || rootOf(parent) === child) continue;
    child.parent = parent;
    child.edge = edge;
    parent.children.push(child);
  }
  return nodes;
}

function rootOf(node: MindMapNode): MindMapNode {
  return node.parent ? rootOf(node.parent) : node;
}

export function levelOf(node: MindMapNode): number {
  return node.parent ? levelOf(node.parent) + 1 : 0;
}

export function descendantsOf(node: MindMapNode): MindMapNode[] {
  return node.children.flatMap((child) => [child, ...descendantsOf(child)]);
}

const middleOf = ({ item }: MindMapNode): Point => ({ x: item.x + item.width / 2, y: item.y + item.height / 2 });

/** On which side of its root a node stands; new ones of a root go to the right. */
export function sideOf(node: MindMapNode): Side {
  if (!node.parent) return "right";
  let branch = node;
  while (branch.parent?.parent) branch = branch.parent;
  return middleOf(branch).x < middleOf(branch.parent!).x ? "left" : "right";
}

export type Way = "left" | "right" | "above" | "below";

/** The node that one sees there: the parent, the first child, or the next sibling. */
export function neighbourOf(node: MindMapNode, way: Way): MindMapNode | undefined {
  const fromAbove = (nodes: readonly MindMapNode[]) => nodes.toSorted((a, b) => middleOf(a).y - middleOf(b).y);
  const side = sideOf(node);
  if (way === "above" || way === "below") {
    const siblings = fromAbove((node.parent?.children ?? []).filter((each) => sideOf(each) === side));
    return siblings[siblings.indexOf(node) + (way === "above" ? -1 : 1)];
  }
  if (node.parent && way !== side) return node.parent;
  return fromAbove(node.children.filter((child) => sideOf(child) === way))[0];
}

/** Where the nodes of a map belong, but for the root, which stays. Siblings keep their order from top to bottom. */
export function layOutMindMap(root: MindMapNode): Map<string, Point> {
  const places = new Map<string, Point>();
  for (const side of ["left", "right"] as const) {
    const branches = root.children.filter((child) => sideOf(child) === side);
    placeChildren(root.item, middleOf(root).y, branches, side, places);
  }
  return places;
}

function placeChildren(
  parent: Pick<DrawingItem, "x" | "width">,
  middle: number,
  children: readonly MindMapNode[],
  side: Side,
  places: Map<string, Point>,
): void {
  const sorted = children.toSorted((a, b) => middleOf(a).y - middleOf(b).y);
  const heights = sorted.map(heightOfBranch);
  const total = heights.reduce((sum, height) => sum + height, 0) + SIBLING_GAP * (sorted.length - 1);
  let top = middle - total / 2;
  for (const [i, child] of sorted.entries()) {
    const { width, height } = child.item;
    const x = side === "right" ? parent.x + parent.width + LEVEL_GAP : parent.x - LEVEL_GAP - width;
    const center = top + heights[i]! / 2;
    places.set(child.item._id, { x: Math.round(x), y: Math.round(center - height / 2) });
    placeChildren({ x, width }, center, child.children, side, places);
    top += heights[i]! + SIBLING_GAP;
  }
}

function heightOfBranch({ item, children }: MindMapNode): number {
  const below = children.reduce((sum, child) => sum + heightOfBranch(child), 0);
  return Math.max(item.height, below + SIBLING_GAP * Math.max(0, children.length - 1));
}

/**
 * The node to which another would be attached if it were left there. What belongs to no map yet, such as a caption or a frame, joins one
 * only close beside a node, and so does a whole map: others may stand beside it.
 */
export function attachmentFor(
  dragged: MindMapNode,
  nodes: Iterable<MindMapNode>,
): { parent: MindMapNode; side: Side } | undefined {
  const own = new Set([dragged, ...descendantsOf(dragged)]);
  const { x, y, width, height } = dragged.item;
  const isSingleNode = dragged.item.type === "mindmap" && dragged.children.length === 0;
  const isNode = isSingleNode || dragged.parent !== undefined;
  let nearest: { parent: MindMapNode; side: Side; distance: number } | undefined;
  for (const node of nodes) {
    if (own.has(node)) continue;
    const { item } = node;
    if (!isNode && doBoxesMeet(dragged.item, item)) return undefined;
    const side = x + width / 2 < item.x + item.width / 2 ? "left" : "right";
    // Beyond the second level a branch grows in one direction only.
    if (node.parent && sideOf(node) !== side) continue;
    const gap = side === "right" ? x - (item.x + item.width) : item.x - (x + width);
    const rise = Math.abs(y + height / 2 - (item.y + item.height / 2));
    if (gap < -width / 2 || gap > 3 * LEVEL_GAP || rise > 200) continue;
    if (!isNode && (gap < 0 || gap > LEVEL_GAP || rise - (height + item.height) / 2 > LEVEL_GAP)) continue;
    const distance = Math.abs(gap - LEVEL_GAP) + rise;
    if (!nearest || distance < nearest.distance) nearest = { parent: node, side, distance };
  }
  return nearest;
}
