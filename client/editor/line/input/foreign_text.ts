/*
 * Decides whether a value from outside has the shape of rich text, and strips unseen characters
 * from plain text. The check measures the depth first and then goes through the list: a string
 * passes as it is, an element by its kind, by the field that this kind needs and by the tests for
 * its other fields. Lists and elements check each other in turn, since a field can hold a whole
 * text again.
 */
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { isDeeperThan, isObjectLike, MOST_FOREIGN_LEVELS } from "#client/runtime/values/records.ts";

const { IMAGE, LATEX, PLUGIN, TEXT, URL, ZIB } = RichTextElementKind;

const kinds: ReadonlySet<unknown> = new Set(Object.values(RichTextElementKind));
const neededFields = new Map<unknown, string>([
  [TEXT, "text"],
  [LATEX, "text"],
  [ZIB, "_id"],
  [IMAGE, "url"],
  [URL, "url"],
  [PLUGIN, "url"],
]);

const isString = (value: unknown) => typeof value === "string";
const isStrings = (value: unknown) => Array.isArray(value) && value.every(isString);
const isRecords = (value: unknown) => Array.isArray(value) && value.every(isObjectLike);
const isDrawing = (value: unknown) =>
  isObjectLike(value) && isRecords(value.items ?? []) && isStrings(value.itemZibIds ?? []);
/**
 * Turns down whatever the field holds except null, which isElement lets through before it asks.
 */
const never = () => false;

/**
 * A field without an entry passes untested, so a new field whose form matters needs its test here.
 */
const testsByField = new Map<string, (value: unknown) => boolean>([
  ...["text", "_id", "url", "title", "description", "aliasId", "icon", "size", "imgId"].map(
    (field) => [field, isString] as const,
  ),
  [RichTextMark.CLOZE, isString],
  [RichTextMark.INLINE_LINK, isString],
  [RichTextMark.INLINE_LINK_URL, isString],
  ["latexClozes", isStrings],
  ["clozeOrder", isStrings],
  ["blocks", isRecords],
  ["drawing", isDrawing],
  ["drawingData", isDrawing],
  ["state", isDrawing],
  ["textOfDeletedZib", isListOfItems],
  // No text that was copied has these.
  ["refersTo", never],
  ["decorations", never],
]);

/** Any page can write to the clipboard. A text that is stored malformed would break its line for good. */
export function isRichText(value: unknown): value is RichText {
  // The depth comes first because textOfDeletedZib leads back into isListOfItems, and that
  // recursion sets no limit of its own.
  return !isDeeperThan(MOST_FOREIGN_LEVELS, value) && isListOfItems(value);
}

function isListOfItems(value: unknown): boolean {
  return Array.isArray(value) && value.every((item) => isString(item) || isElement(item));
}

function isElement(value: unknown): boolean {
  if (!isObjectLike(value) || !kinds.has(value.i)) return false;
  const needed = neededFields.get(value.i);
  if (needed && !isString(value[needed])) return false;
  // Null counts as an absent field. A needed field can't get by that way, as it has already been
  // found to be a string.
  return Object.entries(value).every(([field, held]) => held === null || (testsByField.get(field)?.(held) ?? true));
}

/** Control characters, and the placeholder of our own empty items. */
export function withoutUnseenSigns(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it is about
  return text.replace(/[\u0000-\u0008\u000E-\u001F\u007F\uFEFF]/g, "");
}
