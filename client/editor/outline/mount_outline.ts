import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { FocusId } from "#client/ui/focus/focus_id.ts";
import { copyNote } from "../clipboard/copied_note.ts";
import { readPaste } from "../line/clipboard.ts";
import { renderLine } from "../line/draw_line.ts";
import { DuplicateBadge } from "./badges/duplicate_badge.ts";
import { ReferenceBadges } from "./badges/reference_badges.ts";
import { CollapseToggle } from "./collapse_toggle.ts";
import { dragColumnEdge } from "./column_widths.ts";
import { HierarchyEditorTreeController, type OutlineDisplay } from "./controller.ts";
import { cutLines } from "./cut_lines.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";
import { estimateHeight } from "./estimate_height.ts";
import { lightUp, takeLineToShow } from "./glow.ts";
import { listenToDroppedImages } from "./image_dropping.ts";
import { InsertButton } from "./insert_button.ts";
import { loadPastedLines } from "./line_clipboard.ts";
import { dragLines } from "./line_dragging.ts";
import { LineDrawing } from "./line_drawing.ts";
import { ListPositions } from "./list_positions.ts";
import { LiveLine, type LiveLineOptions } from "./live_line.ts";
import { selectLinesByMouse } from "./mouse_selection.ts";
import type { NotesPort } from "./notes_port.ts";
import { END_OF_LINE } from "./outline_focus.ts";
import { OutlineLayout } from "./outline_layout.ts";
import type { RowSplice } from "./outline_tree.ts";
import { OutlineView } from "./outline_view.ts";
import { type OutlineOnScreen, outlinesOnScreen } from "./outlines_on_screen.ts";
import { listenToPasteMenu } from "./paste_kinds.ts";
import { recallOutline, rememberOutline, type SeenOutline } from "./seen_outlines.ts";
import { handleSelectionKey } from "./selection_keys.ts";
import { StickyLines } from "./sticky_lines.ts";
import { tagSelectedLines } from "./tag_by_paste.ts";

const BADGES =
  ".outline-tag, .outline-references, .outline-hidden-children, .outline-for-later, .outline-portal-menu, .outline-code-menu, .outline-duplicates";

export interface MountOutlineOptions {
  notes: NotesPort;
  /** The Zib whose outline it is. */
  rootId: string;
  /** The element that scrolls; the outline need not be the only thing in it. */
  scroller: HTMLElement;
  focusId: FocusId;
  readOnly?: boolean;
  /** Shows the title and makes it editable. */
  titleElement?: HTMLElement;
  /** Another outline in the same scrolling element is the one to write on in. */
  isPart?: boolean;
  /** A bullet was clicked. */
  openZib?(zibId: string, event: MouseEvent): void;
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
  private readonly layout: OutlineLayout;
  private readonly view: OutlineView;
  private readonly drawing: LineDrawing;
  private readonly listPositions: ListPositions;
  private readonly stickyLines: StickyLines;
  private readonly toggle: CollapseToggle;
  private readonly insertButton = new InsertButton();
  private readonly referenceBadges: ReferenceBadges | undefined;
  private readonly duplicateBadge: DuplicateBadge;
  private readonly onScreen: OutlineOnScreen;
  private readonly listening = new AbortController();
  private readonly stopListening: readonly (() => void)[];
  private seen: SeenOutline | undefined;
  private live: LiveLine | undefined;
  private selected: readonly EditorTreeNode[] = [];
  /** Where the caret goes in the line that gets the focus next, if not to the offsets of the focus. */
  private placeCaret: ((line: LiveLine) => void) | undefined;
  /** Several presses of an arrow key keep the column in which they began. */
  private column: { left: number; node: EditorTreeNode; offset: number | undefined } | undefined;

