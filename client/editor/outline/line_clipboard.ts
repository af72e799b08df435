/*
 * Copies, cuts and pastes whole outline lines. A copy puts the same lines on the clipboard as
 * private JSON, as plain text and as HTML; a paste looks for the JSON first and reads the other
 * entries only when there is none. A cut leaves the tree alone: its id is kept in `cutLines`, and
 * the paste that gets this id back moves the lines, while any other paste of them inserts copies.
 * The place is worked out from the target while the target is still in the tree, so an empty
 * target that gets replaced is removed last.
 */
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { type CopiedLine, linesToHtml, linesToText, readLines } from "../clipboard/copied_lines.ts";
import { richTextToLinearEditorText } from "../line/conversion.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { richTextOfLine } from "../line/line_text.ts";
import { cutLines } from "./cut_lines.ts";
import { contextBelow, EditorNodeType, type EditorTreeNode, isNodeWithin, placeBelow } from "./editor_tree_node.ts";
import type { LineEdits } from "./line_edits.ts";
import type { LineMoves } from "./line_moves.ts";
import type { OutlineParts } from "./outline_parts.ts";
import { kindOfLook } from "./zib_look.ts";

const COPIED_LINES = "application/x-outline-lines";

interface CopiedLines {
  lines: CopiedLine[];
  /** Lines that were cut stay where they are until they are pasted, and then move. */
  cut?: { id: string; zibIds: string[]; portalId: string; knowledgeBaseId: string };
}

/** Copying, cutting and pasting whole lines: with all they hold within the application, as lists for others. */
export class LineClipboard {
  constructor(private readonly parts: OutlineParts & { edits: LineEdits; moves: LineMoves }) {}

  /**
   * Runs without any await, because a browser accepts `setData` only while the copy or cut event
   * is being handled.
   */
  copy(nodes: readonly EditorTreeNode[], data: DataTransfer, isCut = false): void {
    if (nodes.length === 0) return;
    const copied: CopiedLines = { lines: this.copiedLines(nodes) };
    const zibIds = nodes.map((node) => node.zibId);
    const { knowledgeBaseId } = this.parts.notes;
    if (isCut) copied.cut = { id: generateId(), zibIds, portalId: nodes[0].portalId, knowledgeBaseId };
    // Called for a plain copy too, then with undefined, so the record always follows the latest
    // copy or cut made here.
    cutLines.set(copied.cut);
    data.setData(COPIED_LINES, JSON.stringify(copied));
    data.setData("text/plain", linesToText(copied.lines));
    data.setData("text/html", linesToHtml(copied.lines));
  }

  /** Answers whether the paste is the outline's. What turns out to be a piece of text goes to the caret. */
  paste(paste: LinePaste): boolean {
    const target = this.target;
    const copied = readCopied(paste.entries[COPIED_LINES]);
    if (!target) return false;
    if (!copied) {
      // With a caret in a line, simple text is left to the line editor: "hello world" without HTML
      // answers false, while "# Plan" goes on to be read as lines.
      if (this.parts.focus.editor && (paste.richText || isPlainWords(paste))) return false;
      void this.pasteFromElsewhere(paste, target);
      return true;
    }
    const { cut, lines } = copied;
    // In another knowledge base they become copies.
    const canMove = cut?.knowledgeBaseId === this.parts.notes.knowledgeBaseId;
    // The id is asked for last, so a paste into another knowledge base does not use up the cut.
    if (cut && canMove && cutLines.takeOnce(cut.id)) this.moveCutLines(cut, target);
    else this.insertAt(target, lines);
    return true;
  }

  /** Below the line, or in its place when it is empty. */
  insertAt(target: EditorTreeNode, lines: readonly CopiedLine[]): void {
    const { focus, edits, tree } = this.parts;
    // Reading a foreign paste takes time, and the target may have left the tree meanwhile.
    if (lines.length === 0 || !tree.has(target)) return;
    const { parent, index } = this.placeAfter(target);
    const replaced = target !== tree.root && edits.isEmpty(target) ? target : undefined;
    const pasted = edits.insertLines(parent, index, lines, replaced);
    // The end of a long text is still on its way.
    focus.focusOn(pasted.length === lines.length ? lastBelow(pasted.at(-1)!) : pasted[0]);
    // Only the screen changes here; `insertLines` already removes the stored line within its own
    // step. It comes after the insertion because `index` was counted with the empty line present.
    if (replaced) tree.remove([replaced]);
  }

  private get target(): EditorTreeNode | undefined {
    const { focus } = this.parts;
    return focus.selectedNodes.at(-1) ?? focus.node;
  }

  /**
   * The target and editor are those from the moment of the paste. After the awaits the editor is
   * compared with the current one, so that text never goes to a caret that has moved to another
   * line.
   */
  private async pasteFromElsewhere(paste: LinePaste, target: EditorTreeNode): Promise<void> {
    const { edits, focus, notes, tree } = this.parts;
    const { editor } = focus;
    const { isPasteWanted, linesOfPaste } = await loadPastedLines();
    const lines = await linesOfPaste(paste);
    const [line, ...others] = lines;
    if (!line) return;
    const isPiece = others.length === 0 && line.children.length === 0;
    // An empty line is replaced instead of filled when the pasted line brings a kind, such as a
    // list item, or when no editor is open.
    const isNewLine = target !== tree.root && (line.kind !== undefined || !editor) && edits.isEmpty(target);
    if (isPiece && !isNewLine && editor && editor === focus.editor) {
      const text = await notes.settle(line);
      // A line has one delimiter. If the caret's line has its own, just the `key` part is inserted
      // and the line is not marked as a card again.
      const hasDelimiter = editor.core.text.some(({ i }) => i === RichTextElementKind.CARD_DELIMITER);
      editor.commands.insertNodes(richTextToLinearEditorText(hasDelimiter ? text.key : richTextOfLine(text)));
      notes.keepImages(target.zibId, text);
      if (line.kind?.cardDelimiter && !hasDelimiter) edits.markAsCard(target, line.kind.cardDelimiter);
      return;
    }
    if (await isPasteWanted(lines)) this.insertAt(target, lines);
  }

