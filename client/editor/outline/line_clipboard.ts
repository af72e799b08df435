import { generateId } from "#client/storage/ids/document_id.ts";
import { type CopiedLine, linesFromText, linesToHtml, linesToText, readLines } from "./copied_lines.ts";
import { EditorNodeType, type EditorTreeNode, isNodeWithin, placeBelow } from "./editor_tree_node.ts";
import type { LineEdits } from "./line_edits.ts";
import type { LineMoves } from "./line_moves.ts";
import type { OutlineParts } from "./outline_parts.ts";

const COPIED_LINES = "application/x-outline-lines";

interface CopiedLines {
  lines: CopiedLine[];
  /** Lines that were cut stay where they are until they are pasted, and then move. */
  cut?: { id: string; zibIds: string[]; portalId: string };
}

/** Cut lines move once. Further pastes make copies. */
const pastedCuts = new Set<string>();

/** Copying, cutting and pasting whole lines: with all they hold within the application, as lists for others. */
export class LineClipboard {
  constructor(private readonly parts: OutlineParts & { edits: LineEdits; moves: LineMoves }) {}

  copy(nodes: readonly EditorTreeNode[], data: DataTransfer, isCut = false): void {
    if (nodes.length === 0) return;
    const copied: CopiedLines = { lines: this.copiedLines(nodes) };
    const zibIds = nodes.map((node) => node.zibId);
    if (isCut) copied.cut = { id: generateId(), zibIds, portalId: nodes[0].portalId };
    data.setData(COPIED_LINES, JSON.stringify(copied));
    data.setData("text/plain", linesToText(copied.lines));
    data.setData("text/html", linesToHtml(copied.lines));
  }

  /** Below the line with the caret, or in its place when it is empty. Answers whether there were whole lines to paste. */
  paste(text: string, entries: Readonly<Record<string, string>>): boolean {
    const { focus, tree, edits } = this.parts;
    const target = focus.selectedNodes.at(-1) ?? focus.node;
    const copied = readCopied(entries[COPIED_LINES]);
    const lines = copied?.lines ?? linesFromText(text);
    if (!target || !lines || lines.length === 0) return false;
    const isAsChild = target === tree.root || target.childrenNodes.length > 0;
    const parent = isAsChild ? target : target.parentNode!;
    const index = isAsChild ? 0 : target.nodePositionAmongstSiblings + 1;
    if (copied?.cut && !pastedCuts.has(copied.cut.id)) {
      pastedCuts.add(copied.cut.id);
      this.moveCutLines(copied.cut, parent, index);
      return true;
    }
    const pasted = edits.insertLines(parent, index, lines);
    focus.focusOn(pasted.at(-1)!);
    if (target !== tree.root && edits.isEmpty(target)) edits.removeLines([target], { keepFocus: true });
    return true;
  }

  private moveCutLines({ zibIds, portalId }: NonNullable<CopiedLines["cut"]>, parent: EditorTreeNode, index: number) {
    const { moves, notes, sync, tree, writes } = this.parts;
    const nodes = zibIds.map((id) => tree.getNodeForZibAndPortal(id, portalId)).filter((node) => node !== undefined);
    if (nodes.some((node) => isNodeWithin(parent, node))) return;
    const areHere = nodes.length === zibIds.length && nodes.every((node) => node.parentNode === nodes[0].parentNode);
    if (areHere) {
      const isBehind = nodes[0].parentNode === parent && nodes[0].nodePositionAmongstSiblings < index;
      void moves.move(nodes, parent, isBehind ? index - nodes.length : index, "pasteCutZibs");
      return;
    }
    const place = placeBelow(parent, index);
    void writes.add("pasteCutZibs", () => notes.move(zibIds, { portalId }, place)).then(() => sync.recheck([parent]));
  }

  /** A portal stands for what it shows. */
  private copiedLines(nodes: readonly EditorTreeNode[]): CopiedLine[] {
    return nodes.flatMap((node) => {
      const children = this.copiedLines(node.childrenNodes);
      return node.nodeType === EditorNodeType.PORTAL ? children : { ...this.parts.texts.textOf(node.zibId), children };
    });
  }
}

function readCopied(json: string | undefined): CopiedLines | undefined {
  try {
    const { lines, cut } = JSON.parse(json ?? "{}");
    const isCut = typeof cut?.id === "string" && Array.isArray(cut.zibIds) && typeof cut.portalId === "string";
    return Array.isArray(lines) ? { lines: readLines(lines), cut: isCut ? cut : undefined } : undefined;
  } catch {
    return undefined;
  }
}