  constructor(
    readonly element: HTMLElement,
    private readonly options: MountOutlineOptions,
  ) {
    const { notes, rootId, focusId, readOnly, scroller } = options;
    this.controller = new HierarchyEditorTreeController({ notes, rootId, focusId, readOnly });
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
    this.onScreen = { controller: this.controller, view: this.view };
    this.referenceBadges = new ReferenceBadges(this.view, notes, rootId);
    this.duplicateBadge = new DuplicateBadge(this.view, notes);
    this.toggle = new CollapseToggle(this.view, (node, event) => {
      void this.controller.moves.toggleCollapse(node, event.shiftKey).then(() => this.toggle.showAt(node));
    });
    this.controller.display = this;
    focus.moved.addListener(() => this.followFocus());
    texts.edited.addListener((zibId) => this.showEditedText(zibId));
    options.titleElement?.classList.add("outline-title", "linear-editor");
    this.drawTitle();
    this.listen();
    this.stopListening = [
      listenToPasteMenu(this.controller),
      cutLines.changed.addListener(() => this.view.markLines()),
    ];
    // Both are wanted within a frame.
    requestIdleCallback(() => void Promise.all([loadPastedLines(), import("../formulas/formula_popup.tsx")]));
    this.opened = this.open();
    outlinesOnScreen.add(this.onScreen);
  }

  dispose(): void {
    outlinesOnScreen.delete(this.onScreen);
    this.remember();
    this.listening.abort();
    for (const stop of this.stopListening) stop();
    this.referenceBadges?.dispose();
    this.duplicateBadge.follow(undefined);
    this.live?.dispose();
    this.live = undefined;
    this.controller.display = undefined;
    this.controller.dispose();
    this.view.dispose();
  }

  private async open(): Promise<void> {
    const recalled = recallOutline(this.options.rootId).then((seen) => {
      this.seen = seen;
    });
    await this.controller.open(recalled);
    if (!this.options.isPart) void this.returnToSeenPlace();
  }

  /** Unless somebody has a better idea by now. */
  private async returnToSeenPlace(): Promise<void> {
    const { scroller } = this.options;
    const scrollTop = this.seen?.scrollTop ?? 0;
    const isElsewhere = () => scroller.scrollTop > 0 || this.live !== undefined || this.listening.signal.aborted;
    if (scrollTop === 0 || isElsewhere()) return;
    if (scroller.scrollHeight < scrollTop + scroller.clientHeight) await this.controller.grower.whenDone();
    if (!isElsewhere()) scroller.scrollTop = scrollTop;
  }

  private remember(): void {
    const { width, scrollTop } = this.view;
    const heightByNodeId = new Map<string, number>();
    for (const { _id, measuredHeight } of this.controller.nodesAsList) {
      const height = measuredHeight || (this.seen?.width === width && this.seen.heightByNodeId.get(_id));
      if (height) heightByNodeId.set(_id, height);
    }
    rememberOutline(this.options.rootId, { width, scrollTop, heightByNodeId });
  }

  private onLinesInView(): void {
    // The view itself is still being made.
    if (!this.view) return;
    this.stickyLines.update(this.view.isScrolled);
    this.referenceBadges?.updateSoon();
  }

  rowsChanged(splice: RowSplice): void {
    this.layout.splice(splice);
  }

  treeChanged(): void {
    this.listPositions.forget();
    this.view.update();
    this.duplicateBadge.follow(this.live?.node);
    // The line with the caret has come or gone.
    const { focus } = this.controller;
    if (focus.selectedNodes.length === 0 && focus.node !== this.live?.node) this.followFocus();
  }

  redraw(nodes: readonly EditorTreeNode[], hasNewLook = false): void {
    if (nodes.some((node) => node.depth === 0) && this.live?.node.depth !== 0) this.drawTitle();
    if (this.live && nodes.includes(this.live.node)) {
      this.live.takeStoredText();
      this.duplicateBadge.follow(this.live.node);
    }
    this.listPositions.forget();
    const changed = hasNewLook && nodes.some((node) => node.depth === 0) ? this.view.mountedNodes : nodes;
    this.view.redraw(changed, (node) => node === this.live?.node);
  }

