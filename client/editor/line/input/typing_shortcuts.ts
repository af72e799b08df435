import { hintMarks, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { newClozeId } from "../editor_commands.ts";
import { isBehindStruck, typeBesideEnded } from "../items/ended_marks.ts";
import { openClozeHintAtCaret } from "../items/hints.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWorkInProgress,
  itemLength,
  type LinearItem,
  nextElementId,
  withoutPlaceholder,
} from "../items/items.ts";
import type { LinearEditor } from "../items/linear_editor.ts";
import { applyMarkToRange, clozeOf, hasMarkAtSelectionAnchor } from "../items/marks.ts";
import { pointToOffset, sliceItems } from "../items/points.ts";
import { deleteRange, insertNode, makeDelete, setSelectionOffset } from "../items/transforms.ts";
import type { LineEditor } from "../line_editor.ts";
import type { LineEditorPlugin } from "../line_inputs.ts";
import { halfWidth } from "./half_width.ts";
import { openBraces } from "./opening_signs.ts";

export interface TypingShortcutInputs {
  /** The line now has a card delimiter. The typed sequence says which way the card goes and what it is. */
  onSelectDelimiter?(sequence: string): void;
  /** Square brackets make clozes too, for users who don't like to reach for the braces. */
  usesBracketForCloze?(): boolean;
  /** A single bracket typed twice at a bare caret means something else. */
  isBracketForTags?(): boolean;
  /** The user has switched flashcards off. */
  dontAllowCards?(): boolean;
  /** For a line that may be without its bullet: gives it back. */
  onSetNoBullet?(noBullet: false): void;
  hasNoBullet?(): boolean;
}

/** Typed in place of a menu: the second character of a pair turns the pair into what it stands for. */
export function typingShortcuts(inputs: TypingShortcutInputs = {}): (line: LineEditor) => LineEditorPlugin {
  return (line) => ({
    onBeforeInputText(_, { data }) {
      const { core } = line;
      const covered = coveredByBrace;
      coveredByBrace = undefined;
      if (!core.selection || !takesSigns(line)) return false;
      if (!core.selection.isCollapsed()) {
        coveredByBrace = { line, sign: data, items: line.commands.selectedItems };
        return false;
      }
      const firstTypedAt = typedAt;
      typedAt = core.text[core.selection.anchor.path]!.elementId;
      if (data !== "}") bringBracesBack(line);
      if (data === " ") return bringBulletBack(line, inputs);
      if (inputs.dontAllowCards?.()) return false;
      const typed = halfWidth(core.charBeforeSelection() + data);
      const isBracket = inputs.usesBracketForCloze?.() && (typed === "[[" || typed === "]]");
      const pair = isBracket ? { "[[": "{{", "]]": "}}" }[typed]! : typed;
      if (pair === "{{" && covered?.line === line && covered.sign === data) return coverAgain(line, covered.items);
      if (isBracket && typed === "[[" && inputs.isBracketForTags?.()) return false;
      if (pair === "((") return openHint(line, firstTypedAt);
      if ((pair === "))" || pair === "}}") && (endHint(line) || isClosedByHint(line, pair))) return true;
      // Whoever meant the signs as they stand takes back only what became of them.
      const keepSigns = () => {
        line.commands.insertText(data);
        line.endTyping();
        makeDelete(core, -1);
      };
      if (pair === "{{" || pair === "}}") return beginOrEndCloze(line, pair === "{{", keepSigns);
      return delimiterSequences.has(pair) && !isOfTitle(core, data) && insertDelimiter(line, pair, inputs, keepSigns);
    },
  });
}

/** Forward, backward, both ways, concept, descriptor. */
const delimiterSequences: ReadonlySet<string> = new Set([">>", "<<", "<>", "::", ";;"]);

/** "《》" with a title to come, or the end of "《A《B》》": the same keys write delimiters. */
function isOfTitle(core: LinearEditor, typed: string): boolean {
  const before = core.charBeforeSelection(core.length);
  const signs = before.slice(-1) + typed;
  const isOpen = before.split("《").length > before.slice(0, -1).split("》").length;
  return signs === "《》" || (signs === "》》" && isOpen);
}

