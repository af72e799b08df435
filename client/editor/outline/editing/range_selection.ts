import type { FocusProps } from "#client/ui/focus/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { EditorNodeType, type EditorTreeNode, isNodeWithin } from "../tree/editor_tree_node.ts";
import type { CaretLine } from "./outline_focus.ts";
import type { OutlineParts } from "./outline_parts.ts";

/** Siblings next to each other, and whether the selection was made upwards. */
interface SiblingRange {
  nodes: readonly EditorTreeNode[];
  isReversed: boolean;
}

/** Selecting whole lines. A selected line stands for everything below it. */
export class RangeSelection {
  /** What was selected before each step by which the keys have made it more, and where that has led. */
  private growth: { direction: 1 | -1; before: (() => void)[]; reached?: FocusProps } | undefined;
  private beforeAll: { caret: CaretLine; all: FocusProps | undefined } | undefined;

  constructor(private readonly parts: OutlineParts) {}

  /** The lines that an operation is for: the selected ones, else the one with the caret. */
  get targets(): readonly EditorTreeNode[] {
    const { focus, tree } = this.parts;
    if (focus.selectedNodes.length > 0) return focus.selectedNodes;
    const { node } = focus;
    return node && node !== tree.root && !focus.isInBlock ? [node] : [];
  }

  select(nodes: readonly EditorTreeNode[], isReversed = false): void {
    const ids = nodes.map((node) => node.zibId);
    if (ids.length > 0) this.parts.focus.selectRange(ids, nodes[0].portalId, isReversed);
  }

  /** The view stays where it is. */
  globalCtrlASelectAll(): void {
    const { focus, grower, tree } = this.parts;
    const caret = focus.caretLine;
    const selectAll = () => {
      this.select(tree.root.childrenNodes);
      if (caret) this.beforeAll = { caret, all: focus.props };
    };
    // The end of a long document may still be on its way.
    if (grower.isDone) selectAll();
    else void holdingKeys(() => grower.whenDone().then(selectAll));
  }

  /** Who has selected everything wants to go on where the caret was. Answers whether that was the case. */
  returnFromSelectAll(): boolean {
    const { focus, tree } = this.parts;
    const caret = this.beforeAll?.all === focus.props ? this.beforeAll?.caret : undefined;
    if (!caret || !tree.has(caret.node)) return false;
    focus.focusOn(caret.node, caret.end);
    return true;
  }

  /** Shift with an arrow key. From a caret, the first press selects its own line. The other arrow goes the same way back. */
  expandSelectionRelative(direction: 1 | -1): void {
    const { focus } = this.parts;
    const earlier = this.growth?.reached === focus.props ? this.growth : undefined;
    const growth = earlier?.before.length ? earlier : { direction, before: [] };
    const { props } = focus;
    const back = this.wayBack();
    if (growth.direction !== direction) growth.before.pop()!();
    else this.moveEnd(direction);
    if (growth.direction === direction && focus.props !== props) growth.before.push(back);
    this.growth = { ...growth, reached: focus.props };
    if (focus.selectedNodes.length > 0) this.parts.bringIntoView(this.ends(focus.selectedNodes).moving);
  }

  /** Shift with a click: from the line with the caret, or the fixed end of the selection, to this one. */
  expandSelectionToInclude(node: EditorTreeNode): void {
    const { focus, tree } = this.parts;
    const selected = focus.selectedNodes;
    const fixed = selected.length > 0 ? this.ends(selected).fixed : focus.node;
    const range = fixed && rangeBetween(fixed === tree.root ? tree.nodesAsList[1] : fixed, node);
    if (range) this.select(range.nodes, range.isReversed);
  }

  private wayBack(): () => void {
    const { focus } = this.parts;
    const { node, props, selectedNodes } = focus;
    return () => {
      if (selectedNodes.length > 0) this.select(selectedNodes, props?.selectedRangeReversed);
      else if (node) focus.focusOn(node, props?.anchor, props?.focus);
    };
  }

  private moveEnd(direction: 1 | -1): void {
    const { focus, tree } = this.parts;
    const selected = focus.selectedNodes;
    if (selected.length === 0) {
      if (focus.node && focus.node !== tree.root) this.select([focus.node], direction < 0);
      return;
    }
    const end = this.ends(selected).moving;
    const siblings = end.parentNode!.childrenNodes;
    const next = siblings[end.nodePositionAmongstSiblings + direction] ?? this.leaveSiblings(end, direction);
    if (next) this.expandSelectionToInclude(next);
  }

  private ends(selected: readonly EditorTreeNode[]): { fixed: EditorTreeNode; moving: EditorTreeNode } {
    const [first, last] = [selected[0], selected.at(-1)!];
    const isReversed = this.parts.focus.props?.selectedRangeReversed;
    return isReversed ? { fixed: last, moving: first } : { fixed: first, moving: last };
  }

  /** Upwards to the parent, downwards to the line after it. */
  private leaveSiblings(end: EditorTreeNode, direction: 1 | -1): EditorTreeNode | undefined {
    const { tree } = this.parts;
    const parent = end.parentNode!;
    const next = direction < 0 ? parent : tree.nodesAsList[tree.endRow(parent)];
    return next === tree.root ? undefined : next;
  }
}

/** The siblings from the one that holds the first node to the one that holds the other. */
export function rangeBetween(fixed: EditorTreeNode, moving: EditorTreeNode): SiblingRange | undefined {
  let parent = fixed.parentNode;
  while (parent && !isNodeWithin(moving.parentNode, parent)) parent = parent.parentNode;
  if (!parent) return undefined;
  // From one column to another: all of them.
  if (parent.nodeType === EditorNodeType.COLUMNS) return { nodes: [parent], isReversed: moving.row < fixed.row };
  const [from, to] = [childTowards(parent, fixed), childTowards(parent, moving)].map(
    (node) => node.nodePositionAmongstSiblings,
  );
  return {
    nodes: parent.childrenNodes.slice(Math.min(from, to), Math.max(from, to) + 1),
    isReversed: to < from || (to === from && moving.row < fixed.row),
  };
}

function childTowards(parent: EditorTreeNode, below: EditorTreeNode): EditorTreeNode {
  let node = below;
  while (node.parentNode !== parent) node = node.parentNode!;
  return node;
}
