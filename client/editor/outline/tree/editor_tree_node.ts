import type { NotesPort, Place } from "../notes/notes_port.ts";

export const EditorNodeType = {
  /** The line of a Zib. */
  ZIB: "zib",
  /** The frame around what a portal shows, with its heading. Never holds the caret. */
  PORTAL: "portal",
  /** Holds columns side by side, and no text. */
  COLUMNS: "columns",
  /** One of them, with its lines below it. */
  COLUMN: "column",
  /** Draws what is in it by itself (`OutlineBlock`): for the outline it is one row of some height. */
  TABLE: "table",
  /** A portal in which one card after the other is practised. It draws itself too. */
  QUEUE: "queue",
} as const;
export type EditorNodeType = (typeof EditorNodeType)[keyof typeof EditorNodeType];

/** One row of an outline. A Zib that is shown in two portals has two nodes. `OutlineTree` alone changes them. */
export interface EditorTreeNode {
  readonly _id: string;
  readonly nodeType: EditorNodeType;
  readonly zibId: string;
  /** The portal, or the root of the outline, in whose context the Zib is shown. */
  readonly portalId: string;
  parentNode: EditorTreeNode | undefined;
  childrenNodes: EditorTreeNode[];
  nodePositionAmongstSiblings: number;
  /** Levels below the root, which has 0. Portals count. */
  depth: number;
  /** The index in `nodesAsList`; -1 for a node that is not in the tree. */
  row: number;
  /** In pixels, as last measured; 0 before that. */
  measuredHeight: number;
  /** Another node of the same Zib. */
  nextOfSameZib: EditorTreeNode | undefined;
  /** Of a portal that stays closed: the node that shows its lines. */
  associatedDuplicateNodeId: string | undefined;
}

export function createNode(_id: string, nodeType: EditorNodeType, zibId: string, portalId: string): EditorTreeNode {
  return {
    _id,
    nodeType,
    zibId,
    portalId,
    parentNode: undefined,
    childrenNodes: [],
    nodePositionAmongstSiblings: 0,
    depth: 0,
    row: -1,
    measuredHeight: 0,
    nextOfSameZib: undefined,
    associatedDuplicateNodeId: undefined,
  };
}

/** By a search portal, perhaps in one of its groups: it lives elsewhere, and so would what is put beside it. */
export function isFound(node: EditorTreeNode, notes: Pick<NotesPort, "look">): boolean {
  for (let above = node.parentNode; above; above = above.parentNode) {
    if (notes.look(above.zibId, above.zibId).isSearchPortal) return true;
    if (above.nodeType !== EditorNodeType.PORTAL) return false;
  }
  return false;
}

/** For the outline it is one row without children, whatever is in it. */
export function drawsItself({ nodeType }: EditorTreeNode): boolean {
  return nodeType === EditorNodeType.TABLE || nodeType === EditorNodeType.QUEUE;
}

/** What a child of this node is shown in. */
export function contextBelow(node: EditorTreeNode): string {
  return node.nodeType === EditorNodeType.PORTAL ? node.zibId : node.portalId;
}

export function isNodeWithin(node: EditorTreeNode | undefined, ancestor: EditorTreeNode): boolean {
  let current = node;
  while (current && current !== ancestor) current = current.parentNode;
  return current === ancestor;
}

/** Whether a line is one of some Zibs or stands below one, on screen or in the notes. */
export function isWithinAny(
  node: EditorTreeNode,
  zibIds: ReadonlySet<string>,
  notes: Pick<NotesPort, "parentOf">,
): boolean {
  for (let above: EditorTreeNode | undefined = node; above; above = above.parentNode) {
    if (zibIds.has(above.zibId)) return true;
  }
  return isBelowAny(node.zibId, zibIds, notes);
}

/** The same in the notes alone. */
export function isBelowAny(zibId: string, zibIds: ReadonlySet<string>, notes: Pick<NotesPort, "parentOf">): boolean {
  for (let id: string | undefined = zibId; id !== undefined; id = notes.parentOf(id)) if (zibIds.has(id)) return true;
  return false;
}

/** Siblings that follow each other in the tree. */
export function standTogether(nodes: readonly EditorTreeNode[]): boolean {
  const [{ parentNode, nodePositionAmongstSiblings: first, row }] = nodes;
  return row > 0 && nodes.every((node, i) => parentNode!.childrenNodes[first + i] === node);
}

/** Everything in the outermost columns around a node is one block on the page, however its rows follow each other. */
export function columnsAround(node: EditorTreeNode): EditorTreeNode | undefined {
  let columns: EditorTreeNode | undefined;
  for (let above: EditorTreeNode | undefined = node; above; above = above.parentNode) {
    if (above.nodeType === EditorNodeType.COLUMNS) columns = above;
  }
  return columns;
}

/** The node and everything below it, as rows follow each other. */
export function nodesInOrder(roots: readonly EditorTreeNode[]): EditorTreeNode[] {
  const rows: EditorTreeNode[] = [];
  const rest = roots.toReversed();
  while (rest.length > 0) {
    const node = rest.pop()!;
    rows.push(node);
    for (let i = node.childrenNodes.length - 1; i >= 0; i--) rest.push(node.childrenNodes[i]);
  }
  return rows;
}

/** The place of a line as the notes are told of it. */
export function placeOf(node: EditorTreeNode): Place {
  return placeBelow(node.parentNode!, node.nodePositionAmongstSiblings);
}

export function placeBelow(parent: EditorTreeNode, index: number): Place {
  const siblings = parent.childrenNodes;
  return {
    portalId: contextBelow(parent),
    parentId: parent.zibId,
    afterId: siblings[index - 1]?.zibId,
    linesAbove: () =>
      siblings
        .slice(0, Math.max(0, index - 1))
        .map(({ zibId }) => zibId)
        .reverse(),
  };
}
