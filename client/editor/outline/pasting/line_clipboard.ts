import { waitOneTick } from "#client/runtime/sleep.ts";
import { translate } from "#client/runtime/translate.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { type CopiedLine, linesToHtml, linesToText, readLines } from "../../clipboard/copied_lines.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { notices } from "../../line/needs.ts";
import type { LineEdits } from "../editing/line_edits.ts";
import type { LineMoves } from "../editing/line_moves.ts";
import type { OutlineParts } from "../editing/outline_parts.ts";
import { kindOfLook } from "../notes/zib_look.ts";
import {
  contextBelow,
  EditorNodeType,
  type EditorTreeNode,
  isWithinAny,
  placeBelow,
  standTogether,
} from "../tree/editor_tree_node.ts";
import { type Cut, cutLines } from "./cut_lines.ts";

const COPIED_LINES = "application/x-outline-lines";

interface CopiedLines {
  lines: CopiedLine[];
  /** Lines that were cut stay where they are until they are pasted, and then move. */
  cutId?: string;
}

/** Copying, cutting and pasting whole lines: with all they hold within the application, as lists for others. */
export class LineClipboard {
  private isCopyingAgain = false;

  constructor(private readonly parts: OutlineParts & { edits: LineEdits; moves: LineMoves }) {}

  copy(nodes: readonly EditorTreeNode[], data: DataTransfer, isCut = false): void {
    if (nodes.length === 0) return;
    const { notes } = this.parts;
    const unread: string[] = [];
    const copied: CopiedLines = { lines: this.copiedLines(nodes, unread) };
    if (unread.length > 0) void this.copyAgainWith(unread, isCut);
    if (isCut) {
      copied.cutId = generateId();
      const zibIds = nodes.map((node) => node.zibId);
      cutLines.set({ id: copied.cutId, zibIds, portalId: nodes[0].portalId, knowledgeBaseId: notes.knowledgeBaseId });
    } else cutLines.clearCutData();
    data.setData(COPIED_LINES, JSON.stringify(copied));
    data.setData("text/plain", linesToText(copied.lines));
    data.setData("text/html", linesToHtml(copied.lines));
  }

  /** Answers whether the paste is the outline's. What turns out to be a piece of text goes to the caret. */
  paste(paste: LinePaste): boolean {
    const target = this.target;
    const copied = readCopied(paste.entries[COPIED_LINES]);
    if (!target) return false;
    this.parts.texts.endTyping();
    if (!copied) {
      // Something else has been copied since, in another program.
      cutLines.clearCutData();
      if (this.parts.focus.editor && (paste.richText || isPlainWords(paste))) return false;
      void this.pasteFromElsewhere(paste, target);
      return true;
    }
    const cut = cutLines.find(copied.cutId);
    // In another knowledge base they become copies.
    if (cut?.knowledgeBaseId === this.parts.notes.knowledgeBaseId) void this.pasteCutZibs(cut, copied.lines, target);
    else this.insertAt(target, copied.lines);
    return true;
  }

  /** Below the line, or in its place when it is empty. */
  insertAt(target: EditorTreeNode, lines: readonly CopiedLine[]): void {
    const { edits, tree } = this.parts;
    if (lines.length === 0 || !tree.has(target)) return;
    const { parent, index } = this.placeAfter(target);
    const replaced = target !== tree.root && edits.isEmpty(target) ? target : undefined;
    edits.insertLines(parent, index, lines, replaced);
  }

  private get target(): EditorTreeNode | undefined {
    const { focus } = this.parts;
    return focus.selectedNodes.at(-1) ?? focus.node;
  }

  private async pasteFromElsewhere(paste: LinePaste, target: EditorTreeNode): Promise<void> {
    const { editor } = this.parts.focus;
    const place = editor && new KeptPlace(editor, target.zibId);
    const { pasteClipboardIntoEditor } = await loadPastedLines();
    await pasteClipboardIntoEditor(paste, { ...this.parts, clipboard: this }, target, place);
  }

  private placeAfter(target: EditorTreeNode): { parent: EditorTreeNode; index: number } {
    const { focus, tree } = this.parts;
    // A selected line stands for all below it.
    const isAsChild = target === tree.root || (target.childrenNodes.length > 0 && focus.selectedNodes.length === 0);
    if (isAsChild) return { parent: target, index: 0 };
    return { parent: target.parentNode!, index: target.nodePositionAmongstSiblings + 1 };
  }

