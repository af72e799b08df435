import type { RichText } from "#client/records/rich_text.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import { tableOfHtml } from "../../clipboard/html/html_tables.ts";
import { checkIfPastedTextIsFlashcards } from "../../clipboard/pasted_flashcards.ts";
import { asksBeforePaste, isPasteWanted, linesOfPaste, pieceOfPaste } from "../../clipboard/pasted_lines.ts";
import { namesIn } from "../../clipboard/unsettled_text.ts";
import { isInCode } from "../../line/input/typing_shortcuts.ts";
import type { KeptPlace } from "../../line/kept_place.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import type { LineText } from "../../line/needs.ts";
import { showTitleOfPage } from "../../references/page_titles.ts";
import type { LineEdits } from "../editing/line_edits.ts";
import type { OutlineParts } from "../editing/outline_parts.ts";
import { pastedTables } from "../needs.ts";
import { type OutlineOnScreen, outlinesOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { takeDocumentName } from "./document_name.ts";
import type { LineClipboard } from "./line_clipboard.ts";

export { asksBeforePaste, isPasteWanted };

type Outline = OutlineParts & {
  edits: LineEdits;
  clipboard: Pick<LineClipboard, "insertAt" | "placeAfter">;
};

/**
 * What comes from another program. A piece of a text goes to the caret. Lines come below this one or in its place, and
 * right behind the delimiter of a card they are its answers. Without a `place`, whole lines are selected.
 */
export async function pasteClipboardIntoEditor(
  paste: LinePaste,
  outline: Outline,
  target: EditorTreeNode,
  place: KeptPlace | undefined,
): Promise<void> {
  const { edits, notes, texts, tree } = outline;
  // The next key, perhaps the one for undo, is meant for the lines that come.
  const rest = await holdingKeys(async () => {
    const onScreen = [...outlinesOnScreen].find(({ controller }) => controller.tree === tree);
    const hasRoom = pastedTables().areDrawn && onScreen?.controller.placeOf(target).holds.has("table");
    const outlineForTables = hasRoom ? onScreen : undefined;
    if (outlineForTables && (await pasteTable(paste, outlineForTables, place))) return undefined;
    const isInEmptyLine = target !== tree.root && edits.isEmpty(target);
    const goesOnWithList = isInEmptyLine && notes.look(target.zibId, target.portalId).isListItem;
    const read = await linesOfPaste(paste, { hasTables: outlineForTables !== undefined, goesOnWithList });
    const words = paste.text.trim();
    // ">" and "-" alone mean themselves.
    const lines = words && read.every(isWithoutWords) ? [{ key: [words], children: [] }] : read;
    const [line] = lines;
    if (!line) {
      // Nothing but blanks.
      return /^[ \t]+$/.test(paste.text) ? () => place?.insert([paste.text]) : undefined;
    }
    if (place && isPiece(lines) && !(line.kind && isInEmptyLine)) {
      const isWholeText = texts.isEmpty(target.zibId) && !line.value;
      return async () => {
        const piece = isWholeText ? wholeTextOf(line) : await pieceOfPaste(paste);
        await insertPiece(piece, outline, place);
        void showTitleOfPage(piece.key, place, texts);
      };
    }
    const insert = () => insertLines(lines, paste, outline, target, place);
    if (asksBeforePaste(lines)) return async () => void ((await isPasteWanted(lines)) && (await insert()));
    await insert();
    return undefined;
  });
  await rest?.();
}

/** Into a text that is no line. Answers the lines for which it has no room. */
export async function pastePiece(
  paste: LinePaste,
  { notes, texts, writes }: Pick<OutlineParts, "notes" | "texts" | "writes">,
  place: KeptPlace,
): Promise<readonly CopiedLine[]> {
  const lines = await linesOfPaste(paste);
  if (lines.length > 0 && !isPiece(lines)) return lines;
  // A text without a back has no use for signs that would begin one.
  const hasBack = lines[0]?.value !== undefined;
  const isPlain = hasBack || lines.length === 0;
  const { key } = isPlain ? { key: [paste.text.trim()] } : await pieceOfPaste(paste, { isCell: true });
  const text = await notes.settle({ key });
  await place.insert(text.key);
  texts.endTyping();
  // A cell has a note only from its first words on, and its images are looked for there.
  void writes.whenIdle().then(() => notes.keepImages(place.zibId, text));
  void showTitleOfPage(key, place, texts);
  return [];
}

/** A block of cells stays one. Answers whether it was one. */
async function pasteTable(
  { entries, html }: LinePaste,
  outline: OutlineOnScreen,
  place: KeptPlace | undefined,
): Promise<boolean> {
  if (!html || (place && isInCode(place.line))) return false;
  const table = await tableOfHtml(html);
  if (table) await pastedTables().insert(table, outline, entries);
  return table !== undefined;
}

async function insertLines(
  pasted: readonly CopiedLine[],
  paste: LinePaste,
  outline: Outline,
  target: EditorTreeNode,
  place: KeptPlace | undefined,
): Promise<void> {
  const { clipboard, edits, notes, texts, tree } = outline;
  if (!tree.has(target)) return;
  const named = takeDocumentName(pasted, target, outline);
  if (named) {
    const name = await notes.settle({ key: named.name });
    texts.edit(target.zibId, name.key);
    notes.keepImages(target.zibId, name);
  }
  let { lines } = named ?? { lines: pasted };
  const before = texts.textOf(target.zibId);
  place?.removeSelectedText();
  const { key, value } = texts.textOf(target.zibId);
  if (value && isBlank(value) && place?.line.core.isCursorAfterDelimiter() && target !== tree.root) {
    texts.edit(target.zibId, key);
    const answers = lines.map((each) => ({ ...each, kind: { ...each.kind, isCardItem: true } }));
    edits.insertLines(target, 0, answers, { alongWith: texts.writeOfNow(target.zibId) });
    return;
  }
  // They go on with the list or the answer that the empty line has begun.
  const { isCardItem, isListItem, isPrivate, todo } = notes.look(target.zibId, target.portalId);
  const begun = { ...(isCardItem && { isCardItem }), ...(isListItem && { isListItem }), ...(todo && { todo }) };
  const isInEmptyLine = target !== tree.root && edits.isEmpty(target);
  const goesOn = isInEmptyLine && Object.keys(begun).length > 0;
  // An empty line gives way to what comes.
  const { zibId: parentId } = clipboard.placeAfter(target).parent;
  if (goesOn) lines = lines.map((each) => ({ ...each, kind: { ...begun, ...each.kind } }));
  const isCleared = lostName(before, texts.textOf(target.zibId), lines) || (isInEmptyLine && !edits.makesWay(target));
  if (isCleared) {
    const [first, ...others] = lines;
    const text = await notes.settle(first);
    notes.keepImages(target.zibId, text);
    lines = [{ ...first, ...text }, ...others];
  }
  clipboard.insertAt(target, withLineBehindTable(lines), isCleared);
  if (!isPrivate) void checkIfPastedTextIsFlashcards({ text: paste.text, lines, parentId });
}

/** A table at the end has no place for the caret: whoever writes or pastes on would do so above it. */
function withLineBehindTable(lines: readonly CopiedLine[]): CopiedLine[] {
  const last = lines.at(-1);
  if (last?.kind?.table) return [...lines, { key: [], children: [] }];
  return last ? lines.with(-1, { ...last, children: withLineBehindTable(last.children) }) : [];
}

const isBlank = (text: RichText) => text.every((item) => typeof item === "string" && !item.trim());

/** Whether the first of the lines is to be its name: others may refer to it, and cards ask for it. */
export function lostName(before: LineText, { key, value }: LineText, [first]: readonly CopiedLine[]): boolean {
  if (key.length === 0 && value === undefined) return before.key.length > 0 || before.value !== undefined;
  // Its back stays, so one that has a back as well comes below.
  return isBlank(key) && !isBlank(before.key) && first.value === undefined;
}

/** A title has no use for what signs at its start say, but its tags and footnotes have left its words. */
function wholeTextOf({ key, kind: { tags, footnotes } = {} }: CopiedLine): Omit<CopiedLine, "children"> {
  return { key, kind: { ...(tags && { tags }), ...(footnotes && { footnotes }) } };
}

const isWithoutWords = ({ key, value, kind = {}, children }: CopiedLine) =>
  key.length === 0 && !value && children.length === 0 && Object.keys(kind).every((name) => name === "isListItem");

function isPiece([{ children, kind }, ...others]: readonly CopiedLine[]): boolean {
  const isBlock = kind?.codeLanguage !== undefined || kind?.isDivider || kind?.table;
  return others.length === 0 && children.length === 0 && !isBlock;
}

async function insertPiece(piece: Omit<CopiedLine, "children">, outline: Outline, place: KeptPlace): Promise<void> {
  const { notes, texts, writes } = outline;
  const { zibId } = place;
  const { kind } = piece;
  const text = await notes.settle({ key: piece.key });
  await place.insert(text.key);
  texts.endTyping();
  notes.keepImages(zibId, text);
  if (!kind || Object.keys(kind).length === 0) return;
  const write = async () => {
    await texts.flush(zibId);
    await notes.applyKind(zibId, kind);
  };
  await writes.add("pasteIntoLine", write, () => notes.findNamed(namesIn([{ key: [], kind, children: [] }])));
}