  private drawTitle(): void {
    const { titleElement, rootId } = this.options;
    if (titleElement) renderLine(titleElement, this.controller.texts.richTextOf(rootId));
  }

  private showEditedText(zibId: string): void {
    const nodes = this.controller.tree.nodesOf(zibId);
    if (this.live?.node.zibId === zibId) this.live.takeText();
    this.redraw(nodes);
  }

  private followFocus(): void {
    const { focus } = this.controller;
    const selected = focus.selectedNodes;
    const node = selected.length > 0 ? undefined : focus.node;
    const before = this.live;
    if (node !== before?.node) {
      this.live = node && this.goLive(node);
      this.duplicateBadge.follow(this.controller.readOnly ? undefined : node);
    }
    if (this.live) this.showCaret(this.live);
    // The new line has taken the native focus by now: keyboards on screen stay open.
    if (before && before !== this.live) {
      before.dispose();
      this.redraw([before.node]);
    }
    if (selected.length > 0) {
      getSelection()?.removeAllRanges();
      this.element.focus({ preventScroll: true });
      this.view.scrollTo(focus.props?.selectedRangeReversed ? selected[0] : selected.at(-1)!);
    }
    this.showSelected(selected);
  }

  scrollTo(node: EditorTreeNode): void {
    this.view.scrollTo(node);
  }

  nodeAt(element: EventTarget | null): EditorTreeNode | undefined {
    return this.view.nodeAt(element);
  }

  textElementOf(node: EditorTreeNode): HTMLElement | undefined {
    return node.depth === 0 ? this.options.titleElement : this.view.lineOf(node)?.text;
  }

  private goLive(node: EditorTreeNode): LiveLine | undefined {
    const element = node.depth === 0 ? this.options.titleElement : this.view.keep(node)?.text;
    const leave: LiveLineOptions["leave"] = (direction, left) => this.leaveLine(node, direction, left);
    const placeholder = node.depth === 0 ? translate("Untitled") : "";
    const live = element && new LiveLine(node, this.controller, { element, placeholder, leave });
    this.insertButton.showAt(this.view.lineOf(node), this.controller.readOnly ? undefined : live?.editor);
    return live;
  }

  private showCaret(line: LiveLine): void {
    const { placeCaret } = this;
    this.placeCaret = undefined;
    if (placeCaret) {
      // A column can only be found in what is in view.
      this.bringIntoView(line.node);
      placeCaret(line);
      return;
    }
    const { anchor = END_OF_LINE, focus = anchor } = this.controller.focus.props ?? {};
    // The browser lays the page out for the focus. Scrolling first would make it do so twice.
    line.editor.focus({ anchor, focus });
    this.bringIntoView(line.node);
  }

  private bringIntoView(node: EditorTreeNode): void {
    if (node.depth === 0) return;
    const isJump = takeLineToShow(node);
    this.view.scrollTo(node, isJump);
    if (isJump) lightUp(this.view.lineOf(node)!.element);
  }

  private showSelected(selected: readonly EditorTreeNode[]): void {
    const before = this.selected;
    this.selected = selected;
    if (before.length > 0 || selected.length > 0) this.view.showSelected(selected);
  }

  private leaveLine(node: EditorTreeNode, direction: "up" | "down" | "left" | "right", left: number): boolean {
    const { focus } = this.controller;
    const isForward = direction === "down" || direction === "right";
    const next = focus.nextLine(node, isForward ? 1 : -1);
    if (!next || (next.depth === 0 && !this.options.titleElement)) return false;
    if (direction === "left" || direction === "right") {
      focus.focusOn(next, direction === "right" ? 0 : END_OF_LINE);
      return true;
    }
    const offsetOf = (line: LiveLine | undefined) => line?.editor.core.selectionOffsets()?.focus;
    const isSameRun = this.column?.node === node && this.column.offset === offsetOf(this.live);
    const column = isSameRun ? this.column!.left : left;
    this.placeCaret = (line) => line.editor.focusVisualLine(isForward ? "first" : "last", column);
    focus.focusOn(next);
    this.column = { left: column, node: next, offset: offsetOf(this.live) };
    return true;
  }

