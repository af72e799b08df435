import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { TextPlace } from "../line/text_place.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import { findZib } from "../outline/notes/zib_notes.ts";
import { EditorNodeType, type EditorTreeNode } from "../outline/tree/editor_tree_node.ts";

export type NamedNote = Pick<EditorTreeNode, "zibId"> & Partial<Pick<EditorTreeNode, "portalId">>;

/**
 * What a command acts on: what was focused or selected when the user called for it. Until the command runs, a menu may have
 * taken the focus, and lines that were just made may have been written.
 */
export class CommandLookup {
  /** The selected lines, else the one with the caret, which may be the title. */
  readonly nodes: readonly EditorTreeNode[];
  readonly hasSelectedLines: boolean;
  private readonly editor: LineEditor | undefined;
  private readonly cell: string | undefined;

  /** `withoutLines`: the user is elsewhere in the window, and can mean the document only. */
  constructor(
    readonly outline?: HierarchyEditorTreeController,
    { withoutLines = false } = {},
  ) {
    const { selectedNodes = [], node, editor } = (withoutLines ? undefined : outline?.focus) ?? {};
    this.hasSelectedLines = selectedNodes.length > 0;
    // Of a cell of a table only the text is there to act on.
    const isInCell = outline?.focus.isInBlock === true;
    this.cell = isInCell ? outline.focus.placeInBlock : undefined;
    this.nodes = this.hasSelectedLines || !node || isInCell ? selectedNodes : [node];
    this.editor = this.hasSelectedLines ? undefined : editor;
  }

  /** The line with the caret. After a popup in front of the page it has another editor than before. */
  get line(): LineEditor | undefined {
    const { cell, editor, nodes, outline } = this;
    if (!editor || !outline) return editor;
    const { focus } = outline;
    const isFocused = cell ? focus.placeInBlock === cell : focus.node === nodes[0];
    return (isFocused && focus.editor) || editor;
  }

  get isEditable(): boolean {
    return this.outline?.readOnly === false;
  }

  get isInTitle(): boolean {
    const { nodes, outline } = this;
    return nodes[0] !== undefined && nodes[0] === outline?.tree.root && !outline.isRootLine;
  }

  /** Where the text at the caret stands, or the first of the lines. */
  get place(): TextPlace | undefined {
    const [node] = this.nodes;
    return this.line?.inputs.place ?? (node && this.outline?.placeOf(node));
  }

  /** The text of the first line on screen, for popups that belong to it. */
  get textElement(): HTMLElement | undefined {
    const [node] = this.nodes;
    return node ? this.outline?.display?.textElementOf(node) : this.line?.element;
  }

  /** The row of a table whose name has the caret: a note without a line. */
  get row(): string | undefined {
    return this.cell && this.place?.note;
  }

  /** What commands for notes act on. */
  get notes(): readonly NamedNote[] {
    const { row } = this;
    return row ? [{ zibId: row }] : this.lines;
  }

  /** What refers to a document stands in portals that are no notes. Selected alone, they stand for the lines in them. */
  get rows(): readonly EditorTreeNode[] {
    const { nodes } = this;
    const isNoNote = ({ nodeType, zibId }: EditorTreeNode) =>
      nodeType === EditorNodeType.PORTAL && !this.findZib(zibId);
    return nodes.every(isNoNote) ? nodes.flatMap(({ childrenNodes }) => childrenNodes) : nodes;
  }

  /** A selection may also hold portals and columns, which have no text, look or cards of their own. */
  get lines(): EditorTreeNode[] {
    return this.rows.filter(isLine);
  }

  /** All that are shown as selected: also those below the selected ones. Else the one with the caret. */
  get selectedRangeRecursively(): readonly NamedNote[] {
    if (!this.hasSelectedLines) return this.notes;
    const withAllBelow = (node: EditorTreeNode): EditorTreeNode[] => [
      node,
      ...node.childrenNodes.flatMap(withAllBelow),
    ];
    return this.nodes.flatMap(withAllBelow).filter(isLine);
  }

  get zibs(): ZibObject[] {
    return this.zibsOf(this.notes);
  }

  /** The page that the user is on, wherever the caret is in it. */
  get document(): ZibObject | undefined {
    return this.findZib(this.outline?.documentId);
  }

  findZib(zibId: string | undefined): ZibObject | undefined {
    return this.outline && findZib(this.outline, zibId);
  }

  /** Those that are written already, each once: a portal may show a line a second time. */
  zibsOf(lines: readonly NamedNote[]): ZibObject[] {
    return [...new Set(lines.map(({ zibId }) => zibId))].flatMap((zibId) => this.findZib(zibId) ?? []);
  }

  /**
   * Changes the Zibs in one step for undo, behind what the user did before. Nothing in the body waits for a person. What may
   * take long without writing comes `before`.
   */
  async write(
    name: string,
    body: (zibs: ZibObject[]) => Promise<unknown>,
    notes: readonly NamedNote[] = this.notes,
    before?: () => Promise<unknown>,
  ): Promise<void> {
    const write = () => body(this.zibsOf(notes));
    // It takes its place among the edits at once: the next key may be an Enter that goes by what it writes.
    this.outline?.texts.endTyping();
    await (this.outline ? this.outline.writes.add(name, write, before) : writeGuarantee(name, write));
  }

  /** Everything that the user did before is written when this resolves. */
  async settle(): Promise<void> {
    const { notes, outline } = this;
    await outline?.writes.whenIdle();
    await Promise.all(notes.map(({ zibId }) => outline?.texts.flush(zibId)));
  }
}

function isLine({ nodeType }: EditorTreeNode): boolean {
  return nodeType === EditorNodeType.ZIB;
}
