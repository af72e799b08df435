import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import type { NoteChange, NotesPort } from "../notes/notes_port.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import type { WriteQueue } from "../notes/write_queue.ts";
import { contextBelow, EditorNodeType, type EditorTreeNode, isNodeWithin, nodesInOrder } from "./editor_tree_node.ts";
import type { OutlineTree } from "./outline_tree.ts";
import type { TreeGrower } from "./tree_grower.ts";

/** An import can hold a write open for minutes. */
const LONGEST_WAIT_MS = 100;

/** So many are shown together. More come from code that changes thousands of lines: the user can go on in between. */
const MOST_AT_ONCE = 20;
const SLICE_MS = 5;

interface TreeSyncParts {
  tree: OutlineTree;
  notes: NotesPort;
  grower: TreeGrower;
  writes: WriteQueue;
  texts: TypedTexts;
  /** Their texts or looks may have changed. */
  redraw(nodes: readonly EditorTreeNode[], hasNewLook?: boolean): void;
}

/**
 * Brings into the tree what has changed in the notes. Most changes are the outline's own edits, which the tree shows
 * already: each changed Zib is compared with its place on screen, and only where they differ are children read again.
 */
export class TreeSync {
  private readonly outdated = new Set<EditorTreeNode>();
  /** Zibs that seemed to be elsewhere. Most are where the user has moved them by the time everything is written. */
  private readonly misplaced = new Set<string>();
  private running: Promise<void> | undefined;
  /** What is being read below these lines. */
  private readonly reading = new Map<EditorTreeNode, Promise<void>>();
  private hasStarted = false;
  /** The lines that come and go now do so by the hand of another window. */
  isFromElsewhere = false;
  private isDisposed = false;
  private readonly stopListening: () => void;

  constructor(private readonly parts: TreeSyncParts) {
    this.stopListening = parts.notes.onChange((change) => this.onChange(change));
  }

  /** The tree has its first lines. Before that it would take what comes into memory for changes, one by one. */
  start(): void {
    this.hasStarted = true;
  }

  dispose(): void {
    this.isDisposed = true;
    this.stopListening();
  }

  /** Reads the children of these nodes again as soon as all writes have come through. */
  recheck(nodes: Iterable<EditorTreeNode | undefined>): void {
    if (!this.hasStarted) return;
    for (const node of nodes) if (node) this.outdated.add(node);
    this.runIfNeeded();
  }

  private runIfNeeded(): void {
    // An edit may be written after its document was left. A run that ends at once would count as running for ever.
    if (this.hasWork && !this.isDisposed) this.running ??= this.run();
  }

  private get hasWork(): boolean {
    return this.outdated.size + this.misplaced.size > 0;
  }

  /** Resolves when the tree shows what the notes hold. */
  async whenDone(): Promise<void> {
    await this.parts.writes.whenIdle();
    while (this.running) await this.running;
  }

  /** For what the user waits for: the notes hold it already. */
  recheckNow(nodes: readonly EditorTreeNode[]): void {
    this.updateAll(nodes, Number.POSITIVE_INFINITY);
  }

  /** Whether the notes have these Zibs where the tree shows them. */
  recheckPlaces(zibIds: readonly string[]): void {
    for (const zibId of zibIds) this.onChange({ zibId, place: true });
  }

  private onChange(change: NoteChange): void {
    const { tree } = this.parts;
    if (change.all) this.recheck(tree.nodesAsList);
    const nodes = tree.nodesOf(change.zibId);
    if (change.rewritten) this.parts.texts.edited.dispatchEvent(change.zibId);
    else if (nodes.length > 0 && (change.text || change.look || change.children)) this.parts.redraw(nodes, change.look);
    if (change.shown) this.recheck(nodes);
    if (change.inside && nodes.length > 0) {
      const inside = nodesInOrder(nodes);
      this.parts.redraw(inside, true);
      this.recheck(inside);
    }
    if (change.shown || change.look) this.recheck(nodes.filter((node) => !this.hasRightType(node)).map(parentOf));
    if (!this.hasStarted || !(change.place || change.removed)) return;
    if (this.parentsToUpdate(change.zibId).length === 0) return;
    this.isFromElsewhere ||= this.parts.notes.isFromElsewhere();
    this.misplaced.add(change.zibId);
    this.runIfNeeded();
  }

  /** Those that show the Zib in the wrong place, and those that don't show it. */
  private parentsToUpdate(zibId: string): (EditorTreeNode | undefined)[] {
    const wrong = this.parts.tree.nodesOf(zibId).filter((node) => !this.isInPlace(node));
    return [...wrong.map(parentOf), ...this.parentsWithout(zibId)];
  }

  private isInPlace(node: EditorTreeNode): boolean {
    const parent = node.parentNode;
    if (!parent) return true;
    const siblings = parent.childrenNodes;
    const at = node.nodePositionAmongstSiblings;
    const place = { portalId: node.portalId, parentId: parent.zibId, afterId: siblings[at - 1]?.zibId };
    return this.parts.notes.isInPlace(node.zibId, place, siblings[at + 1]?.zibId);
  }

  private hasRightType(node: EditorTreeNode): boolean {
    return this.parts.notes.typeOf(node.zibId) === node.nodeType;
  }

  /** Where the Zib belongs now but is not shown. */
  private parentsWithout(zibId: string): EditorTreeNode[] {
    const { tree, notes } = this.parts;
    return tree
      .nodesOf(notes.parentOf(zibId))
      .filter((parent) => tree.getNodeForZibAndPortal(zibId, contextBelow(parent))?.parentNode !== parent);
  }

