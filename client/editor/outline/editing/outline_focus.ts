import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import {
  FocusContext,
  type FocusId,
  type FocusProps,
  FocusPropsType,
  type FocusStep,
} from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { richTextToLinearEditorText } from "../../line/items/conversion.ts";
import type { LinearItem } from "../../line/items/items.ts";
import { endOfText, pointToOffset } from "../../line/items/points.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import { EditorNodeType, type EditorTreeNode, isNodeWithin } from "../tree/editor_tree_node.ts";
import type { OutlineTree } from "../tree/outline_tree.ts";

/** The line that holds the caret, with the selection as offsets in its items. */
export interface CaretLine {
  node: EditorTreeNode;
  items: readonly LinearItem[];
  start: number;
  end: number;
  length: number;
}

/**
 * Where the caret is, or which lines are selected. The truth is the application's focus: a path that names the line, and
 * what is selected there. Whoever shows the outline follows it.
 */
export class OutlineFocus {
  /** The focus is somewhere else, or something else is selected there, by the will of the program. */
  readonly moved = new EventHub<void>("OutlineFocus.moved");
  /** Of the line that holds the caret, while it is on screen. */
  editor: LineEditor | undefined;
  lastFocusedZib: { portalId: string; zibId: string } | undefined;
  private isDisposed = false;
  /** Thousands of lines may be selected, and every key asks for them. */
  private found: { props: FocusProps; rows: unknown; nodes: readonly EditorTreeNode[] } | undefined;

  constructor(
    public focusId: FocusId,
    private readonly parts: { tree: OutlineTree; texts: TypedTexts },
  ) {
    FocusManager.immediatelyNotifyOnFocusChange(this.tellMoved);
  }

  dispose(): void {
    this.isDisposed = true;
    FocusManager.removeImmediatelyNotifyOnFocusChange(this.tellMoved);
  }

  private readonly tellMoved = () => {
    // The selection in the newly focused line is set right after its path.
    if (FocusManager.isBatchFocusUpdateActive()) queueMicrotask(() => this.moved.dispatchEvent());
    else this.moved.dispatchEvent();
  };

  focusIdOfChild(portalId: string, zibId: string, withEditorStep = true): FocusId {
    const line: FocusStep[] = [
      ...this.focusId,
      { type: FocusContext.HierarchyEditorTreePortal, key: portalId },
      { type: FocusContext.HierarchyEditorTreeZib, key: zibId },
    ];
    return withEditorStep ? [...line, { type: FocusContext.RichTextEditor }] : line;
  }

  get isInOutline(): boolean {
    return FocusManager.isInFocusOrHasChildInFocus(this.focusId);
  }

  get props(): FocusProps | undefined {
    return this.isInOutline ? FocusManager.getFocusProps() : undefined;
  }

  get focusedZibId(): string | undefined {
    return this.keyOfStep(FocusContext.HierarchyEditorTreeZib);
  }

  get focusedPortalId(): string | undefined {
    return this.keyOfStep(FocusContext.HierarchyEditorTreePortal);
  }

  get node(): EditorTreeNode | undefined {
    return this.parts.tree.getNodeForZibAndPortal(this.focusedZibId, this.focusedPortalId);
  }

  /** One of these is another one after each letter, and wherever else the user goes. */
  get writingPlace(): readonly unknown[] {
    return [FocusManager.getFocusProps(), this.editor, this.editor?.core.text];
  }

  /** The caret or the selection is inside a block that draws itself. `node` is the block then, and its lines are its own. */
  get isInBlock(): boolean {
    return this.path.some(isBlockStep);
  }

  /** As a table names it. */
  get placeInBlock(): string | undefined {
    return this.keyOfStep(FocusContext.Table);
  }

  /** The lines that are selected as a whole: siblings next to each other, in order. */
  get selectedNodes(): readonly EditorTreeNode[] {
    const { props } = this;
    // Cells are no lines, although both are selected in the same way.
    if (props?.isTableSelection) return [];
    const rows = this.parts.tree.nodesAsList;
    if (props?.type !== FocusPropsType.SelectedRange) return [];
    if (this.found?.props !== props || this.found.rows !== rows) {
      this.found = { props, rows, nodes: this.findSelected(props) };
    }
    return this.found.nodes;
  }

  /** By itself, or as a part of one that it stands below. */
  isSelected(node: EditorTreeNode): boolean {
    return this.selectedNodes.some((selected) => isNodeWithin(node, selected));
  }