const bulletMarkers: ReadonlySet<string> = new Set(["-", "*", "+"]);

/** Whether pairs of signs mean something at the caret: not in code, and not in the words that are being looked up. */
export function takesSigns(line: LineEditor): boolean {
  const { selection, text } = line.core;
  return !isInCode(line) && !(selection && isWorkInProgress(text[selection.anchor.path]));
}

export function isInCode({ core, inputs }: LineEditor): boolean {
  if (inputs.isCode?.()) return true;
  return hasMarkAtSelectionAnchor(core, RichTextMark.INLINE_CODE) || hasMarkAtSelectionAnchor(core, RichTextMark.CODE);
}

/** The item at whose end, or in which, the last sign was typed. */
let typedAt: string | undefined;

function openHint({ core }: LineEditor, firstTypedAt: string | undefined): boolean {
  const { path, offset } = core.selection!.anchor;
  const before = core.text[path - 1];
  // The first bracket is no part of a cloze that was finished before.
  const isBehindCloze = offset === 1 && before && before.elementId === firstTypedAt && clozeOf(before);
  if (!isBehindCloze && !hasMarkAtSelectionAnchor(core, RichTextMark.CLOZE)) return false;
  makeDelete(core, -1);
  return openClozeHintAtCaret(core);
}

/** The first brace has taken the place of selected text, which the second one brings back as a cloze. */
let coveredByBrace: { line: LineEditor; sign: string; items: readonly LinearItem[] } | undefined;

function coverAgain(line: LineEditor, items: readonly LinearItem[]): boolean {
  const { commands, core } = line;
  makeDelete(core, -1);
  const start = pointToOffset(core, core.selection!.anchor);
  commands.insertNodes(items);
  coverWords(line, start, core.selectionOffsets()!.focus);
  return true;
}

function coverWords({ commands, core }: LineEditor, start: number, end: number): void {
  core.setSelection(core.selectionAt(start, end));
  commands.insertClozeCard();
  setSelectionOffset(core, end);
  // The user writes on behind it.
  applyMarkToRange(core, RichTextMark.CLOZE, undefined);
}

/** What is typed next stands behind the hint. */
function endHint({ core }: LineEditor): boolean {
  const mark = hintMarks.find((each) => hasMarkAtSelectionAnchor(core, each));
  if (!mark) return false;
  makeDelete(core, -1);
  applyMarkToRange(core, mark, undefined);
  return true;
}

/** "{{answer((hint))}}": the cloze has ended where its hint began. */
function isClosedByHint({ core }: LineEditor, pair: string): boolean {
  const { path, offset } = core.selection!.anchor;
  const before = core.text[path - 1];
  if (pair !== "}}" || offset !== 1 || !isTextItem(before) || !before[RichTextMark.CLOZE_HINT]) return false;
  makeDelete(core, -1);
  // The caret is at the end of the hint again.
  applyMarkToRange(core, RichTextMark.CLOZE_HINT, undefined);
  return true;
}

/** The one that was begun last, until it ends. */
let openCloze: { line: LineEditor; id: string } | undefined;

/** References and formulas come into it, too, and what is typed behind them. */
export const isBeingWritten = (line: LineEditor, cloze: string): boolean =>
  openCloze?.line === line && openCloze.id === cloze;

function beginOrEndCloze(line: LineEditor, begins: boolean, keepSigns: () => void): boolean {
  const { core } = line;
  if (hasMarkAtSelectionAnchor(core, RichTextMark.CLOZE) === begins) return !begins && closeLate(line, keepSigns);
  // "{{x^{2}}}" ends with the last of its braces.
  if (!begins && core.charBeforeSelection() === "}" && openBraces(wordsOfCloze(core).slice(0, -1)) > 0) return false;
  if (begins) keepSigns();
  makeDelete(core, -1);
  if (!begins) core.endedItems.add(core.text[core.selection!.anchor.path]!.elementId);
  // The first brace was none of the struck words before it.
  if (begins && isBehindStruck(core)) typeBesideEnded(core, EMPTY_ITEM_PLACEHOLDER);
  openCloze = begins ? { line, id: newClozeId() } : undefined;
  applyMarkToRange(core, RichTextMark.CLOZE, openCloze?.id);
  return true;
}

