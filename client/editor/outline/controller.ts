import type { FocusId } from "#client/ui/focus/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { flushAllTextCaches } from "../line/zib_text_cache.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";
import { LineClipboard } from "./line_clipboard.ts";
import { LineEdits } from "./line_edits.ts";
import { LineMoves } from "./line_moves.ts";
import type { NotesPort } from "./notes_port.ts";
import { END_OF_LINE, OutlineFocus } from "./outline_focus.ts";
import type { OutlineParts } from "./outline_parts.ts";
import { OutlineTree, type TreeListener } from "./outline_tree.ts";
import { RangeSelection } from "./range_selection.ts";
import { TreeGrower } from "./tree_grower.ts";
import { TreeSync } from "./tree_sync.ts";
import { TypedTexts } from "./typed_texts.ts";
import { WriteQueue } from "./write_queue.ts";

export interface ControllerOptions {
  notes: NotesPort;
  rootId: string;
  /** The way to this outline in the application's focus. */
  focusId: FocusId;
  readOnly?: boolean;
}

/** What shows the outline on screen. */
export interface OutlineDisplay extends TreeListener {
  /** Holds the mounted lines. */
  readonly element: HTMLElement;
  /** A document says of its lines whether they have bullets, so its own new look is theirs too. */
  redraw(nodes: readonly EditorTreeNode[], hasNewLook?: boolean): void;
  /** Brings a line into view; the caret stays where it is. */
  scrollTo(node: EditorTreeNode): void;
  /** The element with the text of a line, while it is mounted. */
  textElementOf(node: EditorTreeNode): HTMLElement | undefined;
  /** The line that an element is part of. */
  nodeAt(element: EventTarget | null): EditorTreeNode | undefined;
}

/**
 * One open outline, and everything that can be done with it. It needs no page: whoever shows it sets `display`. Operations
 * change what is on screen before they return; their promises resolve when the change is written.
 */
export class HierarchyEditorTreeController implements OutlineParts {
  readonly notes: NotesPort;
  readonly tree: OutlineTree;
  readonly grower: TreeGrower;
  readonly sync: TreeSync;
  readonly writes: WriteQueue;
  readonly texts: TypedTexts;
  readonly focus: OutlineFocus;
  readonly edits: LineEdits;
  readonly moves: LineMoves;
  readonly selection: RangeSelection;
  readonly clipboard: LineClipboard;
  display: OutlineDisplay | undefined;
  readOnly: boolean;
  /** Something was typed since the outline was opened. */
  docUpdated = false;

  constructor({ notes, rootId, focusId, readOnly = false }: ControllerOptions) {
    this.notes = notes;
    this.readOnly = readOnly;
    this.tree = new OutlineTree(rootId, {
      rowsChanged: (splice) => this.display?.rowsChanged(splice),
      treeChanged: () => this.display?.treeChanged(),
    });
    this.writes = new WriteQueue(notes);
    this.texts = new TypedTexts(notes, this.writes);
    this.grower = new TreeGrower(this.tree, notes);
    this.focus = new OutlineFocus(focusId, this);
    this.sync = new TreeSync({ ...this, redraw: (nodes, hasNewLook) => this.display?.redraw(nodes, hasNewLook) });
    this.edits = new LineEdits(this);
    this.moves = new LineMoves(this);
    this.selection = new RangeSelection(this);
    this.clipboard = new LineClipboard(this);
  }

  /** Resolves with the first lines in place; `grower.whenDone` tells of the last. `display` is what else must be ready. */
  async open(display?: Promise<unknown>): Promise<void> {
    await Promise.all([this.notes.load(this.tree.rootId, this.tree.rootId), display]);
    this.sync.start();
    this.grower.grow([this.tree.root]);
  }

  dispose(): void {
    this.notes.showOnly(this.tree.rootId, undefined);
    if (this.docUpdated) void this.writes.add("docUpdated", () => this.notes.documentEdited(this.tree.rootId));
    this.texts.dispose();
    this.sync.dispose();
    this.grower.dispose();
    this.focus.dispose();
  }

  /** For a search in the document: only these lines, with what they stand in. Without any, all lines again. */
  showOnly(zibIds: readonly string[] | undefined): void {
    const { notes, tree, grower } = this;
    notes.showOnly(tree.rootId, zibIds);
    tree.patch(() => {
      tree.remove(tree.root.childrenNodes);
      grower.grow([tree.root]);
    });
  }

  get nodesAsList(): readonly EditorTreeNode[] {
    return this.tree.nodesAsList;
  }

  getNodeForZibAndPortal(zibId: string, portalId: string): EditorTreeNode | undefined {
    return this.tree.getNodeForZibAndPortal(zibId, portalId);
  }

  getNodeForNodeId(nodeId: string): EditorTreeNode | undefined {
    return this.tree.getNodeForNodeId(nodeId);
  }

  get currentlyFocusedNode(): EditorTreeNode | undefined {
    return this.focus.node;
  }

  get currentlyFocusedZibId(): string | undefined {
    return this.focus.focusedZibId;
  }

  get currentlyFocusedPortalId(): string | undefined {
    return this.focus.focusedPortalId;
  }

  /** Puts the caret into the line of a Zib, at the end unless an offset is given. */
  focusOnChild(portalId: string, zibId: string, offset = END_OF_LINE): void {
    this.focus.focusOnZib(portalId, zibId, offset);
  }

  onPressedEnter(options?: { split?: boolean }): void {
    if (this.readOnly) return;
    const lastSelected = this.focus.selectedNodes.at(-1);
    if (lastSelected) this.focus.focusOn(lastSelected);
    const { node } = this.focus;
    const isLast = node?.parentNode?.childrenNodes.at(-1) === node;
    // The answers are complete: the user goes on behind the question.
    if (node && isLast && this.edits.isEmptyAnswer(node)) void this.moves.outdent([node]);
    else this.edits.splitLine(options);
  }

  mergeOnBackspace(offset: 1 | -1): boolean {
    const { node } = this.focus;
    return !this.readOnly && node !== undefined && this.edits.mergeWithNeighbour(node, offset);
  }

  /** The selected lines, else the one with the caret. */
  async indent(): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.indent(targets);
  }

  async outdent(): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.outdent(targets);
  }

  async shift(delta: 1 | -1): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.shift(targets, delta);
  }

  async toggleCollapse(direction?: "collapse" | "expand", deep = false): Promise<void> {
    for (const node of this.selection.targets) await this.moves.toggleCollapse(node, deep, direction);
  }

  removeSelectedLines(): void {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) this.edits.removeLines(targets);
  }

  async undo(): Promise<void> {
    await this.travel(() => this.notes.undo());
  }

  async redo(): Promise<void> {
    await this.travel(() => this.notes.redo());
  }

  /** It ends with the caret where the step was made. Keys pressed meanwhile are meant for that place. */
  private travel(step: () => Promise<void>): Promise<void> {
    return holdingKeys(() => this.travelNow(step));
  }

  private async travelNow(step: () => Promise<void>): Promise<void> {
    const row = this.focus.node?.row ?? 0;
    // Edits take their texts along; what was only typed is a step of its own.
    await this.writes.whenIdle();
    await flushAllTextCaches();
    await step();
    await this.sync.whenDone();
    // The line with the caret is gone: the user goes on in the one above.
    if (row > 0 && !this.focus.node) this.focus.focusOn(this.nodesAsList[Math.min(row, this.nodesAsList.length) - 1]);
  }
}