  /**
   * Directly below on the screen: the first child of the root or of a line with children, else the
   * next sibling. A childless line at position 2 gives index 3 in its parent.
   */
  private placeAfter(target: EditorTreeNode): { parent: EditorTreeNode; index: number } {
    const isAsChild = target === this.parts.tree.root || target.childrenNodes.length > 0;
    if (isAsChild) return { parent: target, index: 0 };
    return { parent: target.parentNode!, index: target.nodePositionAmongstSiblings + 1 };
  }

  private moveCutLines({ zibIds, portalId }: NonNullable<CopiedLines["cut"]>, target: EditorTreeNode) {
    const { edits, focus, moves, notes, sync, tree, writes } = this.parts;
    const { parent, index } = this.placeAfter(target);
    const nodes = zibIds.map((id) => tree.getNodeForZibAndPortal(id, portalId)).filter((node) => node !== undefined);
    // Lines cannot go below themselves, so such a paste changes nothing.
    if (nodes.some((node) => isNodeWithin(parent, node))) return;
    const isReplaced = target !== tree.root && !nodes.includes(target) && edits.isEmpty(target);
    // Belongs to the same write as the move, so undo treats both as one step. A target that is
    // itself among the cut lines is never removed.
    const removeReplaced = async () => {
      if (isReplaced) await notes.remove([target.zibId], target.portalId);
    };
    const areHere = nodes.length === zibIds.length && nodes.every((node) => node.parentNode === nodes[0].parentNode);
    if (areHere) {
      // The index counts the cut lines while they still stand ahead of it. Of A, B, C, D, cutting
      // A and B and pasting behind C gives index 3, less 2 is 1: C, A, B, D.
      const isBehind = nodes[0].parentNode === parent && nodes[0].nodePositionAmongstSiblings < index;
      void moves.move(nodes, parent, isBehind ? index - nodes.length : index, "pasteCutZibs", removeReplaced);
    } else {
      // Lines from another outline, or from different parents, are moved in storage alone; the
      // tree catches up through the recheck once that is written.
      const place = placeBelow(parent, index);
      const write = async () => {
        await notes.move(zibIds, { portalId }, place);
        await removeReplaced();
      };
      void writes.add("pasteCutZibs", write).then(() => sync.recheck([parent]));
    }
    // Named by id, since a line from elsewhere may have no node in this tree yet.
    focus.focusOnZib(contextBelow(parent), zibIds.at(-1)!);
    if (isReplaced) tree.remove([target]);
  }

  /** Portals and columns stand for the lines in them. */
  private copiedLines(nodes: readonly EditorTreeNode[]): CopiedLine[] {
    const { notes, texts } = this.parts;
    return nodes.flatMap((node) => {
      // Children come first because a node that is no line itself passes them up into its parent's
      // list, one level higher.
      const children = this.copiedLines(node.childrenNodes);
      if (node.nodeType !== EditorNodeType.ZIB) return children;
      const kind = kindOfLook(notes.look(node.zibId, node.portalId));
      return { ...texts.textOf(node.zibId), ...(kind && { kind }), children };
    });
  }
}

/**
 * The lowest line on the screen that belongs to the node, or the node itself when it has no
 * children.
 */
function lastBelow(node: EditorTreeNode): EditorTreeNode {
  let last = node;
  while (last.childrenNodes.length > 0) last = last.childrenNodes.at(-1)!;
  return last;
}

type PastedLines = typeof import("../clipboard/pasted_lines.ts");
let pastedLines: PastedLines | undefined;

/** What reads other programs' texts. It comes as soon as the page has time, so that a paste is there within the frame. */
export async function loadPastedLines(): Promise<PastedLines> {
  // Two calls before the first import ends may both import, which is harmless: the module is
  // evaluated once.
  pastedLines ??= await import("../clipboard/pasted_lines.ts");
  return pastedLines;
}

/** One line of words, which the line editor puts at the caret itself. */
function isPlainWords({ text, html }: LinePaste): boolean {
  return !html && !/[\n\r\\`*_~^{}[\]$#:;<>]/.test(text);
}

/**
 * Missing, broken or foreign JSON gives undefined, as does anything thrown while reading the
 * lines. A malformed `cut` is dropped alone, so the lines can still be pasted as copies.
 */
function readCopied(json: string | undefined): CopiedLines | undefined {
  try {
    const { lines, cut } = JSON.parse(json ?? "{}");
    const isCut = typeof cut?.id === "string" && Array.isArray(cut.zibIds) && typeof cut.portalId === "string";
    return Array.isArray(lines) ? { lines: readLines(lines), cut: isCut ? cut : undefined } : undefined;
  } catch {
    return undefined;
  }
}