  /** Another window may have put lines between them, or moved some away. */
  private findSelected({ selectedRange = [], selectedRangePortal }: FocusProps): readonly EditorTreeNode[] {
    const nodes = selectedRange.flatMap((id) => this.parts.tree.getNodeForZibAndPortal(id, selectedRangePortal) ?? []);
    const parent = nodes[0]?.parentNode;
    const positions = nodes
      .filter((node) => node.parentNode === parent)
      .map((node) => node.nodePositionAmongstSiblings);
    positions.sort((a, b) => a - b);
    return parent?.childrenNodes.slice(positions[0], positions.at(-1)! + 1) ?? [];
  }

  get caretLine(): CaretLine | undefined {
    const { node, editor, props } = this;
    if (!node || props?.type === FocusPropsType.SelectedRange || this.isInBlock) return undefined;
    const items = editor?.core.text ?? richTextToLinearEditorText(this.parts.texts.richTextOf(node.zibId));
    const length = pointToOffset({ text: items }, endOfText({ text: items }));
    const offsets = editor?.core.selectionOffsets() ?? props;
    const anchor = Math.min(offsets?.anchor ?? length, length);
    const focus = Math.min(offsets?.focus ?? anchor, length);
    return { node, items, length, start: Math.min(anchor, focus), end: Math.max(anchor, focus) };
  }

  /** Puts the caret into a line. */
  focusOn(node: EditorTreeNode, anchor = END_OF_TEXT, focus = anchor): void {
    this.focusOnZib(node.portalId, node.zibId, anchor, focus);
  }

  /** Into the line at a row, or the nearest one above it that can hold a caret. */
  focusNear(row: number): void {
    const { nodesAsList } = this.parts.tree;
    const node = nodesAsList[Math.max(0, Math.min(row, nodesAsList.length - 1))];
    this.focusOn(node.nodeType === EditorNodeType.ZIB ? node : this.nextLine(node, -1)!);
  }

  /** The line may be on its way into the outline: it has the caret as soon as it is there. */
  focusOnZib(portalId: string, zibId: string, anchor = END_OF_TEXT, focus = anchor): void {
    this.lastFocusedZib = { portalId, zibId };
    this.go(this.focusIdOfChild(portalId, zibId), { type: FocusPropsType.Text, anchor, focus });
  }

  /** Selects whole lines, which are siblings. */
  selectRange(zibIds: readonly string[], portalId: string, isReversed = false): void {
    const moving = isReversed ? zibIds[0] : zibIds.at(-1);
    if (moving === undefined) return;
    this.go(this.focusIdOfChild(portalId, moving, false), {
      type: FocusPropsType.SelectedRange,
      selectedRange: zibIds,
      selectedRangePortal: portalId,
      selectedRangeReversed: isReversed,
    });
  }

  focusInBlock(
    { portalId, zibId }: EditorTreeNode,
    place: string | undefined,
    props: FocusProps,
    type: FocusContext = FocusContext.Table,
  ): void {
    this.go([...this.focusIdOfChild(portalId, zibId, false), { type, key: place }], props);
  }

  /** The user has moved the caret within the line. */
  caretMoved(anchor: number, focus: number): void {
    FocusManager.setFocusedElementProps({ type: FocusPropsType.Text, anchor, focus });
  }

  /** The next line that can hold a caret; the title is the first. */
  nextLine(node: EditorTreeNode, direction: 1 | -1): EditorTreeNode | undefined {
    const { nodesAsList } = this.parts.tree;
    let row = node.row + direction;
    while (nodesAsList[row] && nodesAsList[row].nodeType !== EditorNodeType.ZIB) row += direction;
    return nodesAsList[row];
  }

  private go(path: FocusId, props: FocusProps): void {
    // An edit may end when the user writes in another document already, to which the same path leads.
    if (this.isDisposed) return;
    const before = FocusManager.getFocusedElementId();
    FocusManager.setFocusedElementProps(props);
    FocusManager.setFocusedElementId(path);
    // Nobody is told of a path that was set already.
    if (FocusManager.getFocusedElementId() === before) this.tellMoved();
  }

  /** The caret is in an outline that stands within this one, as the lines in a cell do. */
  get isInInnerOutline(): boolean {
    return this.path.length < this.pathWithInner.length;
  }

  /** To the block, and the place in it. */
  get pathToBlock(): FocusId {
    return [...this.focusId, ...this.path];
  }

  private get pathWithInner(): FocusId {
    return (this.isInOutline && FocusManager.getFocusedElementId()?.slice(this.focusId.length)) || [];
  }

  private get path(): FocusId {
    const path = this.pathWithInner;
    const block = path.findIndex(isBlockStep);
    return block < 0 ? path : path.slice(0, block + 1);
  }

  private keyOfStep(type: FocusContext): string | undefined {
    return this.path.findLast((step) => step.type === type)?.key;
  }
}

const isBlockStep = ({ type }: FocusStep) => type === FocusContext.Table || type === FocusContext.ArticleQueue;
