import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { isArticleKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { Env } from "#libs/shared/env.ts";
import { copiedNoteId, copyZib } from "../clipboard/copied_note.ts";
import { readPaste } from "../line/input/clipboard.ts";
import { emptyLineHint } from "../line/input/typed_signs.ts";
import type { VisualLine } from "../line/items/linear_editor.ts";
import type { LineEditor, TextRow } from "../line/line_editor.ts";
import { renderLine } from "../line/view/draw_line.ts";
import { clickBadge } from "./badges/badge_clicks.ts";
import { HoveredPortal } from "./badges/hovered_portal.ts";
import { MountedAdditions } from "./badges/mounted_additions.ts";
import { type ControllerOptions, HierarchyEditorTreeController, type OutlineDisplay } from "./controller.ts";
import { CaretMoves } from "./keyboard/caret_moves.ts";
import { LiveLine } from "./keyboard/live_line.ts";
import { handleSelectionKey } from "./keyboard/selection_keys.ts";
import { whenTypingPauses } from "./keyboard/typing_pause.ts";
import { type OutlineOnScreen, outlinesOnScreen, setActiveHierarchyEditorTree } from "./outlines_on_screen.ts";
import { listenToDrops } from "./pasting/dropping.ts";
import { isImagePaste, pasteImagesBehindSelection } from "./pasting/image_paste.ts";
import { loadPastedLines } from "./pasting/line_clipboard.ts";
import { listenToPasteMenu } from "./pasting/paste_kinds.ts";
import { waitingCut } from "./pasting/waiting_cut.ts";
import { LinePresses } from "./pointer/line_presses.ts";
import { timed } from "./timing.ts";
import { EditorNodeType, type EditorTreeNode } from "./tree/editor_tree_node.ts";
import { ListPositions } from "./tree/list_positions.ts";
import type { RowSplice } from "./tree/outline_tree.ts";
import { CollapseToggle } from "./view/collapse_toggle.ts";
import { estimateHeight } from "./view/estimate_height.ts";
import { lightUp, takeLineToShow } from "./view/glow.ts";
import { InsertButton } from "./view/insert_button.ts";
import { LineDrawing } from "./view/line_drawing.ts";
import { MountedBlocks } from "./view/mounted_blocks.ts";
import { OutlineLayout } from "./view/outline_layout.ts";
import { OutlineView, type PlaceInOutline } from "./view/outline_view.ts";
import { recallOutline, rememberOutline, type SeenOutline } from "./view/seen_outlines.ts";
import { StickyLines } from "./view/sticky_lines.ts";

/** The caret waits for that, too. A busy computer needs some seconds. */
const LONGEST_DRAWING_MS = 5000;

export interface MountOutlineOptions extends ControllerOptions {
  /** The element that scrolls; the outline need not be the only thing in it. */
  scroller: HTMLElement;
  /** Shows the title and makes it editable. */
  titleElement?: HTMLElement;
  /** Where somebody reads on. Without it the outline opens at its top. */
  place?: PlaceInOutline;
  /** Another outline in the same scrolling element is the one to write on in. */
  isPart?: boolean;
  /** Without a title: no line is left that could hold the caret. */
  onEmptied?(): void;
  /** An arrow key leads out of the first line (-1) or the last one (1). Answers whether there is a place for the caret. */
  onLeave?(direction: 1 | -1, left: number): boolean;
  /** A bullet was clicked. */
  openZib?(zibId: string, event: MouseEvent): void;
  /** So does a click on the box of a to-do, which nobody can tick there. */
  opensTodos?: boolean;
  onTreeChanged?(root: EditorTreeNode): void;
}

/** Shows the outline of a Zib in an element and makes it editable. Everything that can be done with it is in `controller`. */
export function mountOutline(element: HTMLElement, options: MountOutlineOptions): MountedOutline {
  return new MountedOutline(element, options);
}

/** Puts the outline on screen and follows the focus: the line that holds the caret is live, all others are plain elements. */
export class MountedOutline implements OutlineDisplay {
  readonly controller: HierarchyEditorTreeController;
  /** Resolves when the first lines are there. */
  readonly opened: Promise<void>;
  readonly placed: Promise<void>;
  private returning: Promise<void> | undefined;
  private readonly layout: OutlineLayout;
  private readonly view: OutlineView;
  private readonly drawing: LineDrawing;
  private readonly listPositions: ListPositions;
  private readonly stickyLines: StickyLines;
  private readonly toggle: CollapseToggle;
  private readonly insertButton = new InsertButton();
  private readonly additions: MountedAdditions;
  private readonly blocks: MountedBlocks;
  private readonly onScreen: OutlineOnScreen;
  private readonly caretMoves: CaretMoves;
  private readonly listening = new AbortController();
  private readonly stopListening: readonly (() => void)[];
  private seen: SeenOutline | undefined;
  private live: LiveLine | undefined;
  /** Where the caret or the selection stood last: a node that has left the tree knows no row. */
  private focusRow = 0;
  private selected: readonly EditorTreeNode[] = [];
  /** Where the caret goes in the line that gets the focus next, if not to the offsets of the focus. */
  private placeCaret: ((editor: LineEditor) => void) | undefined;

  constructor(
    readonly element: HTMLElement,
    private readonly options: MountOutlineOptions,
  ) {
    const { notes, readOnly, scroller } = options;
    this.controller = new HierarchyEditorTreeController(options);
    element.classList.toggle("is-read-only", readOnly === true);
    element.dataset.knowledgeBase = notes.knowledgeBaseId;
    const { texts, tree, focus } = this.controller;
    let width = element.clientWidth;
    this.layout = new OutlineLayout((node) => {
      const seen = this.seen?.width === width ? this.seen.heightByNodeId.get(node._id) : undefined;
      return seen ?? estimateHeight(node, texts.textOf(node.zibId), width);
    });
    this.layout.splice({ row: 0, removed: 0, inserted: tree.nodesAsList });
    this.listPositions = new ListPositions(notes);
    this.drawing = new LineDrawing({
      notes,
      texts,
      listPositions: this.listPositions,
      proposals: this.controller.proposals,
      nodeAfter: (node) => tree.nodesAsList[node.row + 1],
    });
    this.stickyLines = new StickyLines({
      scroller,
      texts,
      nodeAt: (y) => this.view.nodeInView(y),
      open: (node) => focus.focusOn(node),
    });
    this.view = new OutlineView({
      element,
      scroller,
      tree,
      layout: this.layout,
      drawing: this.drawing,
      widthChanged: (newWidth) => {
        width = newWidth;
        this.layout.estimateAgain(tree.nodesAsList);
      },
      header: this.stickyLines.element,
      updated: () => this.onLinesInView(),
    });
    this.onScreen = { controller: this.controller, view: this.view, signal: this.listening.signal };
    this.caretMoves = new CaretMoves(this.onScreen, {
      hasTitle: options.titleElement !== undefined,
      goLive: (node, row, left) => this.focusInColumn(node, row, left),
      enterBlock: (node, direction, left) =>
        this.blocks.blockOf(node)?.enter(direction > 0 ? "above" : "below", left) === true,
      leave: (direction, left) => options.onLeave?.(direction, left) === true,
    });
    this.blocks = new MountedBlocks(this.onScreen, (node, direction, left) =>
      this.caretMoves.moveFocusVertical(node, direction, left),
    );
    this.additions = new MountedAdditions(this.onScreen);
    const isFolded = ({ zibId, portalId }: EditorTreeNode) => this.controller.notes.isFolded(zibId, portalId);
    this.toggle = new CollapseToggle(this.view, isFolded, (node, event) => {
      void this.controller.moves.toggleCollapse([node], event.shiftKey);
    });
    this.controller.display = this;
    focus.moved.addListener(() => this.followFocus());
    texts.edited.addListener((zibId) => this.showEditedText(zibId));
    options.titleElement?.classList.add("outline-title", "linear-editor");
    this.drawTitle();
    this.listen();
    this.stopListening = [
      listenToPasteMenu(this.controller),
      waitingCut.changed.addListener(() => this.view.markLines()),
    ];
    // Both are wanted within a frame.
    requestIdleCallback(() => void Promise.all([loadPastedLines(), import("../formulas/formula_popup.tsx")]));
    requestIdleCallback(async () => (await import("./pasting/stored_cut.ts")).keepWaitingCut());
    this.opened = this.open();
    this.placed = this.opened.then(() => this.returning);
    outlinesOnScreen.add(this.onScreen);
  }

  dispose(): void {
    outlinesOnScreen.delete(this.onScreen);
    this.remember();
    this.listening.abort();
    for (const stop of this.stopListening) stop();
    this.live?.dispose();
    this.live = undefined;
    this.controller.display = undefined;
    this.controller.dispose();
    this.view.dispose();
  }

  private async open(): Promise<void> {
    const { place, rootId } = this.options;
    const recalled = recallOutline(rootId).then((seen) => {
      this.seen = seen;
      return !place?.scrollTop;
    });
    this.element.ariaBusy = "true";
    await timed("opening", () => this.controller.open(recalled)).finally(() =>
      this.element.removeAttribute("aria-busy"),
    );
    if (place?.scrollTop) this.returning = this.returnTo(place);
  }

  /** Unless somebody has a better idea by now. */
  private async returnTo(place: PlaceInOutline): Promise<void> {
    const { focus, grower } = this.controller;
    const isElsewhere = () => this.options.scroller.scrollTop > 0 || focus.isInOutline || this.listening.signal.aborted;
    if (isElsewhere()) return;
    grower.growUntil(() => this.view.canShowPlace(place));
    if (!this.view.canShowPlace(place)) await grower.whenDone();
    if (!isElsewhere()) await this.showPlaceAmongBlocks(place);
  }

  /** Tables are not as high as they were taken to be, so the place is shown again once they have drawn themselves. */
  private async showPlaceAmongBlocks(place: PlaceInOutline): Promise<void> {
    const acted = new AbortController();
    const { signal } = acted;
    for (const type of ["wheel", "touchmove", "pointerdown", "keydown"])
      window.addEventListener(type, () => acted.abort(), { capture: true, passive: true, signal });
    let isMoved = true;
    while (isMoved && !signal.aborted && !this.listening.signal.aborted) {
      this.view.showPlace(place);
      const isOver = sleep(LONGEST_DRAWING_MS, signal).catch(() => {});
      isMoved = (await Promise.race([this.blocks.whenDrawn(), isOver])) === true;
    }
    acted.abort();
  }

  get place(): PlaceInOutline {
    return this.view.place;
  }

  showPlace(place: PlaceInOutline): void {
    this.view.showPlace(place);
  }

  private remember(): void {
    const { width } = this.view;
    const heightByNodeId = new Map<string, number>();
    for (const { _id, measuredHeight } of this.controller.nodesAsList) {
      const height = measuredHeight || (this.seen?.width === width && this.seen.heightByNodeId.get(_id));
      if (height) heightByNodeId.set(_id, height);
    }
    rememberOutline(this.options.rootId, { width, heightByNodeId });
  }

  private onLinesInView(): void {
    this.stickyLines.update(this.view.isScrolled);
    this.blocks.update();
    this.additions.update();
  }

  rowsChanged(splice: RowSplice): void {
    this.layout.splice(splice);
  }

  treeChanged(): void {
    this.options.onTreeChanged?.(this.controller.tree.root);
    this.listPositions.forget();
    this.view.updateAfterEdit();
    this.toggle.update();
    this.readLine(this.live?.node);
    // The line with the caret has come or gone, or selected ones have.
    const { focus } = this.controller;
    const selected = focus.selectedNodes;
    const isFocused = (node: EditorTreeNode) =>
      focus.focusedZibId === node.zibId && focus.focusedPortalId === node.portalId;
    const left = this.live?.node ?? (selected.length === 0 ? this.selected.find(isFocused) : undefined);
    if (selected.length > 0 && this.selected.length > 0) this.showSelected(selected);
    else if (selected.length > 0 || this.selected.length > 0 || focus.node !== this.live?.node) this.followFocus();
    if (!focus.node && !left && selected.length === 0) this.showInBlock(focus.focusedZibId);
    // Its line was deleted, moved or closed away elsewhere. Undo says by itself where to go on.
    const isLost = left && !this.live && isFocused(left);
    const hasKeys = document.activeElement === document.body || document.activeElement === this.element;
    if (isLost && hasKeys && !this.controller.isTravelling) this.goOnNear(left, this.focusRow - 1);
    this.focusRow = focus.node?.row ?? 0;
  }

  /** Whoever is writing has not seen yet that another window has taken the line away. */
  private goOnNear(lost: EditorTreeNode, row: number): void {
    const { focus, sync, texts } = this.controller;
    if (!sync.isFromElsewhere) {
      focus.focusNear(row);
      return;
    }
    const goOn = () => {
      const isStillLost = focus.focusedZibId === lost.zibId && !focus.node;
      if (isStillLost && !this.listening.signal.aborted) focus.focusNear(row);
    };
    if (!texts.hasUnwritten(lost.zibId)) {
      whenTypingPauses(goOn);
      return;
    }
    // Its last words bring it back, and the next ones belong behind them.
    void holdingKeys(async () => {
      await texts.flush(lost.zibId).catch(() => {});
      await sync.whenDone();
      goOn();
    });
  }

  redraw(nodes: readonly EditorTreeNode[], hasNewLook = false): void {
    if (nodes.some((node) => node.depth === 0) && this.live?.node.depth !== 0) this.drawTitle();
    if (this.live && nodes.includes(this.live.node)) {
      this.live.takeStoredText();
      this.live.showPlaceholder();
      this.readLine(this.live.node);
    }
    if (hasNewLook) this.listPositions.forget();
    const changed = hasNewLook && nodes.some((node) => node.depth === 0) ? this.view.mountedNodes : nodes;
    this.view.redraw(changed, (node) => node === this.live?.node);
    this.toggle.update();
  }

  /** The badges at the line with the caret offer edits. */
  private readLine(node: EditorTreeNode | undefined): void {
    this.additions.follow(this.controller.readOnly ? undefined : node);
  }

  private drawTitle(): void {
    const { titleElement, rootId } = this.options;
    if (!titleElement) return;
    const title = this.controller.texts.richTextOf(rootId);
    renderLine(titleElement, title);
    titleElement.dataset.placeholder = translate("Untitled");
    // A document that is still being read has no title yet.
    titleElement.toggleAttribute("data-empty", title.length === 0 && this.controller.notes.exists(rootId));
  }

  private showEditedText(zibId: string): void {
    const nodes = this.controller.tree.nodesOf(zibId);
    if (this.live?.node.zibId === zibId) this.live.takeText();
    this.redraw(nodes);
  }

  private followFocus(): void {
    const { focus, selection } = this.controller;
    const selected = focus.selectedNodes;
    const block = focus.isInBlock ? focus.node : undefined;
    const node = selected.length > 0 || block ? undefined : focus.node;
    if (node && node.nodeType !== EditorNodeType.ZIB) {
      // A portal has no text of its own: what is typed into its heading would be seen nowhere.
      selection.select([node]);
      return;
    }
    const before = this.live;
    if (block) this.view.keep(block);
    else if (!focus.node && selected.length === 0) this.showInBlock(focus.focusedZibId);
    if (focus.isInOutline && !focus.isInInnerOutline) setActiveHierarchyEditorTree(this.onScreen);
    this.focusRow = focus.node?.row ?? this.focusRow;
    if (node?.depth === 0 && !this.options.titleElement) this.options.onEmptied?.();
    if (node !== before?.node) {
      this.live = node && this.goLive(node);
      this.readLine(node);
    }
    // Its hint would end in the frame of the new line, and the browser draw another one for that.
    if (before && before !== this.live) delete before.editor.element.dataset.empty;
    if (this.live) this.showCaret(this.live);
    // The new line has taken the native focus by now: keyboards on screen stay open.
    if (before && before !== this.live) {
      before.dispose();
      this.redraw([before.node]);
    }
    if (selected.length > 0) {
      getSelection()?.removeAllRanges();
      this.element.focus({ preventScroll: true });
    }
    this.showSelected(selected);
  }

  /** A note that is no line may be a cell of a table, to which a reference or a search has led. */
  private showInBlock(zibId: string | undefined): void {
    const { notes, tree } = this.controller;
    if (zibId === undefined || !notes.exists(zibId)) return;
    for (let id = notes.parentOf(zibId); id !== undefined; id = notes.parentOf(id)) {
      const [block] = tree.nodesOf(id).filter(({ nodeType }) => nodeType === EditorNodeType.TABLE);
      if (!block) continue;
      this.view.keep(block);
      this.view.scrollTo(block);
      this.blocks.show(block, zibId);
      return;
    }
  }

  scrollTo(node: EditorTreeNode, zibId = node.zibId, part = () => this.caretIn(node)): void {
    const block = this.blocks.blockOf(node);
    if (block && zibId !== node.zibId) block.reveal(zibId);
    else this.view.scrollTo(node, { part });
  }

  private caretIn(node: EditorTreeNode): DOMRect | undefined {
    const block = this.blocks.blockOf(node);
    if (block) return block.focusedPart();
    const isThere = this.live?.node === node;
    return isThere ? this.live?.editor.view.getAccurateNativeSelectionBoundingRect("focus") : undefined;
  }

  linesInView(): EditorTreeNode[] {
    return this.view.linesInView();
  }

  nodeAt(element: EventTarget | null): EditorTreeNode | undefined {
    return this.view.nodeAt(element);
  }

  textElementOf(node: EditorTreeNode, zibId = node.zibId): HTMLElement | undefined {
    if (zibId !== node.zibId) return this.blocks.blockOf(node)?.textElementOf(zibId);
    return node.depth === 0 ? this.options.titleElement : this.view.lineOf(node)?.text;
  }

  private goLive(node: EditorTreeNode): LiveLine | undefined {
    const element = node.depth === 0 ? this.options.titleElement : this.view.keep(node)?.text;
    const placeholder = () => (node.depth === 0 ? translate("Untitled") : this.hintFor(node));
    const live = element && new LiveLine(node, this.controller, { element, placeholder, caretMoves: this.caretMoves });
    this.view.lineOf(node)?.row.classList.remove("is-blank");
    const { isRootLine, readOnly } = this.controller;
    // On phones the bar above the keyboard has the commands.
    const hasButton = !readOnly && !isRootLine && !Env.mobile.mode.isPhone;
    this.insertButton.showAt(this.view.lineOf(node), hasButton ? live?.editor : undefined);
    return live;
  }

  private hintFor({ parentNode, zibId, portalId }: EditorTreeNode): string {
    const { notes, readOnly } = this.controller;
    const { isCardItem, isCode, isDivider } = notes.look(zibId, portalId);
    if (readOnly || isCode || isDivider) return "";
    if (parentNode && notes.isFolder(parentNode.zibId)) return translate("Name the new document");
    return isCardItem ? translate("Type the answer") : emptyLineHint();
  }

  private showCaret(line: LiveLine): void {
    const { placeCaret } = this;
    this.placeCaret = undefined;
    // Long code scrolls in its own place.
    const isCode = this.controller.notes.isCode(line.node.zibId);
    if (placeCaret) {
      placeCaret(line.editor);
      if (isCode) line.editor.scrollIfFocusPointCovered();
      return;
    }
    const { anchor = END_OF_TEXT, focus = anchor } = this.controller.focus.props ?? {};
    // The browser lays the page out for the focus. Scrolling first would make it do so twice.
    line.editor.focus({ anchor, focus });
    if (isCode) line.editor.scrollIfFocusPointCovered();
    this.bringIntoView(line.node);
    if (document.activeElement !== line.editor.element) this.showCaretBehindDialog(line);
  }

  /** Nothing can take the focus until a dialog that has just been answered is gone. */
  private showCaretBehindDialog(line: LiveLine, frames = 10): void {
    requestAnimationFrame(() => {
      if (this.live !== line || frames === 0) return;
      if (this.element.closest("[inert]")) this.showCaretBehindDialog(line, frames - 1);
      else line.editor.focus();
    });
  }

  private bringIntoView(node: EditorTreeNode, part: () => VisualLine | undefined = () => this.caretIn(node)): void {
    if (node.depth === 0) {
      this.options.titleElement?.scrollIntoView({ block: "nearest" });
      return;
    }
    const isJump = takeLineToShow(node);
    this.view.scrollTo(node, { toMiddle: isJump, part });
    if (isJump) lightUp(this.view.lineOf(node)!.element);
  }

  private showSelected(selected: readonly EditorTreeNode[]): void {
    const before = this.selected;
    this.selected = selected;
    if (before.length > 0 || selected.length > 0) this.view.showSelected(selected);
  }

  private focusInColumn(node: EditorTreeNode, row: TextRow, left: number): void {
    this.placeCaret = (editor) => {
      // A column can only be found in what is in view.
      this.bringIntoView(node, () => editor.placeOfRow(row));
      editor.focusVisualLine(row, left);
    };
    this.controller.focus.focusOn(node);
  }

  private listen(): void {
    const { element, listening } = this;
    const { signal } = listening;
    element.tabIndex = -1;
    new LinePresses(this.onScreen, {
      isPart: this.options.isPart,
      goLiveUnderPointer: (node) => this.goLiveUnderPointer(node),
    });
    element.addEventListener("click", (event) => this.onClick(event), { signal });
    element.addEventListener("contextmenu", (event) => this.onContextMenu(event), { signal, capture: true });
    const hoveredPortal = new HoveredPortal(this.view);
    const pointAt = (node: EditorTreeNode | undefined) => {
      this.toggle.showAt(node);
      hoveredPortal.follow(node);
    };
    element.addEventListener("pointerover", (event) => pointAt(this.view.nodeAt(event.target)), { signal });
    // A finger leaves with every tap, and could never reach what its tap has shown.
    element.addEventListener("pointerleave", ({ pointerType }) => pointerType !== "touch" && pointAt(undefined), {
      signal,
    });
    // Nobody disposes of an outline whose window is closed.
    window.addEventListener("blur", () => this.controller.onChangeRootZib(), { signal });
    element.addEventListener("keydown", (event) => this.onKeyDown(event), { signal });
    // Without a selection of text the browser sends these to the page.
    document.addEventListener("copy", (event) => this.onCopy(event, false), { signal });
    document.addEventListener("cut", (event) => this.onCopy(event, true), { signal });
    document.addEventListener("paste", (event) => this.onPaste(event), { signal });
    listenToDrops(this.controller, this.view, signal);
    const { titleElement } = this.options;
    titleElement?.addEventListener("pointerdown", () => this.goLiveUnderPointer(this.controller.tree.root), { signal });
  }

  /** The browser's own click then sets the caret. */
  private goLiveUnderPointer(node: EditorTreeNode): void {
    if (node !== this.live?.node) this.focusWith(node, () => {});
  }

  focusOutOfView(node: EditorTreeNode): void {
    this.focusWith(node, (editor) => {
      editor.focus();
      // The browser follows what it types by itself, and so not the first letter of a line.
      editor.element.addEventListener("beforeinput", () => this.bringIntoView(node), { once: true });
    });
  }

  private focusWith(node: EditorTreeNode, placeCaret: (editor: LineEditor) => void): void {
    this.placeCaret = placeCaret;
    this.controller.focus.focusOn(node);
    this.placeCaret = undefined;
  }

  private onClick(event: MouseEvent): void {
    const node = this.view.nodeAt(event.target);
    if (!node || !(event.target instanceof Element)) return;
    void clickBadge(event, node, this.controller, this.options.openZib);
    if (!event.target.closest(".outline-bullet")) return;
    const { focus, notes, texts, writes, readOnly } = this.controller;
    if (this.options.opensTodos || notes.look(node.zibId, node.portalId).todo === undefined) {
      // The caret goes along into the title.
      focus.focusOn(node);
      this.options.openZib?.(node.zibId, event);
    } else if (!readOnly) {
      texts.endTyping();
      void writes.addAtOnce("toggleTodo", () => notes.toggleTodo(node.zibId));
    }
  }

  private onContextMenu(event: PointerEvent): void {
    if (!(event.target instanceof Element)) return;
    // The lines of a cell are an outline within a table.
    if (this.element.contains(event.target.closest(".outline-block"))) return;
    const pressed = this.view.nodeAt(event.target);
    // A finger that rests on them takes hold of them.
    if (pressed && event.pointerType !== "touch" && this.controller.focus.isSelected(pressed)) {
      event.preventDefault();
      void import("./pointer/selected_lines_menu.ts").then(({ openSelectedLinesMenu }) =>
        openSelectedLinesMenu(event, this.controller),
      );
      return;
    }
    // Its editor has the menu of an image.
    const withImage = event.target.closest(".line-image") && this.view.nodeAt(event.target);
    if (withImage) this.goLiveUnderPointer(withImage);
    if (!event.target.closest(".reference")) return;
    event.preventDefault();
    void import("./pointer/reference_menu.ts").then(({ openReferenceMenu }) =>
      openReferenceMenu(event, this.controller),
    );
  }

  private onCopy(event: ClipboardEvent, isCut: boolean): void {
    const { focus, notes, texts } = this.controller;
    const { node } = focus;
    if (
      !event.clipboardData ||
      event.defaultPrevented ||
      focus.isInBlock ||
      !this.element.contains(document.activeElement)
    )
      return;
    let selected = focus.selectedNodes;
    if (selected.length === 0) {
      if (!node || isCut) return;
      if (!isArticleKnowledgeBase(notes.knowledgeBaseId)) {
        event.preventDefault();
        const text = richTextToString(texts.richTextOf(node.zibId), { pinsAsSeen: true });
        copyZib(node.zibId, text, event.clipboardData);
        return;
      }
      // No reference could lead to a line of a shared document.
      selected = [node];
    }
    event.preventDefault();
    const [first, ...others] = selected.filter((node) => !this.controller.edits.isEmpty(node));
    const block = others.length === 0 && !isCut ? this.blocks.blockOf(first) : undefined;
    const isMove = isCut && !this.controller.readOnly;
    this.controller.clipboard.copy(selected, event.clipboardData, isMove, (data) => block?.copy(data));
  }

  private onPaste(event: ClipboardEvent): void {
    const { clipboardData: data } = event;
    // The event comes from where the browser's selection was left. Whole lines are selected while the outline has the focus.
    if (document.activeElement !== this.element || !data || this.controller.readOnly) return;
    event.preventDefault();
    const paste = readPaste(data);
    if (isImagePaste(paste)) pasteImagesBehindSelection(this.controller, paste);
    else if (copiedNoteId(paste))
      void import("./pasting/pasted_notes.ts").then((notes) => notes.pasteNoteOntoLines(paste, this.controller));
    else this.controller.clipboard.paste(paste);
  }

  /** While whole lines are selected, the outline itself has the native focus. */
  private onKeyDown(event: KeyboardEvent): void {
    if (event.target === this.element && handleSelectionKey(event, this.controller)) event.preventDefault();
  }
}