/** What stands behind the braces that came back last, up to the one which closes. Void items have a length and no words. */
let notClosed: { words: string; length: number } | undefined;

/** Somebody has noticed that the second brace of "{{answer} " is missing, and types it. */
function closeLate(line: LineEditor, keepSigns: () => void): boolean {
  const { core } = line;
  const { words = "", length = 0 } = notClosed ?? {};
  if (length < 2 || core.charBeforeSelection(length + 2) !== `{{${words}`) return false;
  keepSigns();
  makeDelete(core, -1);
  const end = core.selectionOffsets()!.focus - 2;
  const start = end - length + 1;
  setSelectionOffset(core, start, start + 2);
  makeDelete(core, -1);
  coverWords(line, start, end);
  return true;
}

/** Of the cloze at the caret, up to there. */
function wordsOfCloze(core: LinearEditor): string {
  const { focus } = core.selectionOffsets()!;
  return core.charBeforeSelection(focus - startOfCloze(core));
}

function startOfCloze({ selection, text }: LinearEditor): number {
  const id = clozeOf(text[selection!.anchor.path]!);
  return pointToOffset({ text }, { path: text.findIndex((item) => clozeOf(item) === id), offset: 0 });
}

/** "{{a},{a,b}}" is a set of sets. That shows at the first sign behind a brace that closes one of those which began the cloze. */
function bringBracesBack(line: LineEditor): void {
  const { core } = line;
  const id = clozeOf(core.text[core.selection!.anchor.path]!);
  const isOpen = id !== undefined && isBeingWritten(line, id);
  if (!isOpen || core.charBeforeSelection() !== "}" || openBraces(wordsOfCloze(core)) >= 0) return;
  const [start, { focus: caret }] = [startOfCloze(core), core.selectionOffsets()!];
  notClosed = { words: wordsOfCloze(core), length: caret - start };
  setSelectionOffset(core, start, caret);
  applyMarkToRange(core, RichTextMark.CLOZE, undefined);
  setSelectionOffset(core, start);
  line.commands.insertText("{{");
  setSelectionOffset(core, caret + 2);
}

function insertDelimiter(
  line: LineEditor,
  sequence: string,
  inputs: TypingShortcutInputs,
  keepSigns: () => void,
): boolean {
  const { core } = line;
  const isOneSide = line.inputs.keyOnlyMode || line.inputs.valueOnlyMode;
  const isInCloze =
    [RichTextMark.CLOZE, ...hintMarks].some((mark) => hasMarkAtSelectionAnchor(core, mark)) && !isAtEndOfItem(line);
  if (isOneSide || isInCloze || core.delimiterPath >= 0) return false;
  keepSigns();
  makeDelete(core, -1);
  const isEmpty = core.length === 0;
  insertNode(core, { i: RichTextElementKind.CARD_DELIMITER, elementId: nextElementId() });
  // In an empty line the front comes first.
  if (isEmpty) setSelectionOffset(core, 0);
  inputs.onSelectDelimiter?.(sequence);
  return true;
}

function isAtEndOfItem({ core }: LineEditor): boolean {
  const { path, offset } = core.selection!.anchor;
  return offset >= itemLength(core.text[path]);
}

function bringBulletBack({ core }: LineEditor, { hasNoBullet, onSetNoBullet }: TypingShortcutInputs): boolean {
  if (!onSetNoBullet || !hasNoBullet?.()) return false;
  const caret = pointToOffset(core, core.selection!.anchor);
  const before = sliceItems(core.text, 0, caret);
  if (!before.every(isTextItem)) return false;
  const typed = withoutPlaceholder(before.map(({ text }) => text).join("")).trim();
  if (!bulletMarkers.has(typed)) return false;
  onSetNoBullet(false);
  deleteRange(core, { start: { path: 0, offset: 0 }, end: core.selection!.anchor });
  return true;
}
