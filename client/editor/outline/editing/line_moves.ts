import { whenIdleAfterPaint } from "#client/runtime/waiting/sleep.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { outlineSettings } from "../needs.ts";
import {
  contextBelow,
  EditorNodeType,
  type EditorTreeNode,
  isFound,
  isNodeWithin,
  isWithinAny,
  nodesInOrder,
  placeOf,
} from "../tree/editor_tree_node.ts";
import type { OutlineParts } from "./outline_parts.ts";

/** More than a screen holds. */
const LINES_OPENED_FIRST = 40;

interface MoveOptions {
  /** What else belongs to the same step for undo. */
  alongWith?: () => Promise<void>;
  /** Behind the lines that the parent hides too. */
  isLast?: boolean;
}

/**
 * Moving, closing and opening lines. Lines that move together are siblings next to each other. On screen when a function
 * returns, written when its promise resolves.
 */
export class LineMoves {
  /** The last of the lines that were moved out, and those that had followed it and stay with their parent. */
  private lastOutdent: { last: EditorTreeNode; following: readonly EditorTreeNode[] } | undefined;
  /** Answers that the last move has taken out of their card. Whoever moves them back has slipped, and wants it as it was. */
  private takenOut?: { questionId: string; hasOptions?: boolean; answerIds: ReadonlySet<string> };

  constructor(private readonly parts: OutlineParts) {}

  canIndent(nodes: readonly EditorTreeNode[]): boolean {
    return this.lineToHold(nodes) !== undefined;
  }

  /** The line before them. What a search lists stays in its document. */
  private lineToHold(nodes: readonly EditorTreeNode[]): EditorTreeNode | undefined {
    const before = siblingBefore(nodes);
    return before?.nodeType === EditorNodeType.ZIB && !isFound(nodes[0], this.parts.notes) ? before : undefined;
  }

  canShift(nodes: readonly EditorTreeNode[], delta: 1 | -1): boolean {
    const { parentNode: parent, nodePositionAmongstSiblings: first } = nodes[0];
    const isAtEdge = delta < 0 ? first === 0 : first + nodes.length >= (parent?.childrenNodes.length ?? 0);
    // The root of a list that is stored nowhere holds nothing.
    return parent !== undefined && !isAtEdge && this.parts.notes.exists(parent.zibId);
  }

  /** Tab: last below the line before them, which opens if it is closed. */
  async indent(nodes: readonly EditorTreeNode[]): Promise<void> {
    const above = this.lineToHold(nodes);
    if (!above) {
      if (siblingBefore(nodes)?.nodeType === EditorNodeType.PORTAL) this.parts.notes.indentedBelowPortal();
      return;
    }
    await this.move(nodes, above, above.childrenNodes.length, "indentZib", { isLast: this.isClosed(above) });
    this.parts.notes.lineIndented(above.zibId);
  }

  canOutdent(nodes: readonly EditorTreeNode[]): boolean {
    const outer = nodes[0].parentNode?.parentNode;
    if (!outer) return this.formatAtTop(nodes).ids.length > 0;
    return this.parts.notes.exists(outer.zibId) && this.leadsOut(nodes);
  }

  /** Columns and lists of what was found keep their lines, and a portal those between others. */
  private leadsOut(nodes: readonly EditorTreeNode[]): boolean {
    const { notes } = this.parts;
    const parent = nodes[0].parentNode!;
    if (parent.nodeType === EditorNodeType.COLUMN || isFound(nodes[0], notes) || isFound(parent, notes)) return false;
    const { childrenNodes: siblings } = parent;
    return parent.nodeType !== EditorNodeType.PORTAL || siblings[0] === nodes[0] || siblings.at(-1) === nodes.at(-1);
  }