  private listen(): void {
    const { element, listening } = this;
    const { signal } = listening;
    element.tabIndex = -1;
    element.addEventListener("pointerdown", (event) => this.onPointerDown(event), { signal });
    element.addEventListener("click", (event) => this.onClick(event), { signal });
    element.addEventListener("contextmenu", (event) => this.onContextMenu(event), { signal });
    element.addEventListener("pointerover", (event) => this.toggle.showAt(this.view.nodeAt(event.target)), { signal });
    element.addEventListener("pointerleave", () => this.toggle.showAt(undefined), { signal });
    const { scroller, isPart } = this.options;
    if (!isPart) scroller.addEventListener("pointerdown", (event) => this.onPointerDownAround(event), { signal });
    element.addEventListener("keydown", (event) => this.onKeyDown(event), { signal });
    element.addEventListener("copy", (event) => this.onCopy(event, false), { signal });
    element.addEventListener("cut", (event) => this.onCopy(event, true), { signal });
    element.addEventListener("paste", (event) => this.onPaste(event), { signal });
    listenToDroppedImages(this.controller, this.view, signal);
    const { titleElement } = this.options;
    titleElement?.addEventListener("pointerdown", () => this.goLiveUnderPointer(this.controller.tree.root), { signal });
  }

  private onPointerDown(event: PointerEvent): void {
    if (event.button !== 0 || !(event.target instanceof Element)) return;
    const { controller, view } = this;
    const node = view.nodeAt(event.target);
    if (!node) return;
    const isText = event.target.closest(".outline-text") !== null;
    if (event.shiftKey && controller.focus.isInOutline && node !== this.live?.node) {
      event.preventDefault();
      controller.selection.expandTo(node);
    } else if (event.target.closest(".outline-column-grip")) {
      dragColumnEdge(event, node, controller, view);
    } else if (event.target.closest(".outline-bullet")) {
      // The caret stays where it is.
      event.preventDefault();
      dragLines(event, node, controller, view);
    } else {
      if (isText) this.goLiveUnderPointer(node);
      if (event.pointerType === "mouse") selectLinesByMouse(event, isText ? node : undefined, controller, view);
    }
  }

  /** The browser's own click then sets the caret. */
  private goLiveUnderPointer(node: EditorTreeNode): void {
    if (node === this.live?.node) return;
    this.placeCaret = () => {};
    this.controller.focus.focusOn(node);
    this.placeCaret = undefined;
  }

  private onClick(event: MouseEvent): void {
    const node = this.view.nodeAt(event.target);
    if (!node || !(event.target instanceof Element)) return;
    const badge = event.target.closest<HTMLElement>(BADGES);
    if (badge) void this.openBadge(badge, node);
    if (event.target.closest(".outline-portal-origin")) this.openOrigin(node, event);
    if (event.target.closest(".card-delimiter, .is-answered-below > .outline-text"))
      void this.openCardMenu(node, event);
    if (!event.target.closest(".outline-bullet")) return;
    const { notes, texts, writes, readOnly } = this.controller;
    const isTodo = notes.look(node.zibId, node.portalId).todo !== undefined;
    if (!isTodo) this.options.openZib?.(node.zibId, event);
    if (!isTodo || readOnly) return;
    texts.endTyping();
    void writes.add("toggleTodo", () => notes.toggleTodo(node.zibId));
  }

  private onContextMenu(event: MouseEvent): void {
    if (!(event.target instanceof Element) || !event.target.closest(".reference")) return;
    event.preventDefault();
    void import("./reference_menu.ts").then(({ openReferenceMenu }) => openReferenceMenu(event, this.controller));
  }

