import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { type CopiedLine, copiedLinesToHtml, linesToText, readLines } from "../../clipboard/copied_lines.ts";
import { bringFiles, isOrigin, type LineOrigin, linesFromElsewhere, originOf } from "../../clipboard/foreign_lines.ts";
import { hasLinkedDrawings } from "../../clipboard/unsettled_text.ts";
import { withFreeLatexClozes } from "../../formulas/latex_clozes.ts";
import { fittingItems } from "../../line/input/clipboard.ts";
import { linearEditorTextToRichText } from "../../line/items/conversion.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { lineTextOf, richTextOfLine } from "../../line/line_text.ts";
import { copiedImages } from "../../line/needs.ts";
import type { LineEdits } from "../editing/line_edits.ts";
import type { LineMoves } from "../editing/line_moves.ts";
import type { OutlineParts } from "../editing/outline_parts.ts";
import { writeAllEdits } from "../notes/write_queue.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import { ListPositions } from "../tree/list_positions.ts";
import { type CopyReading, copiedAlong, copiedLine, copiedWithAllBelow, withoutUnseen } from "./copied_below.ts";
import { takeDocumentName } from "./document_name.ts";
import { type Cut, waitingCut } from "./waiting_cut.ts";

export const COPIED_LINES = "application/x-outline-lines";
/** The same of a table that was copied alone. It is pasted as what it is, as long as it is there. */
export const COPIED_TABLE = "application/x-outline-table";

interface CopiedLines {
  /** Of each selected line. A portal or a column stands for those in it. */
  lines: CopiedLine[][];
  origin: LineOrigin;
  /** No other copy has it, also of the same lines. Those that were cut stay where they are until they are pasted, and then move. */
  copyId: string;
}

/** The latest copy that was asked for twice, as it was first and then. A paste that was pressed in between has waited with the first. */
let askedTwice: { first: string; whole: string } | undefined;

/** Copying, cutting and pasting whole lines: with all they hold within the application, as lists for others. */
export class LineClipboard {
  private isCopyingAgain = false;

  constructor(readonly parts: OutlineParts & { edits: LineEdits; moves: LineMoves }) {}

  /** `finish`: for what would rather be copied in a form of its own. */
  copy(
    nodes: readonly EditorTreeNode[],
    data: DataTransfer,
    isCut = false,
    finish?: (data: DataTransfer) => void,
    copyId = generateId(),
  ): void {
    if (nodes.length === 0) return;
    const { notes, texts, tree } = this.parts;
    const reading: CopyReading = {
      notes,
      nameOfTable: (id) => notes.nameOfTable?.(id, tree.rootId),
      textOf: (id) => texts.textOf(id),
      unread: [],
      isLoaded: this.isCopyingAgain,
      unseen: new Set(),
      portals: new Set(),
    };
    const lines = nodes.map((node) => this.copiedLines([node], reading));
    const unread = this.isCopyingAgain ? [] : reading.unread;
    const copied: CopiedLines = { lines, origin: originOf(lines.flat(), notes.knowledgeBaseId), copyId };
    if (isCut) {
      const zibIds = nodes.map((node) => node.zibId);
      waitingCut.mark({
        id: copyId,
        zibIds,
        portalId: nodes[0].portalId,
        knowledgeBaseId: notes.knowledgeBaseId,
      });
    } else waitingCut.clear();
    const json = JSON.stringify(copied);
    data.setData(COPIED_LINES, json);
    const again = (next: DataTransfer) => {
      this.copy(nodes, next, isCut, finish, copyId);
      // A table that is copied alone has its own form.
      askedTwice = { first: json, whole: next.getData(COPIED_LINES) || next.getData(COPIED_TABLE) };
    };
    if (unread.length > 0) void this.copyAgainWith(unread, again);
    const forOthers = withoutUnseen(lines.flat(), reading);
    data.setData("text/plain", linesToText(forOthers));
    data.setData("text/html", copiedLinesToHtml(forOthers));
    if (unread.length === 0) copiedImages().copyAlong(data);
    finish?.(data);
  }