  async onPressShiftTab(nodes: readonly EditorTreeNode[]): Promise<void> {
    const { notes, tree, writes } = this.parts;
    if (nodes[0].parentNode !== tree.root) {
      if (!notes.isHeldAsOption(nodes[0].zibId)) await this.outdentZib(nodes);
      return;
    }
    const { ids, format } = this.formatAtTop(nodes);
    if (ids.length > 0) await writes.add("removeFormat", () => notes.removeFormat(ids, format));
  }

  /** At the top, where nothing can move further out, a to-do without a bullet or an item among such lines becomes text. */
  private formatAtTop(nodes: readonly EditorTreeNode[]): { ids: string[]; format: "todo" | "isListItem" } {
    const { notes, tree } = this.parts;
    const { hidesBullets } = notes.look(tree.rootId, tree.rootId);
    const lines = nodes.map(({ zibId, portalId }) => ({ zibId, ...notes.look(zibId, portalId) }));
    const todos = lines.filter((line) => line.todo && line.hasNoBullet);
    const items = lines.filter((line) => line.isListItem && hidesBullets);
    const [changed, format] = todos.length > 0 ? [todos, "todo" as const] : [items, "isListItem" as const];
    return { ids: changed.map((line) => line.zibId), format };
  }

  /** The view goes along: the end of what they stood in may be pages away. */
  async outdentZib(nodes: readonly EditorTreeNode[]): Promise<void> {
    const written = this.moveOut(nodes);
    const { node } = this.parts.focus;
    if (node) this.parts.bringIntoView(node);
    await written;
  }

  /** Behind the line above them. The first and the last lines of a portal leave it. */
  private async moveOut(nodes: readonly EditorTreeNode[]): Promise<void> {
    const { notes, texts, tree } = this.parts;
    const parent = nodes[0].parentNode;
    const outer = parent?.parentNode;
    if (!parent || !outer || !this.leadsOut(nodes)) return;
    const look = ({ zibId, portalId }: EditorTreeNode) => notes.look(zibId, portalId);
    // Not by a look at each line there: they may be thousands.
    if (look(outer).isAnsweredBelow || nodes.some((node) => look(node).isCardItem)) notes.answersOutdented();
    const last = nodes.at(-1)!;
    const following = parent.childrenNodes.slice(last.nodePositionAmongstSiblings + 1);
    const behind = parent.nodePositionAmongstSiblings + 1;
    if (parent.nodeType === EditorNodeType.PORTAL) {
      await this.move(nodes, outer, following.length === 0 ? behind : behind - 1, "outdentZib");
      return;
    }
    // A list ends there, unless the line that held it is of the same kind. To-dos with words stay what they are.
    const isTodo = (node: EditorTreeNode) => look(node).todo !== undefined;
    const numbered = notes.isNumbered(parent.zibId) ? [] : nodes.filter(({ zibId }) => notes.isNumbered(zibId));
    const todos = isTodo(parent) ? [] : nodes.filter((node) => texts.isEmpty(node.zibId) && isTodo(node));
    const idsOf = (lines: readonly EditorTreeNode[]) => lines.map(({ zibId }) => zibId);
    const endList = async () => {
      await notes.removeFormat(idsOf(numbered), "isListItem");
      await notes.removeFormat(idsOf(todos), "todo");
    };
    const takesFollowing = outlineSettings().outdentsWithFollowing() && last.nodeType === EditorNodeType.ZIB;
    this.lastOutdent = undefined;
    if (!takesFollowing || following.length === 0) {
      if (last.nodeType === EditorNodeType.ZIB) this.lastOutdent = { last, following };
      await this.move(nodes, outer, behind, "outdentZib", { alongWith: endList });
      return;
    }
    const { portalId } = last;
    const ids = following.map((node) => node.zibId);
    tree.move(following, last, last.childrenNodes.length);
    const alongWith = async () => {
      await notes.move(ids, { portalId }, { portalId, parentId: last.zibId, isLast: true });
      await endList();
    };
    await this.move(nodes, outer, behind, "outdentZib", { alongWith });
  }