  /** The place from which a portal shows something. */
  private openOrigin({ childrenNodes: [first] }: EditorTreeNode, event: MouseEvent): void {
    const origin = first && this.controller.notes.parentOf(first.zibId);
    if (origin) this.options.openZib?.(origin, event);
  }

  private async openCardMenu(node: EditorTreeNode, event: MouseEvent): Promise<void> {
    const { isOnArrowBehind, showCardMenu } = await import("./badges/card_arrow.ts");
    const target = event.target as Element;
    const isArrow = target.closest(".card-delimiter") !== null || isOnArrowBehind(target, event);
    if (isArrow) showCardMenu(this.controller, node, { x: event.clientX, y: event.clientY });
  }

  private async openBadge(badge: HTMLElement, node: EditorTreeNode): Promise<void> {
    if (badge.classList.contains("outline-code-menu")) {
      const { showCodeMenu } = await import("./badges/code_menu.ts");
      showCodeMenu(this.controller, node, badge);
      return;
    }
    const { finishEditing, offerMerge, showHiddenChildren, showPortalMenu, showReferences, showTag } = await import(
      "./badges/badge_actions.tsx"
    );
    if (badge.classList.contains("outline-tag")) showTag(this.controller, node, badge);
    else if (badge.classList.contains("outline-duplicates")) offerMerge(this.controller, node, badge);
    else if (badge.classList.contains("outline-portal-menu")) showPortalMenu(this.controller, node, badge);
    else if (badge.classList.contains("outline-for-later")) await finishEditing(this.controller, node);
    else if (badge.classList.contains("outline-references")) await showReferences(this.controller, node, badge);
    else showHiddenChildren(this.controller, node, badge);
  }

  /** Beside the column a press selects lines; below the last line a click goes on writing. */
  private onPointerDownAround(event: PointerEvent): void {
    const { scroller } = this.options;
    const isAround = event.target instanceof Element && event.target.contains(this.element);
    const isOnScrollBar = event.offsetX > scroller.clientWidth && event.target === scroller;
    if (event.button !== 0 || event.pointerType !== "mouse" || !isAround || isOnScrollBar) return;
    event.preventDefault();
    const isBelow = event.clientY > this.element.getBoundingClientRect().top + this.layout.totalHeight;
    const isBelowOther = [...scroller.querySelectorAll(".outline")].some(
      (other) => other !== this.element && other.getBoundingClientRect().top < event.clientY,
    );
    if (!isBelow) selectLinesByMouse(event, undefined, this.controller, this.view);
    else if (!this.controller.readOnly && !isBelowOther) this.controller.edits.openLineAtEdge("last");
  }

  private onCopy(event: ClipboardEvent, isCut: boolean): void {
    const { focus, texts } = this.controller;
    const selected = focus.selectedNodes;
    if (!event.clipboardData) return;
    if (selected.length > 0 || (focus.node && !isCut)) event.preventDefault();
    if (selected.length === 0) {
      if (focus.node && !isCut)
        copyNote(focus.node.zibId, richTextToString(texts.richTextOf(focus.node.zibId)), event.clipboardData);
      return;
    }
    this.controller.clipboard.copy(selected, event.clipboardData, isCut && !this.controller.readOnly);
  }

  private onPaste(event: ClipboardEvent): void {
    const { clipboardData: data } = event;
    // The event comes from where the browser's selection was left. Whole lines are selected while the outline has the focus.
    if (document.activeElement !== this.element || !data || this.controller.readOnly) return;
    event.preventDefault();
    const paste = readPaste(data);
    if (!tagSelectedLines(this.controller, paste)) this.controller.clipboard.paste(paste);
  }

  /** While whole lines are selected, the outline itself has the native focus. */
  private onKeyDown(event: KeyboardEvent): void {
    if (event.target === this.element && handleSelectionKey(event, this.controller)) event.preventDefault();
  }
}
