import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import type { EditorTreeNode } from "../outline/tree/editor_tree_node.ts";

/**
 * What a command acts on: what was focused or selected when the user called for it. Until the command runs, a menu may have
 * taken the focus, and lines that were just made may have been written.
 */
export class CommandLookup {
  /** The selected lines, else the one with the caret, which may be the title. */
  readonly nodes: readonly EditorTreeNode[];
  readonly hasSelectedLines: boolean;
  private readonly editor: LineEditor | undefined;

  /** `withoutLines`: the user is elsewhere in the window, and can mean the document only. */
  constructor(
    readonly outline?: HierarchyEditorTreeController,
    { withoutLines = false } = {},
  ) {
    const { selectedNodes = [], node, editor } = (withoutLines ? undefined : outline?.focus) ?? {};
    this.hasSelectedLines = selectedNodes.length > 0;
    this.nodes = this.hasSelectedLines || !node ? selectedNodes : [node];
    this.editor = this.hasSelectedLines ? undefined : editor;
  }

  /** The line with the caret. After a popup in front of the page it has another editor than before. */
  get line(): LineEditor | undefined {
    const isFocused = this.editor && this.outline?.focus.node === this.nodes[0];
    return isFocused ? this.outline!.focus.editor : this.editor;
  }

  get isEditable(): boolean {
    return this.outline?.readOnly === false;
  }

  get isInTitle(): boolean {
    return this.nodes[0] !== undefined && this.nodes[0] === this.outline?.tree.root;
  }

  /** The text of the first line on screen, for popups that belong to it. */
  get textElement(): HTMLElement | undefined {
    return this.nodes[0] && this.outline?.display?.textElementOf(this.nodes[0]);
  }

  /** Those that are written already. */
  get zibs(): ZibObject[] {
    return this.nodes.map(({ zibId }) => findZib(zibId)).filter((zib) => zib !== undefined);
  }

  get document(): ZibObject | undefined {
    return this.outline && findZib(this.outline.tree.rootId);
  }

  /** Changes the Zibs in one step for undo, behind what the user did before. Nothing in the body waits for a person. */
  async write(name: string, body: (zibs: ZibObject[]) => Promise<unknown>): Promise<void> {
    const write = () => body(this.zibs);
    // It takes its place among the edits at once: the next key may be an Enter that goes by what it writes.
    this.outline?.texts.endTyping();
    await (this.outline ? this.outline.writes.add(name, write) : writeGuarantee(name, write));
  }

  /** Everything that the user did before is written when this resolves. */
  async settle(): Promise<void> {
    const { nodes, outline } = this;
    await Promise.all(nodes.map(({ zibId }) => outline?.texts.flush(zibId)));
    if (outline && this.zibs.length < nodes.length) await outline.writes.whenIdle();
  }
}

export function findZib(zibId: string): ZibObject | undefined {
  return getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId, { reactive: false });
}
