import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { tellWhereAdded } from "#client/editor/outline/pasting/added_elsewhere.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { ProposedEdits, type ProposedText } from "#client/editor/outline/view/proposed_edits.ts";
import type { AskedNotes } from "./asked_notes.ts";
import { type AddedLine, placeReply } from "./placed_reply.ts";
import type { ReplyLine } from "./reply_lines.ts";

const WORDS = "spoken-of";

/** The rows of the lines about which a model is asked, and what its reply would make of them. */
export class AskedRows {
  private readonly edits: ProposedEdits;
  private readonly lines: readonly { number: number; depth: number; text: string; nodeId?: string; level?: number }[];

  constructor(
    private readonly outline: HierarchyEditorTreeController,
    private readonly nodes: readonly EditorTreeNode[],
    private readonly asked: AskedNotes,
  ) {
    /** Of found notes, one may stand beside another that has it. */
    const rows = new Map<string, { nodeId: string; level: number }>();
    const add = (level: number, { _id, zibId, childrenNodes }: EditorTreeNode) => {
      rows.set(zibId, { nodeId: _id, level });
      for (const node of childrenNodes) add(level + 1, node);
    };
    for (const node of nodes) add(0, node);
    this.edits = new ProposedEdits(outline);
    this.lines = asked.places.map(({ zibId, ...line }) => ({ ...line, ...rows.get(zibId) }));
  }

  /** A line that stands alone, such as that of a card, has no row. Then the reply has to be shown elsewhere. */
  get areThere(): boolean {
    return this.lines.some(({ nodeId }) => nodeId && this.edits.rowOf(nodeId));
  }

  get element(): HTMLElement | undefined {
    return this.outline.display?.element;
  }

  /** Around all of them. Rows far outside of the view are not in the page. */
  getBoundingClientRect(): DOMRect {
    const rows = this.lines.flatMap(({ nodeId }) => (nodeId ? [this.edits.rowOf(nodeId)] : []));
    const all = this.element!.getBoundingClientRect();
    const first = rows.find((row) => row);
    const left = first?.querySelector(".outline-spoken-of")?.getBoundingClientRect().left ?? all.left;
    const top = rows[0]?.getBoundingClientRect().top ?? all.top;
    const bottom = rows.at(-1)?.getBoundingClientRect().bottom ?? all.bottom;
    return new DOMRect(left, top, all.right - left, bottom - top);
  }

  /** Before anything has come. The words of a single line lose their selection to the question. */
  mark(words?: Range): void {
    this.show([], false);
    if (words) CSS.highlights.set(WORDS, new Highlight(words));
  }

  show(reply: readonly ReplyLine[], isWhole: boolean): void {
    const { asked, lines } = this;
    const placed = placeReply(
      lines.map((line) => ({ ...line, isShown: line.nodeId !== undefined })),
      reply,
      isWhole,
    );
    const drawn = ({ number, text, levels }: AddedLine) => ({ texts: asked.compared(number, text), levels });
    const proposals = lines.flatMap(({ number, level = 0, nodeId }): [string, ProposedText][] => {
      const row = placed.get(number);
      if (!row || !nodeId) return [];
      const { above, below, isRemoved, levels, text } = row;
      const texts = isRemoved || text !== undefined ? asked.compared(number, text) : undefined;
      return [[nodeId, { texts, levels, depth: level, above: above.map(drawn), below: below.map(drawn) }]];
    });
    this.edits.setNodeIdComparisionZibInfo(new Map(proposals));
  }

  /** Nobody writes into lines of which the text is covered. */
  hold(isHeld: boolean): void {
    this.element?.toggleAttribute("inert", isHeld);
  }

  /** Of lines that were found somebody would look for it in vain. */
  tellWhereAdded(zibId: string): Promise<void> {
    return tellWhereAdded(zibId, this.nodes.at(-1)!, this.outline.notes);
  }

  clear(): void {
    this.hold(false);
    CSS.highlights.delete(WORDS);
    this.edits.clearAllNodeIdComparisonZibInfo();
  }
}