  /** Not once the lines stand elsewhere. */
  get canOutdentInOriginalLocation(): boolean {
    const { last, following = [] } = this.lastOutdent ?? {};
    const parent = following[0]?.parentNode;
    const isBehindParent = last !== undefined && this.parts.tree.has(last) && last.parentNode === parent?.parentNode;
    return isBehindParent && following.every((node) => node.parentNode === parent);
  }

  /** The lines that followed those moved out last go below them, so that all stand where they stood before. */
  async outdentInOriginalLocation(): Promise<void> {
    if (!this.canOutdentInOriginalLocation) return;
    const { last, following } = this.lastOutdent!;
    this.lastOutdent = undefined;
    await this.move(following, last, last.childrenNodes.length, "outdentInOriginalLocation");
  }

  /** Up (-1) or down (1) among the siblings. */
  async shiftZibsRelative(nodes: readonly EditorTreeNode[], delta: 1 | -1): Promise<void> {
    if (!this.canShift(nodes, delta)) return;
    const [{ parentNode, nodePositionAmongstSiblings: first }] = nodes;
    const written = this.move(nodes, parentNode!, first + delta, "shiftZibsRelative");
    this.parts.bringIntoView(nodes.at(delta < 0 ? 0 : -1)!);
    await written;
  }

  /** Before the line that stands at the index now, whether or not that one moves too. */
  async moveBefore(
    nodes: readonly EditorTreeNode[],
    { parent, index }: { parent: EditorTreeNode; index: number },
    name: string,
    alongWith?: () => Promise<void>,
  ): Promise<void> {
    const first = nodes[0].nodePositionAmongstSiblings;
    const passed = nodes[0].parentNode === parent ? Math.max(0, Math.min(nodes.length, index - first)) : 0;
    const isThere = nodes[0].parentNode === parent && index - passed === first;
    if (!isThere || alongWith) await this.move(nodes, parent, index - passed, name, { alongWith });
  }

  /** `index` counts the siblings there without the lines that move. */
  private async move(
    nodes: readonly EditorTreeNode[],
    parent: EditorTreeNode,
    index: number,
    name: string,
    { alongWith, isLast }: MoveOptions = {},
  ): Promise<void> {
    const { focus, notes, sync, texts, tree, writes } = this.parts;
    // The root of a list that is stored nowhere holds nothing.
    if (!notes.exists(parent.zibId)) return;
    const ids = nodes.map((node) => node.zibId);
    const { portalId } = nodes[0];
    // A portal can show a line below that line itself.
    if (portalId !== contextBelow(parent) && isWithinAny(parent, new Set(ids), notes)) return;
    texts.endTyping();
    const { caretLine: caret, selectedNodes, props } = focus;
    const opens = this.isClosed(parent);
    const twins = ids.flatMap((id) => tree.getNodeForZibAndPortal(id, contextBelow(parent)) ?? []);
    const from = nodes[0].parentNode!;
    const left: (EditorTreeNode | undefined)[] = [from];
    const mayBeAnswered = parent !== from && !texts.textOf(parent.zibId).value;
    let moved = nodes;
    // Begun before the caret goes along: undo is to bring it back here.
    const written = writes.add(name, async () => {
      const { takenOut } = this;
      // The moves before this one have made of the lines what they are now.
      this.takenOut = parent === from ? undefined : this.answersTakenOut(ids, from);
      await notes.move(ids, { portalId }, place);
      if (mayBeAnswered && takenOut?.questionId === parent.zibId && ids.every((id) => takenOut.answerIds.has(id))) {
        if (takenOut.hasOptions) await notes.applyKind(parent.zibId, { hasChoices: true });
        for (const id of ids) await notes.applyKind(id, { isCardItem: true });
      }
      if (opens) await this.open(parent);
      await alongWith?.();
    });
    tree.patch(() => {
      moved = tree.move(nodes, parent, index);
      if (moved === nodes) return;
      // In another portal the lines have other nodes, and may have had some there before.
      for (const twin of twins) {
        left.push(twin.parentNode);
        if (tree.has(twin)) tree.remove([twin]);
      }
      const node = caret && !tree.has(caret.node) && tree.getNodeForZibAndPortal(caret.node.zibId, moved[0].portalId);
      if (node) focus.focusOn(node, caret.start, caret.end);
      if (selectedNodes[0] === nodes[0]) focus.selectRange(ids, moved[0].portalId, props?.selectedRangeReversed);
    });
    const place = { ...placeOf(moved[0]), isLast };
    await written;
    // The notes may have refused.
    sync.recheckPlaces(ids);
    // Each portal has its own closed and hidden lines.
    if (moved !== nodes) sync.recheck([...left, parent, ...nodesInOrder(moved)]);
    if (!opens) return;
    // What the parent had hidden comes in between.
    sync.recheck([parent]);
    await sync.whenDone();
    if (focus.node) this.parts.bringIntoView(focus.node);
  }