  /** Answers whether the paste is the outline's. What turns out to be a piece of text goes to the caret. */
  paste(paste: LinePaste): boolean {
    const target = this.target;
    const copied = readCopied(paste.entries[COPIED_LINES]);
    if (!target) return false;
    this.parts.texts.endTyping();
    const cut = waitingCut.find(paste.entries);
    if (!copied) {
      // Cells can't move here.
      if (cut) void leaveCut(cut);
      // Something else has been copied since, in another program.
      else waitingCut.clear();
      const { editor } = this.parts.focus;
      if (paste.elsewhere && isOrigin(paste.elsewhere.origin)) {
        const { origin, richText } = paste.elsewhere;
        if (editor) void holdingKeys(() => this.pasteWordsFromElsewhere(richText, origin, editor));
        else this.insertFromElsewhere(target, [{ ...lineTextOf(richText), children: [] }], origin);
        return true;
      }
      if (editor && (paste.richText || (isPlainWords(paste) && !this.hasNumberOfItem(paste, target)))) {
        const { notes, texts } = this.parts;
        const isCard =
          texts.textOf(target.zibId).value !== undefined || notes.look(target.zibId, target.portalId).isAnsweredBelow;
        writeWhenInserted(paste, this.parts, () => target.zibId, !isCard);
        return false;
      }
      if (paste.richText) this.insertAt(target, [{ ...lineTextOf(paste.richText), children: [] }]);
      else void this.pasteFromElsewhere(paste, target);
      return true;
    }
    const { lines, origin } = copied;
    // In another knowledge base they become copies.
    if (origin.knowledgeBaseId !== this.parts.notes.knowledgeBaseId) {
      this.insertFromElsewhere(target, lines.flat(), origin);
      if (cut) void leaveCut(cut);
    } else if (cut && "zibIds" in cut)
      void holdingKeys(async () => (await import("./paste_cut_lines.ts")).pasteCutLines(cut, lines, target, this));
    else this.insertCopies(target, this.withoutNamesOfTables(lines.flat()));
    return true;
  }

  /** The copy of a table that is still here has its name itself. */
  private withoutNamesOfTables(lines: readonly CopiedLine[]): CopiedLine[] {
    const isThere = (id: string) => this.parts.notes.typeOf(id) === EditorNodeType.TABLE;
    return lines
      .filter(({ kind }) => !kind?.tableId || kind.table || !isThere(kind.tableId))
      .map((line) => ({ ...line, children: this.withoutNamesOfTables(line.children) }));
  }

