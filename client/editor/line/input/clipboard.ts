import { drawnOn, textsOn, withStrokes } from "#client/model/payloads/copied_drawings.ts";
import { isRichTextDrawingItem } from "#client/model/rich_text/elements.ts";
import { toHTML } from "#client/model/rich_text/html.ts";
import { namesOfReferences, richTextToString, textForOthers } from "#client/model/rich_text/plain_text.ts";
import {
  hintMarks,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { withNamedSources } from "../../references/named_sources.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "../items/conversion.ts";
import { isTextItem, isWithoutText, isWorkInProgress, type LinearItem, textItem } from "../items/items.ts";
import { clozeAtSelection, clozeOf, isLink } from "../items/marks.ts";
import { itemsAtRange } from "../items/points.ts";
import { deleteRange, replaceSelection } from "../items/transforms.ts";
import type { LineEditor } from "../line_editor.ts";
import type { LinePaste } from "../line_inputs.ts";
import { copiedImages, notices, pastedWords } from "../needs.ts";
import { isRichText, withoutUnseenSigns } from "./foreign_text.ts";
import { isInCode } from "./typing_shortcuts.ts";

/** Carries the elements of a copied text through the clipboard, beside the words that other programs read. */
export const RICH_TEXT_ATTRIBUTE = "data-kessaro-rich-text";
/** References and images are found in their own knowledge base only. */
const KNOWLEDGE_BASE_ATTRIBUTE = "data-kessaro-knowledge-base";
const NAMES_ATTRIBUTE = "data-kessaro-names";
/** Of words that were cut: the note from which. What was learnt of them goes along. */
const CUT_FROM_ATTRIBUTE = "data-kessaro-cut-from";

export function listenToClipboard(line: LineEditor, signal: AbortSignal): void {
  line.element.addEventListener("copy", (event) => copySelection(line, event), { signal });
  line.element.addEventListener(
    "cut",
    (event) => {
      if (!copySelection(line, event, !line.inputs.readOnly) || line.inputs.readOnly) return;
      line.endTyping();
      const { core } = line;
      core.correctedId = core.text[core.selection!.anchor.path]?.elementId;
      deleteRange(core, core.selection!);
    },
    { signal },
  );
  line.element.addEventListener("paste", (event) => paste(line, event, event.clipboardData), { signal });
  // Lines are dragged by their bullets. A dragged piece of text would be moved behind the editor's back.
  line.element.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
  line.element.addEventListener("drop", (event) => drop(line, event), { signal });
}

function copySelection(line: LineEditor, event: ClipboardEvent, isCut = false): boolean {
  line.captureSelection();
  const { selection } = line.core;
  if (!event.clipboardData || !selection || selection.isCollapsed()) return false;
  const selected = linearEditorTextToRichText(itemsAtRange(line.core, selection));
  const richText = withStrokes(selected, currentKnowledgeBaseId());
  event.clipboardData.setData("text/plain", textForOthers(richText, { latexDelimiters: true, pinsAsSeen: true }));
  const cutFrom = isCut ? line.inputs.place?.text?.noteId() : undefined;
  // Who selects the answer of a card alone has copied no delimiter.
  const seen = line.core.delimiterPath < 0 ? withNamedSources(richText) : richText;
  event.clipboardData.setData("text/html", richTextToClipboardHtml(richText, cutFrom, seen));
  copiedImages().copyAlong(event.clipboardData);
  event.preventDefault();
  event.stopPropagation();
  return true;
}

function paste(line: LineEditor, event: Event, data: DataTransfer | null): void {
  if (!data) return;
  event.preventDefault();
  event.stopPropagation();
  if (line.inputs.readOnly) return;
  const pasted = readPaste(data);
  line.endCurrentActiveComposition();
  line.captureSelection();
  line.endTyping();
  const { core } = line;
  if (holdsNoDrawing(line, pasted)) pasteWordsOnDrawing(line, pasted);
  else if (isInCode(line)) {
    if (pasted.text) replaceSelection(core, line.inputs.codeOfPaste?.(pasted) ?? pastedWords().take(pasted));
  } else if (takesWordsOnly(line, pasted) && pasted.text.trim()) {
    replaceSelection(core, pastedWords().take(pasted).trim().replace(/\s+/g, " "));
  } else if (!line.offer((plugin) => plugin.pasteData?.(pasted)) && !line.inputs.onPaste?.(pasted)) {
    if (pasted.richText) line.commands.insertNodes(fittingItems(line, pasted.richText));
    else if (pasted.text) line.commands.insertText(pastedWords().take(pasted));
  }
  requestAnimationFrame(() => line.scrollIfFocusPointCovered());
}

const copiedTextIn = ({ richText, elsewhere }: LinePaste): RichText => richText ?? elsewhere?.richText ?? [];

const holdsNoDrawing = (line: LineEditor, pasted: LinePaste): boolean =>
  (isInCode(line) || !line.inputs.place?.holds.has("picture")) && copiedTextIn(pasted).some(isRichTextDrawingItem);

function pasteWordsOnDrawing({ core }: LineEditor, pasted: LinePaste): void {
  const wordsOn = (item: RichTextItem) => drawnOn(item).map((drawn) => richTextToString(textsOn([drawn])));
  const words = copiedTextIn(pasted).map((item) =>
    isRichTextDrawingItem(item)
      ? wordsOn(item).filter(Boolean).join("\n")
      : richTextToString([item], { excludeImages: true }),
  );
  if (words.some((each) => each.trim())) replaceSelection(core, words.join(""));
  else notices().info(translate("Only words can be pasted here."));
}

/** An open search and a hint would be cut in two by anything else, and a cloze by what can't be a part of it. */
function takesWordsOnly({ core }: LineEditor, { richText }: LinePaste): boolean {
  if (!core.selection) return false;
  const { start, end } = core.selection;
  const item = core.text[start.path];
  if (!isTextItem(item) || start.path !== end.path) return false;
  const isInCloze = item[RichTextMark.CLOZE] && (isWithoutText(item) || start.offset < item.text.length);
  const isCutByPaste = isInCloze && !(richText && richTextToLinearEditorText(richText).every(fitsInCloze));
  return Boolean(isCutByPaste) || hintMarks.some((mark) => item[mark]) || isWorkInProgress(item);
}

const fitsInCloze = (item: LinearItem) =>
  item.i !== RichTextElementKind.CARD_DELIMITER && !isLink(item) && !clozeOf(item);

/** What may come in the place of the selected words. A line has one delimiter, and one half of it has none. */
export function fittingItems({ core, inputs }: LineEditor, richText: RichText): LinearItem[] {
  const cloze = clozeAtSelection(core);
  const isDelimiter = ({ i }: LinearItem) => i === RichTextElementKind.CARD_DELIMITER;
  const selected = core.selection ? itemsAtRange(core, core.selection) : [];
  const staysCard = core.delimiterPath >= 0 && !selected.some(isDelimiter);
  let hasDelimiter = staysCard || inputs.keyOnlyMode || inputs.valueOnlyMode;
  return richTextToLinearEditorText(richText).map((item) => {
    if (cloze && fitsInCloze(item)) return { ...item, [RichTextMark.CLOZE]: cloze };
    if (!isDelimiter(item)) return item;
    if (hasDelimiter) return textItem(richTextToString([item]));
    hasDelimiter = true;
    return item;
  });
}

/** Text dragged here from elsewhere. Files are the owner's. */
function drop(line: LineEditor, event: DragEvent): void {
  const types = event.dataTransfer?.types ?? [];
  if (types.includes("text/plain") && !types.includes("Files")) dropOnLine(line, event);
}

/** Pastes what is dropped at the place of the pointer. */
export function dropOnLine(line: LineEditor, event: DragEvent): void {
  const place = document.caretRangeFromPoint(event.clientX, event.clientY);
  const point =
    place && line.view.selectionOf(place.startContainer, place.startOffset, place.endContainer, place.endOffset);
  line.focus();
  if (point) line.core.setSelection(point);
  paste(line, event, event.dataTransfer);
}

/** To be called in the event: it is empty afterwards. */
export function readPaste(data: DataTransfer): LinePaste {
  const entries: Record<string, string> = {};
  for (const type of data.types) if (type !== "Files") entries[type] = data.getData(type);
  const html = entries["text/html"] ?? "";
  return {
    text: plainTextOf(entries["text/plain"] ?? ""),
    html,
    entries,
    files: [...data.files],
    ...richTextFromClipboardHtml(html),
  };
}

export function plainTextOf(pasted: string): string {
  if (isCanvasWithoutWords(pasted)) return "";
  return withoutUnseenSigns(pasted).replace(/\r\n?|[\v\f]/g, "\n");
}

/** `seen`: what other programs show of it. */
export function richTextToClipboardHtml(richText: RichText, cutFrom?: string, seen = richText): string {
  // In a document without a window, nothing that the text names is fetched.
  const holder = document.implementation.createHTMLDocument().createElement("span");
  holder.setAttribute(RICH_TEXT_ATTRIBUTE, JSON.stringify(richText));
  holder.setAttribute(KNOWLEDGE_BASE_ATTRIBUTE, currentKnowledgeBaseId());
  const named = [...richText, ...textsOn(richText.flatMap(drawnOn))];
  holder.setAttribute(NAMES_ATTRIBUTE, JSON.stringify(namesOfReferences(named, currentKnowledgeBaseId())));
  if (cutFrom) holder.setAttribute(CUT_FROM_ATTRIBUTE, cutFrom);
  holder.innerHTML = toHTML(seen);
  return holder.outerHTML;
}

/** Any page can write this attribute, so only well-formed elements of known kinds come in. */
function richTextFromClipboardHtml(html: string): Pick<LinePaste, "cutFrom" | "elsewhere" | "richText"> | undefined {
  if (!html.includes(RICH_TEXT_ATTRIBUTE)) return undefined;
  const parsed = new DOMParser().parseFromString(html, "text/html");
  const holders = Document.prototype.querySelectorAll.call(parsed, `[${RICH_TEXT_ATTRIBUTE}]`);
  // With more than one, or with text around it, the clipboard holds more than one copied line.
  if (holders.length !== 1 || holders[0].textContent.trim() !== parsed.body.textContent.trim()) return undefined;
  const knowledgeBaseId = holders[0].getAttribute(KNOWLEDGE_BASE_ATTRIBUTE);
  try {
    const richText: unknown = JSON.parse(holders[0].getAttribute(RICH_TEXT_ATTRIBUTE)!);
    if (!isRichText(richText)) return undefined;
    if (!knowledgeBaseId || knowledgeBaseId === currentKnowledgeBaseId())
      return { richText, cutFrom: holders[0].getAttribute(CUT_FROM_ATTRIBUTE) ?? undefined };
    const names: unknown = JSON.parse(holders[0].getAttribute(NAMES_ATTRIBUTE) ?? "{}");
    return { elsewhere: { richText, origin: { knowledgeBaseId, names } } };
  } catch {
    return undefined;
  }
}

/** Items of a canvas among which there are no words. They are there for other canvases. */
const isCanvasWithoutWords = (pasted: string): boolean =>
  pasted.startsWith('{"items":[{"') && pasted.includes('],"origin":{"knowledgeBaseId":');