  private async run(): Promise<void> {
    const { notes, writes, grower } = this.parts;
    while (this.hasWork && !this.isDisposed) {
      await writes.whenIdle();
      await orAfter(LONGEST_WAIT_MS, notes.settled());
      await grower.whenDone();
      if (writes.isIdle && !this.isDisposed) this.update();
      if (this.hasWork) await waitOneTick();
      else this.isFromElsewhere = false;
    }
    this.running = undefined;
  }

  private update(): void {
    const { tree } = this.parts;
    for (const zibId of this.misplaced) {
      for (const parent of this.parentsToUpdate(zibId)) if (parent) this.outdated.add(parent);
    }
    this.misplaced.clear();
    // What goes with a line above need not be looked at, and the top is what most people see.
    const outdated = [...this.outdated].sort((a, b) => a.depth - b.depth || a.row - b.row);
    this.updateAll(outdated, outdated.length > MOST_AT_ONCE ? performance.now() + SLICE_MS : Number.POSITIVE_INFINITY);
    // In portals a line says how many of those below it are hidden.
    this.parts.redraw(outdated.filter(({ portalId }) => portalId !== tree.rootId));
  }

  /** What is left at the end of the time stays outdated. */
  private updateAll(outdated: readonly EditorTreeNode[], end: number): void {
    const { tree, grower } = this.parts;
    const added: EditorTreeNode[] = [];
    /** What has left one parent may turn up below another one, and stays the same line. */
    const homeless = new Map<string, EditorTreeNode>();
    tree.patch(() => {
      let later: EditorTreeNode[] = [];
      for (const node of outdated) {
        if (performance.now() > end && node !== outdated[0]) break;
        this.outdated.delete(node);
        if (!this.updateChildren(node, homeless, added)) later.push(node);
      }
      // One comes back below another that has moved as well, and may stand behind it here.
      while (later.length > 0) {
        const missing = later.filter((node) => !this.updateChildren(node, homeless, added));
        if (missing.length === later.length) break;
        later = missing;
      }
      grower.grow(added);
    });
    for (const node of added) {
      if (node.nodeType === EditorNodeType.PORTAL) void this.fill(node);
      else void this.readMissing(node);
    }
  }

  /** What a new portal shows may stand anywhere, and need not be in memory yet. */
  private async fill(portal: EditorTreeNode): Promise<void> {
    await this.parts.notes.load(portal.zibId, portal.zibId);
    this.recheck([portal]);
  }

  /**
   * For a line that begins to show others: it was closed, or stood in a document that this window has not opened. What is read comes
   * into the tree by itself.
   */
  private async readMissing(node: EditorTreeNode): Promise<void> {
    const { notes } = this.parts;
    const { zibId, portalId } = node;
    if (this.isDisposed || !notes.lacksLines?.(zibId, portalId)) return;
    let above: EditorTreeNode | undefined = node;
    while (above && !this.reading.has(above)) above = above.parentNode;
    // Most come with what is being read. One that was moved there meanwhile need not.
    if (above) return this.reading.get(above)!.then(() => this.readMissing(node));
    const read = notes.load(zibId, portalId).finally(() => this.reading.delete(node));
    this.reading.set(node, read);
    await read;
  }

  /** Answers whether the node was in the tree. */
  private updateChildren(
    parent: EditorTreeNode,
    homeless: Map<string, EditorTreeNode>,
    added: EditorTreeNode[],
  ): boolean {
    const { tree, notes } = this.parts;
    if (!tree.has(parent)) return false;
    const portalId = contextBelow(parent);
    const before = parent.childrenNodes;
    if (before.length === 0) void this.readMissing(parent);
    const after = this.parts.grower.readChildren(parent);
    const isSame = (node: EditorTreeNode, zibId: string) => node.zibId === zibId && this.hasRightType(node);
    const most = Math.min(before.length, after.length);
    let start = 0;
    while (start < most && isSame(before[start], after[start])) start++;
    let kept = 0;
    while (kept < most - start && isSame(before.at(-1 - kept)!, after.at(-1 - kept)!)) kept++;
    const taken = before.slice(start, before.length - kept);
    tree.remove(taken);
    for (const node of taken) if (this.hasRightType(node)) homeless.set(keyOf(node.zibId, portalId), node);

    const children = after.slice(start, after.length - kept).map((zibId) => {
      const found = homeless.get(keyOf(zibId, portalId)) ?? this.findBelowOldParent(zibId, parent);
      homeless.delete(keyOf(zibId, portalId));
      if (found) return found;
      added.push(tree.makeNode(zibId, notes.typeOf(zibId), parent));
      return added.at(-1)!;
    });
    tree.insert(children, parent, start);
    return true;
  }

  /** The parent that the Zib has left may not have had its turn yet. Copies of one portal have children of their own. */
  private findBelowOldParent(zibId: string, newParent: EditorTreeNode): EditorTreeNode | undefined {
    const { tree } = this.parts;
    const node = tree.getNodeForZibAndPortal(zibId, contextBelow(newParent));
    if (!node || node.parentNode?.zibId === newParent.zibId || !this.hasRightType(node)) return undefined;
    // Parent and child have changed places: the old parent takes its copy away.
    if (isNodeWithin(newParent, node)) return undefined;
    tree.remove([node]);
    return node;
  }
}

function parentOf(node: EditorTreeNode): EditorTreeNode | undefined {
  return node.parentNode;
}

function keyOf(zibId: string, portalId: string): string {
  return `${zibId}@${portalId}`;
}