  /** An empty item of a list has its number already. Any other, as of a day, is one of the words. */
  private hasNumberOfItem({ text }: LinePaste, target: EditorTreeNode): boolean {
    const { edits, notes } = this.parts;
    const [, number] = /^\s*(\d{1,3})[.)]\s/.exec(text) ?? [];
    return !!number && edits.isEmpty(target) && new ListPositions(notes).positionOf(target) === Number(number);
  }

  /** With their sounds and cards, which other programs get nothing of. */
  private async pasteWordsFromElsewhere(words: RichText, origin: LineOrigin, editor: LineEditor): Promise<void> {
    const { notes, texts, writes } = this.parts;
    const lines = [{ key: words, children: [] }];
    const [line] = linesFromElsewhere(lines, origin);
    const { key } = withFreeLatexClozes(line, { key: editor.richText }).text;
    const fitting = linearEditorTextToRichText(fittingItems(editor, key));
    const place = new KeptPlace(editor);
    await bringFiles(lines, origin, notes.knowledgeBaseId);
    await place.insert(fitting);
    texts.endTyping();
    void writes.whenIdle().then(() => notes.keepImages(place.zibId, { key }));
  }

  private insertFromElsewhere(target: EditorTreeNode, lines: readonly CopiedLine[], origin: LineOrigin): void {
    void holdingKeys(async () => {
      await bringFiles(lines, origin, this.parts.notes.knowledgeBaseId);
      this.insertCopies(target, linesFromElsewhere(lines, origin));
    });
  }

  insertCopies(target: EditorTreeNode, lines: readonly CopiedLine[]): void {
    const named = takeDocumentName(lines, target, this.parts);
    if (named) this.parts.texts.edit(target.zibId, named.name);
    const { edits, notes, tree } = this.parts;
    const isTodo = target !== tree.root && notes.look(target.zibId, target.portalId).todo && edits.isEmpty(target);
    this.insertAt(target, named?.lines ?? (isTodo ? lines.map(asTodo) : lines));
  }

  /**
   * Below the line, or in its place when it is empty. One that `isCleared`, as its words were pasted over, stays, for what hangs
   * on it, and has the first line's from now on. `keepsCaret`: see `insertLines`.
   */
  insertAt(target: EditorTreeNode, lines: readonly CopiedLine[], isCleared = false, keepsCaret = false): void {
    const { edits, notes, texts, tree } = this.parts;
    if (lines.length === 0 || !tree.has(target)) return;
    const { zibId } = target;
    const [{ children: _, kind, ...text }] = lines;
    const into = isCleared && !kind?.table && !kind?.isDivider ? target : undefined;
    if (into) texts.edit(zibId, richTextOfLine({ ...text, value: text.value ?? texts.textOf(zibId).value }));
    // The lines may have come over selected words, which undo brings back with the same step.
    const writeText = texts.writeOfNow(zibId);
    const alongWith = async () => {
      await writeText();
      if (into && kind && into !== tree.root) await notes.applyKind(zibId, kind);
    };
    const { parent, index } = this.placeAfter(target);
    const replaced = !isCleared && target !== tree.root && edits.makesWay(target) ? target : undefined;
    const { isAnsweredBelow, isCardItem, isPrivate } = notes.look(zibId, target.portalId);
    // In the place of private words they are private, too.
    const arePrivate = (isCleared || replaced) && parent !== target && isPrivate;
    const areAnswers = parent === target ? target !== tree.root && isAnsweredBelow : isCardItem;
    const kindHere = { ...(arePrivate && { isPrivate }), ...(areAnswers && { isCardItem: true }) };
    const isAside = ({ kind }: CopiedLine) => !arePrivate && (kind?.isDivider || kind?.isExtraDetail);
    const added =
      arePrivate || areAnswers
        ? lines.map((line) => (isAside(line) ? line : { ...line, kind: { ...line.kind, ...kindHere } }))
        : lines;
    const last = edits.insertLines(parent, index, added, { replaced, into, alongWith, keepsCaret });
    this.tellWhereAdded(target, last?.zibId);
  }

  /** What is put beside a line that was found, or refers to this document, lives where that does. */
  tellWhereAdded(target: EditorTreeNode, addedId: string | undefined): void {
    const { notes, tree, writes } = this.parts;
    if (target.portalId === tree.rootId || !addedId) return;
    void writes.whenIdle().then(async () => {
      const { tellWhereAdded } = await import("./added_elsewhere.ts");
      // An empty line has made way for what was added.
      const added = tree.has(target) ? undefined : tree.getNodeForZibAndPortal(addedId, target.portalId);
      await tellWhereAdded(addedId, added ?? target, notes);
    });
  }

  private get target(): EditorTreeNode | undefined {
    const { focus } = this.parts;
    return focus.selectedNodes.at(-1) ?? focus.node;
  }

  private async pasteFromElsewhere(paste: LinePaste, target: EditorTreeNode): Promise<void> {
    const { editor } = this.parts.focus;
    const place = editor && new KeptPlace(editor);
    const { pasteClipboardIntoEditor } = await loadPastedLines();
    await pasteClipboardIntoEditor(paste, { ...this.parts, clipboard: this }, target, place);
  }

  placeAfter(target: EditorTreeNode): { parent: EditorTreeNode; index: number } {
    const { edits, focus, tree } = this.parts;
    // A selected line stands for all below it.
    const isAsChild = target === tree.root || (edits.goesOnBelow(target) && focus.selectedNodes.length === 0);
    if (isAsChild) return { parent: target, index: 0 };
    return { parent: target.parentNode!, index: target.nodePositionAmongstSiblings + 1 };
  }

  /**
   * What is collapsed need not be in memory, and the browser wants the lines within the event. So it is asked for another, wherever the
   * user has clicked meanwhile.
   */
  private async copyAgainWith(unread: readonly string[], copy: (data: DataTransfer) => void): Promise<void> {
    const copiedSince = untilNextCopy();
    await holdingKeys(async () => {
      // The words of a table are read from its notes. Without those that were typed last, its copy would have them emptied.
      await writeAllEdits();
      // What the first event has got reaches the clipboard when that is over.
      await Promise.all([this.parts.notes.loadAllBelow(unread), waitOneTick()]);
      if (copiedSince.signal.aborted) return;
      this.isCopyingAgain = true;
      try {
        copyByEvent(copy);
      } finally {
        this.isCopyingAgain = false;
      }
    });
  }

  /** Portals and columns stand for the lines in them. */
  private copiedLines(nodes: readonly EditorTreeNode[], reading: CopyReading): CopiedLine[] {
    const { notes } = reading;
    return nodes.flatMap((node) => {
      const { zibId, portalId, childrenNodes } = node;
      if (childrenNodes.length === 0) {
        // What was deleted below it a moment ago may still be listed.
        if (!this.parts.writes.isIdle && !notes.isClosed(zibId, portalId) && notes.allListed(zibId).zibIds.length > 0)
          reading.unread.push(zibId);
        return copiedWithAllBelow(zibId, reading);
      }
      const type = notes.typeOf(zibId);
      if (type === EditorNodeType.PORTAL) reading.portals.add(zibId);
      const children = this.copiedLines(childrenNodes, reading);
      if (type !== EditorNodeType.ZIB) return children;
      const values = copiedAlong(notes.valuesOutOfSight?.(zibId) ?? [], reading);
      return copiedLine(zibId, [...values, ...children], reading);
    });
  }
}

/** What comes in the place of an empty to-do goes on with the list, unless it is more than words. */
function asTodo(line: CopiedLine): CopiedLine {
  const { key, value, kind = {} } = line;
  const { codeLanguage, headingLevel, isDivider, isDocument, table, tableId, todo } = kind;
  const isOther = codeLanguage !== undefined || headingLevel || isDivider || isDocument || table || tableId || todo;
  return isOther || (key.length === 0 && !value) ? line : { ...line, kind: { ...kind, todo: "open" } };
}