  private answersTakenOut(
    ids: readonly string[],
    { zibId: questionId, portalId }: EditorTreeNode,
  ): typeof this.takenOut {
    const { notes } = this.parts;
    if (!ids.every((id) => notes.format(id).isCardItem)) return undefined;
    const { hasOptions, isAnsweredBelow } = notes.look(questionId, portalId);
    return isAnsweredBelow ? { questionId, hasOptions, answerIds: new Set(ids) } : undefined;
  }

  /** Closes or opens lines, as one edit; without a direction each the one or the other. `deep` means everything below them too. */
  async toggleCollapse(
    nodes: readonly EditorTreeNode[],
    deep = false,
    direction?: "collapse" | "expand",
  ): Promise<void> {
    const { notes, texts, tree, writes } = this.parts;
    let closings: (() => Promise<void>)[] = [];
    const [opened, closed]: EditorTreeNode[][] = [[], []];
    for (const node of nodes) {
      const isFolded = node === tree.root ? undefined : notes.isFolded(node.zibId, node.portalId);
      const isClosed = () => this.isClosed(node) || (deep && this.isAnyClosedBelow(node));
      if (isFolded !== undefined) closings.push(this.fold(node, direction ? direction === "collapse" : !isFolded));
      else if (direction ? direction === "expand" : isClosed()) opened.push(node);
      else closed.push(node);
    }
    texts.endTyping();
    // A table that unfolds is on screen only when that is written.
    const isAtOnce = closings.length > 0;
    const closeAll = () => closed.flatMap((node) => this.collapseZib(node, deep) ?? []);
    if (closed.length > 0) tree.patch(() => (closings = [...closings, ...closeAll()]));
    const close = async () => {
      for (const write of closings) await write();
    };
    if (opened.length > 0) await this.expandZibs(opened, deep, close);
    else if (isAtOnce) await writes.addAtOnce("foldLines", close);
    else if (closings.length > 0) await writes.add("collapseZib", close);
  }

  /** A table or a live list, of which the head stays. Answers what writes it. */
  private fold(node: EditorTreeNode, isFolded: boolean): () => Promise<void> {
    const { focus, notes, sync, tree } = this.parts;
    const { zibId, portalId } = node;
    if (isFolded && isNodeWithin(focus.node, node)) focus.selectRange([zibId], portalId);
    if (isFolded) tree.remove(node.childrenNodes);
    return async () => {
      await notes.setCollapsed([zibId], portalId, isFolded);
      sync.recheck([node]);
    };
  }

