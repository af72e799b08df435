import { END_OF_TEXT } from "#client/records/focus_id.ts";
import type { RemoveReason } from "#client/records/remove_reason.ts";
import { failures } from "#client/runtime/needs.ts";
import { afterNextPaint, orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import type { FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { type Brought, heldByFoundLines, heldByLines, type TextPlace } from "../line/text_place.ts";
import { recoverFromFailedEdit } from "./editing/failed_edits.ts";
import { LineEdits, type RemoveOptions } from "./editing/line_edits.ts";
import { LineMoves } from "./editing/line_moves.ts";
import { OutlineFocus } from "./editing/outline_focus.ts";
import type { OutlineParts } from "./editing/outline_parts.ts";
import { RangeSelection } from "./editing/range_selection.ts";
import { whenUndoneStepIsShown } from "./editing/undo_focus.ts";
import type { LineLook, NotesPort } from "./notes/notes_port.ts";
import { TypedTexts } from "./notes/typed_texts.ts";
import { WriteQueue, writeAllEdits } from "./notes/write_queue.ts";
import { outlinesOnScreen } from "./outlines_on_screen.ts";
import { LineClipboard } from "./pasting/line_clipboard.ts";
import { waitingCut } from "./pasting/waiting_cut.ts";
import { EditorNodeType, type EditorTreeNode, isFound, standTogether } from "./tree/editor_tree_node.ts";
import { OutlineTree, type TreeListener } from "./tree/outline_tree.ts";
import { TreeGrower } from "./tree/tree_grower.ts";
import { TreeSync } from "./tree/tree_sync.ts";
import type { PlaceInOutline } from "./view/outline_view.ts";

/** Most live lists are there by then, and come with the other lines. */
const LISTS_MAY_TAKE_MS = 100;
/** Longer than between two keys of somebody who writes on. */
const TYPING_PAUSE_MS = 700;

export interface ControllerOptions {
  notes: NotesPort;
  /** The Zib whose outline it is. */
  rootId: string;
  /** The way to this outline in the application's focus. */
  focusId: FocusId;
  readOnly?: boolean;
  /** The page around it, which commands for documents mean: the Zib itself, unless this names another. `null`: there is none. */
  documentId?: string | null;
  /** The Zib itself is a line to work on, with nothing beside it, rather than the title of a page. */
  isRootLine?: boolean;
  /** What its lines can hold: all, where this doesn't say otherwise. */
  holds?: ReadonlySet<Brought>;
  /** What follows for the others when lines were deleted or joined. It belongs to the same step for undo. */
  afterTaking?(): Promise<unknown>;
}

/** What shows the outline on screen. */
export interface OutlineDisplay extends TreeListener {
  /** Holds the mounted lines. */
  readonly element: HTMLElement;
  /** Resolves when the first lines are there. */
  readonly opened: Promise<void>;
  /** Resolves when they also stand where the outline was to open, which may be far down. */
  readonly placed: Promise<void>;
  /** What is in view now. */
  readonly place: PlaceInOutline;
  showPlace(place: PlaceInOutline): void;
  /** The line gets the caret at its end, and the view stays where it is until somebody types. */
  focusOutOfView(node: EditorTreeNode): void;
  /** Those that can hold a caret, from top to bottom, but first the ones to which nothing has to scroll. */
  linesInView(): EditorTreeNode[];
  /** A document says of its lines whether they have bullets, so its own new look is theirs too. */
  redraw(nodes: readonly EditorTreeNode[], hasNewLook?: boolean): void;
  /**
   * Brings a line into view, or a note in a table; the caret stays where it is. `part`: where on the screen to look in a line that is
   * higher than the view, if not at the caret. It is asked when the line is mounted.
   */
  scrollTo(node: EditorTreeNode, zibId?: string, part?: () => DOMRect | undefined): void;
  /** The element with the text of a line, or of a note in a table, while it is mounted. */
  textElementOf(node: EditorTreeNode, zibId?: string): HTMLElement | undefined;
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
  /** Draw into the rows of lines what these could say instead, by the ids of the lines: see `view/proposed_edits.ts`. */
  readonly proposals = new Map<string, (row: HTMLElement) => void>();
  display: OutlineDisplay | undefined;
  readOnly: boolean;
  readonly documentId: string | undefined;
  readonly isRootLine: boolean;
  readonly afterTaking: ControllerOptions["afterTaking"];
  private readonly holds: ReadonlySet<Brought>;
  /** Something was typed since the outline was opened. */
  docUpdated = false;
  private typedAt = Number.NEGATIVE_INFINITY;
  /** Undo or redo is at work. */
  isTravelling = false;
  private isDisposed = false;
  /** The filter of the document is this outline's. */
  private isFiltering = false;
  private lists: Promise<void> | undefined;

  constructor(options: ControllerOptions) {
    const { notes, rootId, focusId, readOnly = false, documentId = rootId } = options;
    this.notes = notes;
    this.readOnly = readOnly;
    this.documentId = documentId ?? undefined;
    this.isRootLine = options.isRootLine === true;
    this.afterTaking = options.afterTaking;
    this.holds = options.holds ?? heldByLines;
    this.tree = new OutlineTree(rootId, {
      rowsChanged: (splice) => this.display?.rowsChanged(splice),
      treeChanged: () => {
        this.sync.recheck(this.grower.duplicates.takeFreed());
        this.display?.treeChanged();
      },
    });
    this.writes = new WriteQueue(notes, () => recoverFromFailedEdit(this));
    this.texts = new TypedTexts(notes, this.writes);
    this.grower = new TreeGrower(this.tree, notes);
    this.focus = new OutlineFocus(focusId, this);
    this.sync = new TreeSync({ ...this, redraw: (nodes, hasNewLook) => this.display?.redraw(nodes, hasNewLook) });
    this.edits = new LineEdits(this);
    this.moves = new LineMoves(this);
    this.selection = new RangeSelection(this);
    this.clipboard = new LineClipboard(this);
  }

  /**
   * Resolves with the first lines in place; `grower.whenDone` tells of the last, and `whenRead` also of long live lists.
   * `display` is what else must be ready, and answers whether the document will be seen from its top: then a long one shows its
   * beginning before the rest is read.
   */
  async open(display?: Promise<boolean>): Promise<void> {
    const { focus, grower, notes, sync, tree } = this;
    const [beginning, isSeenFromTop] = await Promise.all([notes.loadBeginning?.(tree.rootId), display]);
    const isCaretAtTop = [undefined, tree.rootId].includes(focus.focusedZibId);
    if (beginning && isSeenFromTop && isCaretAtTop) {
      grower.growBeginning(beginning);
      this.openRest().catch((error) => failures().report(error, "reading a document"));
      return;
    }
    const isCaretInList = focus.focusedPortalId !== undefined && focus.focusedPortalId !== tree.rootId;
    if (isSeenFromTop && !isCaretInList) {
      this.lists = this.readLists(await notes.loadLines(tree.rootId));
      await orAfter(LISTS_MAY_TAKE_MS, this.lists);
    } else await notes.load(tree.rootId, tree.rootId);
    sync.start();
    grower.grow([tree.root]);
  }

  /** From the top, where they are wanted first. All at once would keep the page from answering keys. */
  private async readLists(portalIds: readonly string[]): Promise<void> {
    const { notes, sync, tree } = this;
    try {
      for (const portalId of portalIds) {
        // Who is writing comes first.
        while (performance.now() - this.typedAt < TYPING_PAUSE_MS) await sleep(TYPING_PAUSE_MS);
        if (this.isDisposed) return;
        await notes.load(portalId, portalId);
        sync.recheck(tree.nodesOf(portalId));
      }
    } catch (error) {
      failures().report(error, "reading a list");
    }
  }

  /** The user can write meanwhile. The notes take the edits first, so that they agree with the lines on screen. */
  private async openRest(): Promise<void> {
    const { grower, notes, sync, tree, writes } = this;
    const loading = afterNextPaint().then(() => notes.loadLines(tree.rootId));
    writes.waitFor(loading);
    try {
      await loading;
    } finally {
      sync.start();
      await writes.whenIdle();
      // Other windows may have changed the first lines.
      sync.recheck(tree.nodesAsList);
      if (!this.isDisposed) grower.growRest();
    }
    this.lists = afterNextPaint().then(async () => this.readLists(await loading));
  }

  /** Resolves when all that the outline shows is in memory; `sync.whenDone` tells when it is on screen. */
  async whenRead(): Promise<void> {
    await this.grower.whenDone();
    await this.lists;
  }

  dispose(): void {
    this.isDisposed = true;
    this.showOnly(undefined);
    this.onChangeRootZib();
    this.texts.dispose();
    this.sync.dispose();
    this.grower.dispose();
    this.focus.dispose();
  }

  onTyped(): void {
    this.docUpdated = true;
    this.typedAt = performance.now();
  }

  /** The user leaves the document, or the window. */
  onChangeRootZib(): void {
    if (this.docUpdated) void this.writes.addUpkeep("docUpdated", () => this.notes.documentEdited(this.tree.rootId));
    this.docUpdated = false;
  }

  /**
   * For a search in the document: only these lines, with what they stand in. Without any, all lines again. Other panes that have the
   * document open follow.
   */
  showOnly(zibIds: readonly string[] | undefined): void {
    if (!zibIds && !this.isFiltering) return;
    const { rootId } = this.tree;
    this.notes.showOnly(rootId, zibIds);
    const others = Array.from(outlinesOnScreen, ({ controller }) => controller);
    for (const outline of new Set([this, ...others.filter(({ tree }) => tree.rootId === rootId)])) {
      outline.isFiltering = zibIds !== undefined && outline === this;
      if (!outline.isDisposed) outline.growAnew();
    }
  }

  private growAnew(): void {
    const { tree, grower } = this;
    tree.patch(() => {
      tree.remove(tree.root.childrenNodes);
      grower.grow([tree.root]);
    });
  }

  placeOf(node: EditorTreeNode): TextPlace {
    const { documentId, holds, notes } = this;
    const { zibId } = node;
    return {
      text: { noteId: () => zibId },
      note: zibId,
      document: documentId,
      // Asked for when something is brought, not with each line that gets the caret.
      get holds() {
        return isFound(node, notes) ? heldByFoundLines : holds;
      },
    };
  }

  /** Also below one. On the page of a field itself, the lines are like any others. */
  isInField(node: EditorTreeNode): boolean {
    for (let line = node; line !== this.tree.root; line = line.parentNode!) {
      if (this.notes.isField?.(line.zibId)) return true;
    }
    return false;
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
  focusOnChild(portalId: string, zibId: string, offset = END_OF_TEXT): void {
    this.focus.focusOnZib(portalId, zibId, offset);
  }

  bringIntoView(node: EditorTreeNode): void {
    if (node.row > 0) this.display?.scrollTo(node);
  }

  onPressedEnter(options?: { split?: boolean }): void {
    if (this.readOnly) return;
    const { node, selectedNodes } = this.focus;
    if (selectedNodes.length > 0) this.edits.addZibAfterSelectedRange();
    else if (node && !this.endList(node)) this.edits.splitLine(options);
  }

  /** Enter in an empty last line: the list is complete, and the user goes on further out, at last in plain text. */
  private endList(node: EditorTreeNode): boolean {
    const parent = node.parentNode;
    if (!parent || !this.edits.isEmpty(node)) return false;
    const isLastBelowLine = parent.nodeType === EditorNodeType.ZIB && parent.childrenNodes.at(-1) === node;
    if (!isLastBelowLine || parent === this.tree.root) return this.edits.removeFormat(node);
    // The text behind the list belongs to the same chapter.
    if (this.isListBelowHeading(node, parent) && this.edits.removeFormat(node)) return true;
    void this.moves.outdentZib([node]);
    return true;
  }

  private isListBelowHeading(node: EditorTreeNode, heading: EditorTreeNode): boolean {
    const [line, above] = [node, heading].map(({ zibId, portalId }) => this.notes.look(zibId, portalId));
    const isInList = ({ isListItem, todo }: LineLook) => isListItem === true || todo !== undefined;
    return above.headingLevel !== undefined && isInList(line) && !isInList(above);
  }

  mergeOnBackspace(offset: 1 | -1): boolean {
    const { node } = this.focus;
    const ask = (line: EditorTreeNode, options?: RemoveOptions) => void this.removeZibs([line], undefined, options);
    return !this.readOnly && node !== undefined && this.edits.mergeWithNeighbour(node, offset, ask);
  }

  /** The selected lines, else the one with the caret. */
  async indent(): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.indent(targets);
  }

  async outdent(): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.onPressShiftTab(targets);
  }

  async shift(delta: 1 | -1): Promise<void> {
    const { targets } = this.selection;
    if (!this.readOnly && targets.length > 0) await this.moves.shiftZibsRelative(targets, delta);
  }

  async toggleCollapse(direction?: "collapse" | "expand", deep = false): Promise<void> {
    const { isInBlock, node: focused } = this.focus;
    const nodes = isInBlock && focused ? [focused] : this.selection.targets;
    await this.moves.toggleCollapse(nodes, deep, direction);
  }

  /**
   * Siblings with everything below them. Where more would go than is in sight, the user is asked first. Answers whether they are
   * gone.
   */
  async removeZibs(nodes = this.selection.targets, reason?: RemoveReason, options?: RemoveOptions): Promise<boolean> {
    const { edits, notes, tree } = this;
    if (this.readOnly || !nodes[0]?.parentNode) return false;
    const ids = nodes.map((node) => node.zibId);
    const question = await holdingKeys(async () => {
      await this.writes.whenIdle();
      const portalIds = new Map(nodes.map(({ zibId, portalId }) => [zibId, portalId]));
      const shownIn = { portalId: nodes[0].portalId, portalIds, rootId: tree.rootId };
      const ask = await notes.questionBeforeRemoval(ids, shownIn, reason);
      if (!ask) remove(false);
      return ask;
    });
    const answer = await question?.();
    if (answer) remove(answer === "hide");
    return !question || !!answer;

    /** Another window may have moved them meanwhile. */
    function remove(onlyHere: boolean): void {
      const runs = standTogether(nodes) ? [nodes] : nodes.filter((node) => tree.has(node)).map((node) => [node]);
      for (const run of runs) edits.removeLines(run, { ...options, reason, onlyHere });
    }
  }

  /** The selected lines leave the portal that shows them, and stay at home. */
  removeSelectionFromDocument(): void {
    if (!this.readOnly) this.edits.removeLines(this.focus.selectedNodes, { onlyHere: true });
  }

  async undo(): Promise<void> {
    // To cut is no step.
    if (this.isCutSelected) waitingCut.clear();
    else await this.travel(() => this.notes.undo());
  }

  /** Lines or cells that wait to be pasted elsewhere. Who has gone on to write means the words. */
  private get isCutSelected(): boolean {
    const { placeInBlock, props, selectedNodes } = this.focus;
    if (props?.isTableSelection) return placeInBlock !== undefined && waitingCut.hasCell(placeInBlock);
    return selectedNodes.some(({ portalId, zibId }) => waitingCut.hasLine(zibId, portalId));
  }

  async redo(): Promise<void> {
    await this.travel(() => this.notes.redo());
  }

  /** It ends with the caret where the step was made. Keys pressed meanwhile are meant for that place. */
  private travel(step: () => Promise<void>): Promise<void> {
    return holdingKeys(async () => {
      this.isTravelling = true;
      await this.travelNow(step).finally(() => {
        this.isTravelling = false;
      });
    });
  }

  private async travelNow(step: () => Promise<void>): Promise<void> {
    const { caretLine: caret, isInOutline, node } = this.focus;
    const row = node?.row ?? 0;
    await writeAllEdits();
    await step();
    await whenUndoneStepIsShown();
    await this.sync.whenDone();
    const { focus, nodesAsList, tree } = this;
    const isNowhere = focus.isInOutline ? !focus.node : !FocusManager.getFocusedElementId();
    if (focus.node) {
      // Where thousands of lines are selected, the view stays with those that it shows.
      const [first, last] = [focus.selectedNodes[0], focus.selectedNodes.at(-1)];
      const isSelected = ({ row }: EditorTreeNode) => first && last && row >= first.row && row <= last.row;
      if (!this.display?.linesInView().some(isSelected)) this.bringIntoView(focus.node);
    } else if (!isNowhere || this.isDisposed) return;
    // The step was made elsewhere, such as in a search bar that is closed by now.
    else if (node && tree.has(node)) focus.focusOn(node, caret?.start, caret?.end);
    // The line with the caret is gone: the user goes on in the one above. If neither the user nor the step was in here, nobody comes in.
    else if (isInOutline || focus.isInOutline) focus.focusNear(Math.min(row, nodesAsList.length) - 1);
  }
}