/** Is aborted when something else is copied. To be called in the event of a copy. */
export function untilNextCopy(): AbortController {
  const copiedSince = new AbortController();
  for (const type of ["copy", "cut"])
    addEventListener(type, () => copiedSince.abort(), { capture: true, once: true, signal: copiedSince.signal });
  return copiedSince;
}

/** Only an event of the browser has a clipboard to write to. Nobody else hears of this one. */
export function copyByEvent(copy: (data: DataTransfer) => void): void {
  const write = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    copy(event.clipboardData!);
  };
  addEventListener("copy", write, { capture: true });
  document.execCommand("copy");
  removeEventListener("copy", write, { capture: true });
}

/**
 * The editor inserts it next, as this leaves it. What is typed behind it is a step of its own. `withBack`: that of a card makes one
 * there.
 */
export function writeWhenInserted(
  paste: LinePaste,
  { notes, texts, writes }: OutlineParts,
  noteId: () => string,
  withBack = false,
): void {
  const cutFrom = paste.cutFrom === noteId() ? undefined : paste.cutFrom;
  const left = cutFrom ? texts.richTextOf(cutFrom) : [];
  const around = [...texts.richTextOf(noteId()), ...left];
  // Each line counts the blanks of its formulas: two of one name would share a card.
  const { text: moved, newIds } = withFreeLatexClozes({ key: paste.richText ?? [] }, { key: around });
  if (newIds.size > 0) paste.richText = moved.key;
  const staying = clozeIdentifiersInText(left);
  const renamed = new Map([...newIds].filter(([id]) => !staying.includes(id)));
  queueMicrotask(() => {
    const zibId = noteId();
    if (cutFrom) {
      const writeTexts = [cutFrom, zibId].map((id) => texts.writeOfNow(id));
      void writes.add("pasteCutWords", async () => {
        for (const write of writeTexts) await write();
        if (renamed.size > 0) await notes.renameClozes(cutFrom, notes.text(cutFrom), renamed);
        await notes.moveCards(cutFrom, zibId, withBack, clozeIdentifiersInText(moved.key));
      });
    } else texts.endTyping();
    const text = lineTextOf(moved.key);
    if (hasLinkedDrawings(text)) void writes.whenIdle().then(() => notes.keepImages(zibId, text));
  });
}

/** For places outside of outlines, and those in lines that take nothing but words. */
export function leaveCutOf({ entries }: LinePaste): void {
  const cut = waitingCut.find(entries);
  if (cut) void leaveCut(cut);
}

/** Only a copy comes. */
async function leaveCut(cut: Cut): Promise<void> {
  waitingCut.end(cut);
  (await import("./stored_cut.ts")).cutStays(cut);
}

type PastedLines = typeof import("./paste_into_line.ts");
let pastedLines: PastedLines | undefined;

/** What reads other programs' texts. It comes as soon as the page has time, so that a paste is there within the frame. */
export async function loadPastedLines(): Promise<PastedLines> {
  pastedLines ??= await import("./paste_into_line.ts");
  return pastedLines;
}

/** One line of words, which the line editor puts at the caret itself. */
export function isPlainWords({ text, html }: LinePaste): boolean {
  return text !== "" && !html && !/[\n\\`*_~^{}[\]$#:;<>]|==|\(\(/.test(text);
}

/** Answers are some only among answers, wherever they are pasted. */
export function readCopied(json: string | undefined): Omit<CopiedLines, "copyId"> | undefined {
  const withoutCard = (line: CopiedLine): CopiedLine =>
    line.kind?.isCardItem ? { ...line, kind: { ...line.kind, isCardItem: false } } : line;
  try {
    const whole = json && json === askedTwice?.first ? askedTwice.whole : json;
    const { lines, origin } = JSON.parse(whole ?? "{}");
    if (!Array.isArray(lines) || !isOrigin(origin)) return undefined;
    const isOwn = origin.knowledgeBaseId === currentKnowledgeBaseId();
    const read = (each: unknown) => (isOwn ? withSources(readLines(each)) : readLines(each)).map(withoutCard);
    return { lines: lines.map(read), origin };
  } catch {
    return undefined;
  }
}

/** Behind a quotation stands the way to where it was marked, in the colour of the mark. */
function withSources(lines: readonly CopiedLine[]): CopiedLine[] {
  return lines.map((line) => {
    const { kind, key } = line;
    const children = withSources(line.children);
    if (!kind?.passageId) return { ...line, children };
    const source = { i: "q", _id: kind.passageId, pin: true } as const;
    return { key: [...key, " ", source], kind: { ...kind, highlight: undefined }, children };
  });
}