  /** On screen. Answers what writes it. */
  private collapseZib(node: EditorTreeNode, deep: boolean): (() => Promise<void>) | undefined {
    const { focus, notes, sync, tree } = this.parts;
    const isRoot = node === tree.root;
    const hasSection = !isRoot && !deep && notes.look(node.zibId, node.portalId).hasNoBullet === true;
    if (node.nodeType !== EditorNodeType.ZIB || (node.childrenNodes.length === 0 && !hasSection)) return undefined;
    const below = deep || isRoot ? tree.nodesAsList.slice(node.row + 1, tree.endRow(node)) : [];
    const closed = isRoot ? outermostLineAround(focus.node, node) : isNodeWithin(focus.node, node) && node;
    if (closed && closed !== focus.node) focus.focusOn(closed);
    if (isRoot) tree.closeChildrenOf(node);
    else tree.remove(node.childrenNodes);
    return async () => {
      if (hasSection) await notes.takeSection(node.zibId);
      // There may be tens of thousands: they are looked at after the paint.
      const parents = below.filter((line, i) => below[i + 1]?.depth > line.depth && isLineBeside(line, node));
      const ids = (isRoot ? parents : [node, ...parents]).map((line) => line.zibId);
      await notes.setCollapsed(ids, node.portalId, true);
      if (hasSection) sync.recheckNow([node.parentNode!]);
    };
  }

  private async expandZibs(
    nodes: readonly EditorTreeNode[],
    deep: boolean,
    alongWith: () => Promise<void>,
  ): Promise<void> {
    const { notes, sync, tree, writes } = this.parts;
    let letKeysGo = () => {};
    // The next key is meant for the lines that come.
    void holdingKeys(() => new Promise<void>((resolve) => (letKeysGo = resolve)));
    await writes.addAtOnce("expandZib", async () => {
      // The user sees these at once, however many there are.
      const first = nodes.slice(0, LINES_OPENED_FIRST);
      for (const node of first) {
        if (deep) await notes.expandAll(node.zibId, node.portalId, Math.ceil(LINES_OPENED_FIRST / nodes.length));
        else await this.open(node);
      }
      const { row } = nodes[0];
      const below = deep ? tree.nodesAsList.slice(row + 1, row + LINES_OPENED_FIRST) : [];
      const isWithinFirst = (line: EditorTreeNode) => first.some((node) => isNodeWithin(line, node));
      // The root is never closed, and may have thousands of children.
      sync.recheckNow([...new Set([...first, ...below])].filter((line) => line !== tree.root && isWithinFirst(line)));
      letKeysGo();
      await alongWith();
      const rest = deep ? nodes : nodes.slice(first.length);
      if (rest.length === 0) return;
      await whenIdleAfterPaint();
      await inSlices(rest, (node) => (deep ? notes.expandAll(node.zibId, node.portalId) : this.open(node)));
      if (!deep) sync.recheck(rest);
    });
    // Also after a failure.
    letKeysGo();
  }

  /** In a write. What they show is in memory afterwards. */
  private async open({ zibId, portalId, parentNode }: EditorTreeNode): Promise<void> {
    const { notes } = this.parts;
    if (!parentNode) return;
    await notes.setCollapsed([zibId], portalId, false);
    await notes.load(zibId, portalId);
  }

  private isAnyClosedBelow(node: EditorTreeNode): boolean {
    const { tree } = this.parts;
    const rows = tree.nodesAsList.slice(node.row + 1, tree.endRow(node));
    return rows.some((line) => isLineBeside(line, node) && this.isClosed(line));
  }

  private isClosed(node: EditorTreeNode): boolean {
    return node.childrenNodes.length === 0 && this.parts.notes.isClosed(node.zibId, node.portalId);
  }
}

function siblingBefore([first]: readonly EditorTreeNode[]): EditorTreeNode | undefined {
  return first.parentNode?.childrenNodes[first.nodePositionAmongstSiblings - 1];
}

/** What portals show is opened and closed there. */
function isLineBeside(line: EditorTreeNode, other: EditorTreeNode): boolean {
  return line.nodeType === EditorNodeType.ZIB && line.portalId === other.portalId;
}

function outermostLineAround(inner: EditorTreeNode | undefined, root: EditorTreeNode): EditorTreeNode | undefined {
  let outermost: EditorTreeNode | undefined;
  for (let line = inner; line?.parentNode; line = line.parentNode) {
    if (line.nodeType === EditorNodeType.ZIB && line.portalId === root.portalId) outermost = line;
  }
  return outermost;
}
