import {
  hintMarks,
  type RichText,
  type RichTextElement,
  RichTextElementKind,
  type TextElement,
  type ZibElement,
} from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isRichTextZibReferenceItem, wordsOfHint } from "./elements.ts";
import { replaceLatexClozes } from "./latex_clozes.ts";
import { getZibIdsFromRichText } from "./zib_references.ts";
import { shownText, zibTexts } from "./zib_texts.ts";

export interface ToStringOptions {
  /** Where the referenced Zibs are looked up. */
  knowledgeBaseId?: string;
  /** The Zibs whose texts are being written already: references back to them end there. */
  checkedZib?: readonly string[];
  /** References to daily documents give their day, so that dated lines sort by date. */
  mapDateReferenceToISOString?: boolean;
  replaceImagesWithOCRText?: boolean;
  excludeImages?: boolean;
  excludeAudio?: boolean;
  excludePins?: boolean;
  /**
   * As on screen, where of pins only files and footnotes show a name, and an arrow leads to the back of a card. A passage would repeat
   * the answer that it is the source of.
   */
  pinsAsSeen?: boolean;
  latexDelimiters?: boolean;
  /** Nothing is written for references to these, wherever they stand. */
  hidesZib?(zibId: string): boolean;
}

/** So many names that stand within names are written out. Notes that all name each other would fill the memory. */
const MOST_NAMES = 500;

interface NameOptions extends ToStringOptions {
  /** Counts the names that one reference has led to. */
  names?: { written: number };
}

/** The plain text, as far as memory holds the Zibs that it refers to. */
export function richTextToString(richText: RichText | null | undefined, options: ToStringOptions = {}): string {
  return (richText ?? []).map((item) => (typeof item === "string" ? item : elementText(item, options))).join("");
}

/** As on screen, a hint stands in brackets: it is none of the words beside it. */
export function wordsOf(element: TextElement): string {
  if (!hintMarks.some((mark) => element[mark])) return element.text ?? "";
  const hint = wordsOfHint(element);
  return hint && ` (${hint})`;
}

export const toStringWithoutMedia = (richText: RichText | null | undefined, options: ToStringOptions = {}): string =>
  richTextToString(richText, { ...options, excludeImages: true, excludeAudio: true });

/** For other programs. Beside words, a picture would only leave the name of its file there, at the end of one. */
export function textForOthers(richText: RichText, options: ToStringOptions): string {
  const words = toStringWithoutMedia(richText, options);
  return words.trim() ? words : richTextToString(richText, options);
}

/** The id. The same note may also stand there by another of its names, or as a pin. */
export const keyOfName = ({ _id, aliasId, pin }: ZibElement): string =>
  [_id, aliasId, pin && "pin"].filter(Boolean).join(" ");

/** What references show, by `keyOfName`: for where their notes are not there. */
export function namesOfReferences(text: RichText, knowledgeBaseId: string): Record<string, string> {
  const options = { knowledgeBaseId, pinsAsSeen: true };
  const named = text.filter(isRichTextZibReferenceItem);
  return Object.fromEntries(named.map((item) => [keyOfName(item), richTextToString([item], options)]));
}

/** The same after loading every Zib that the text needs. */
export async function toStringAsync(
  richText: RichText | null | undefined,
  options: ToStringOptions = {},
): Promise<string> {
  await loadReferencedZibs(richText, options.knowledgeBaseId, new Set(options.checkedZib));
  return richTextToString(richText, options);
}

/** Loads the Zibs that the text shows, those that their texts show, and so on. */
export async function loadReferencedZibs(
  richText: RichText | null | undefined,
  knowledgeBaseId?: string,
  visited = new Set<string>(),
): Promise<void> {
  const knowledgeBase = knowledgeBaseId || currentKnowledgeBaseId();
  let ids = getZibIdsFromRichText(richText);
  while ((ids = [...new Set(ids)].filter((id) => !visited.has(id))).length) {
    for (const id of ids) visited.add(id);
    await zibTexts().load(ids, knowledgeBase);
    if (visited.size > MOST_NAMES) return;
    ids = ids.flatMap((id) => getZibIdsFromRichText(zibTexts().find(id, knowledgeBase)?.key));
  }
}

/** The ids in the text and, through the Zibs they name, in the texts of those, each once. */
export function deepGetZibIdsFromRichText(richText: RichText | null | undefined, knowledgeBaseId?: string): string[] {
  const found = new Set(getZibIdsFromRichText(richText));
  // A set also visits what is added on the way.
  for (const id of found) {
    const key = zibTexts().find(id, knowledgeBaseId || currentKnowledgeBaseId())?.key;
    for (const next of getZibIdsFromRichText(key)) found.add(next);
  }
  return [...found];
}

function elementText(element: RichTextElement, options: ToStringOptions): string {
  switch (element?.i) {
    case RichTextElementKind.TEXT:
      return wordsOf(element);
    case RichTextElementKind.ZIB:
      return element.pin ? pinText(element, options) : referenceText(element, options);
    case RichTextElementKind.LATEX: {
      const source = replaceLatexClozes(element.text, ({ answer }) => answer);
      const delimiter = element.block ? "$$" : "$";
      return options.latexDelimiters ? delimiter + source + delimiter : source;
    }
    case RichTextElementKind.IMAGE:
      if (options.replaceImagesWithOCRText) return recognisedText(element.textData);
      return options.excludeImages ? "" : element.title || "[Image]";
    case RichTextElementKind.DRAWING:
      return options.excludeImages || options.replaceImagesWithOCRText ? "" : "[Drawing]";
    case RichTextElementKind.AUDIO:
      return options.excludeAudio ? "" : "[Audio]";
    case RichTextElementKind.URL:
      return element.title || element.url;
    case RichTextElementKind.CARD_DELIMITER:
      // A dash would be a minus between numbers.
      return options.pinsAsSeen ? " → " : " - ";
    default:
      return "";
  }
}

function pinText(pin: ZibElement, options: ToStringOptions): string {
  if (options.excludePins) return "";
  const name = referenceText(pin, options);
  const isNamed =
    !options.pinsAsSeen || zibTexts().find(pin._id, options.knowledgeBaseId || currentKnowledgeBaseId())?.isFile;
  return isNamed ? name : (/^\[\^[^\]\s]+\](?=: )/.exec(name)?.[0] ?? "");
}

function referenceText(reference: ZibElement, options: NameOptions): string {
  const { checkedZib = [], knowledgeBaseId, names = { written: 0 } } = options;
  if (checkedZib.includes(reference._id) || names.written++ > MOST_NAMES) return "";
  if (options.hidesZib?.(reference._id)) return "";
  const zib = zibTexts().find(reference._id, knowledgeBaseId || currentKnowledgeBaseId());
  if (options.hidesZib && !zib && reference.wasPrivate) return "";
  if (options.mapDateReferenceToISOString && zib?.isoDate) return zib.isoDate;
  const text = shownText(zib, reference.aliasId) ?? reference.textOfDeletedZib;
  const inside: NameOptions = { ...options, checkedZib: [...checkedZib, reference._id], names };
  // Behind "Peter Schulz /alias" the blank has stayed.
  return richTextToString(text, inside).trimEnd();
}

/** Recognition services answer a plain text or a record that holds one. */
function recognisedText(textData: unknown): string {
  if (typeof textData === "string") return textData;
  const text = (textData as { text?: unknown } | undefined)?.text;
  return typeof text === "string" ? text : "";
}