  /** Into themselves they cannot move: then they stay marked. Deleted since the cut, they come back as copies. */
  private async pasteCutZibs(cut: Cut, lines: readonly CopiedLine[], target: EditorTreeNode): Promise<void> {
    const { edits, focus, moves, notes, sync, tree, writes } = this.parts;
    const { zibIds, portalId } = cut;
    const { parent, index } = this.placeAfter(target);
    if (isWithinAny(parent, new Set(zibIds), notes)) {
      notices().warn(translate("Lines cannot be moved below themselves."));
      return;
    }
    cutLines.clearCutData();
    const nodes = zibIds.flatMap((id) => tree.getNodeForZibAndPortal(id, portalId) ?? []);
    const isReplaced = target !== tree.root && !nodes.includes(target) && edits.isEmpty(target);
    const removeReplaced = isReplaced ? () => notes.remove([target.zibId], target.portalId) : undefined;
    const showEnd = () => {
      focus.focusOnZib(contextBelow(parent), zibIds.at(-1)!);
      if (isReplaced) tree.remove([target]);
    };
    if (nodes.length === zibIds.length && standTogether(nodes)) {
      void moves.moveBefore(nodes, { parent, index }, "pasteCutZibs", removeReplaced);
      showEnd();
      return;
    }
    await holdingKeys(async () => {
      await Promise.all([writes.whenIdle(), notes.loadAllBelow(zibIds)]);
      if (!zibIds.every((id) => notes.exists(id))) return this.insertAt(target, lines);
      const place = placeBelow(parent, index);
      const written = writes.addAtOnce("pasteCutZibs", async () => {
        await notes.move(zibIds, { portalId }, place);
        await removeReplaced?.();
      });
      showEnd();
      await written;
      sync.recheck([parent]);
      await sync.whenDone();
    });
  }

  /** What is collapsed need not be in memory, and the browser wants the lines within the event. So it is asked for another. */
  private async copyAgainWith(unread: readonly string[], isCut: boolean): Promise<void> {
    if (this.isCopyingAgain) return;
    const { props } = this.parts.focus;
    this.isCopyingAgain = true;
    try {
      await holdingKeys(async () => {
        // What the first event has got reaches the clipboard when that is over.
        await Promise.all([this.parts.notes.loadAllBelow(unread), waitOneTick()]);
        if (this.parts.focus.props === props) document.execCommand(isCut ? "cut" : "copy");
      });
    } finally {
      this.isCopyingAgain = false;
    }
  }

  /** Portals and columns stand for the lines in them. Lines whose children are not all in memory are noted in `unread`. */
  private copiedLines(nodes: readonly EditorTreeNode[], unread: string[]): CopiedLine[] {
    const { notes } = this.parts;
    return nodes.flatMap((node) => {
      const { zibId, childrenNodes } = node;
      if (childrenNodes.length === 0) return this.copiedUnseen(zibId, unread);
      const children = this.copiedLines(childrenNodes, unread);
      return notes.typeOf(zibId) === EditorNodeType.ZIB ? this.copiedLine(zibId, children) : children;
    });
  }

  /** With what is collapsed below it. */
  private copiedUnseen(zibId: string, unread: string[]): CopiedLine[] {
    const { notes } = this.parts;
    const { zibIds, areAll } = notes.allChildren(zibId);
    if (!areAll) unread.push(zibId);
    const children = zibIds.flatMap((id) => this.copiedUnseen(id, unread));
    return notes.typeOf(zibId) === EditorNodeType.ZIB ? [this.copiedLine(zibId, children)] : children;
  }

  private copiedLine(zibId: string, children: CopiedLine[]): CopiedLine {
    const { notes, texts } = this.parts;
    const kind = kindOfLook(notes.format(zibId));
    return { ...texts.textOf(zibId), ...(kind && { kind }), children };
  }
}

type PastedLines = typeof import("./paste_into_line.ts");
let pastedLines: PastedLines | undefined;

/** What reads other programs' texts. It comes as soon as the page has time, so that a paste is there within the frame. */
export async function loadPastedLines(): Promise<PastedLines> {
  pastedLines ??= await import("./paste_into_line.ts");
  return pastedLines;
}

/** One line of words, which the line editor puts at the caret itself. */
function isPlainWords({ text, html }: LinePaste): boolean {
  return text !== "" && !html && !/[\n\\`*_~^{}[\]$#:;<>]|==|\(\(/.test(text);
}

function readCopied(json: string | undefined): CopiedLines | undefined {
  try {
    const { lines, cutId } = JSON.parse(json ?? "{}");
    return Array.isArray(lines) ? { lines: readLines(lines), cutId } : undefined;
  } catch {
    return undefined;
  }
}
