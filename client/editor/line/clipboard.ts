import { toHTML } from "#client/model/rich_text/html.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { type RichText, type RichTextElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "./conversion.ts";
import type { LineEditor } from "./line_editor.ts";
import type { LinePaste } from "./line_inputs.ts";
import { itemsAtRange } from "./points.ts";
import { deleteRange, insertNodes, replaceSelection } from "./transforms.ts";

/** Carries the elements of a copied text through the clipboard, beside the words that other programs read. */
const RICH_TEXT_ATTRIBUTE = "data-kessaro-rich-text";

export function listenToClipboard(line: LineEditor, signal: AbortSignal): void {
  line.element.addEventListener("copy", (event) => copySelection(line, event), { signal });
  line.element.addEventListener(
    "cut",
    (event) => {
      if (copySelection(line, event)) deleteRange(line.core, line.core.selection!);
    },
    { signal },
  );
  line.element.addEventListener("paste", (event) => paste(line, event, event.clipboardData), { signal });
  // Lines are dragged by their bullets. A dragged piece of text would be moved behind the editor's back.
  line.element.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
  line.element.addEventListener("drop", (event) => drop(line, event), { signal });
}

function copySelection(line: LineEditor, event: ClipboardEvent): boolean {
  line.captureSelection();
  const { selection } = line.core;
  if (!event.clipboardData || !selection || selection.isCollapsed()) return false;
  const richText = linearEditorTextToRichText(itemsAtRange(line.core, selection));
  event.clipboardData.setData("text/plain", richTextToString(richText));
  event.clipboardData.setData("text/html", richTextToClipboardHtml(richText));
  event.preventDefault();
  event.stopPropagation();
  return true;
}

function paste(line: LineEditor, event: Event, data: DataTransfer | null): void {
  if (!data) return;
  event.preventDefault();
  event.stopPropagation();
  const pasted = readPaste(data);
  line.captureSelection();
  if (line.offer((plugin) => plugin.pasteData?.(pasted)) || line.inputs.onPaste?.(pasted)) return;
  if (pasted.richText) pasteRichText(line, pasted.richText);
  else if (pasted.text) replaceSelection(line.core, pasted.text);
}

function pasteRichText(line: LineEditor, richText: RichText): void {
  const { core } = line;
  if (core.selection && !core.selection.isCollapsed()) deleteRange(core, core.selection);
  insertNodes(core, richTextToLinearEditorText(richText));
}

/** Text dragged here from elsewhere. Files are the owner's. */
function drop(line: LineEditor, event: DragEvent): void {
  if (!event.dataTransfer?.types.includes("text/plain")) return;
  const place = document.caretRangeFromPoint(event.clientX, event.clientY);
  const point =
    place && line.view.selectionOf(place.startContainer, place.startOffset, place.endContainer, place.endOffset);
  if (!point) return;
  line.focus();
  line.core.setSelection(point);
  paste(line, event, event.dataTransfer);
}

/** To be called in the event: it is empty afterwards. */
export function readPaste(data: DataTransfer): LinePaste {
  const entries: Record<string, string> = {};
  for (const type of data.types) if (type !== "Files") entries[type] = data.getData(type);
  const html = entries["text/html"] ?? "";
  return {
    text: (entries["text/plain"] ?? "").replaceAll("\r\n", "\n"),
    html,
    entries,
    files: [...data.files],
    richText: richTextFromClipboardHtml(html),
  };
}

function richTextToClipboardHtml(richText: RichText): string {
  // In a document without a window, nothing that the text names is fetched.
  const holder = document.implementation.createHTMLDocument().createElement("span");
  holder.setAttribute(RICH_TEXT_ATTRIBUTE, JSON.stringify(richText));
  holder.innerHTML = toHTML(richText);
  return holder.outerHTML;
}

/** Any page can write this attribute, so only well-formed elements of known kinds come in. */
function richTextFromClipboardHtml(html: string): RichText | undefined {
  if (!html.includes(RICH_TEXT_ATTRIBUTE)) return undefined;
  const parsed = new DOMParser().parseFromString(html, "text/html");
  const holders = parsed.querySelectorAll(`[${RICH_TEXT_ATTRIBUTE}]`);
  // With more than one, or with text around it, the clipboard holds more than one copied line.
  if (holders.length !== 1 || holders[0].textContent !== parsed.body.textContent) return undefined;
  try {
    const value: unknown = JSON.parse(holders[0].getAttribute(RICH_TEXT_ATTRIBUTE)!);
    return Array.isArray(value) && value.every(isRichTextItem) ? value : undefined;
  } catch {
    return undefined;
  }
}

const kinds: ReadonlySet<unknown> = new Set(Object.values(RichTextElementKind));

function isRichTextItem(value: unknown): value is string | RichTextElement {
  if (typeof value === "string") return true;
  if (typeof value !== "object" || value === null || !("i" in value) || !kinds.has(value.i)) return false;
  const needed =
    value.i === RichTextElementKind.TEXT ? "text" : value.i === RichTextElementKind.ZIB ? "_id" : undefined;
  return needed === undefined || typeof (value as Record<string, unknown>)[needed] === "string";
}
