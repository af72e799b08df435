import { RichTextElementKind } from "#client/records/rich_text.ts";
import { isTextItem, withoutPlaceholder } from "../items/items.ts";
import type { LinearEditor } from "../items/linear_editor.ts";
import { halfWidth } from "./half_width.ts";

/** Read at every sign, since the user may choose others at any time. */
export interface LookupTriggers {
  reference: string;
  tag: string;
  doubleSlash: boolean;
  /** A search box has no commands. */
  blockSlashCommands?: boolean;
}

/** "km/h" and "N/A" ask for no command, "/logs" at the beginning of a row may. */
const text = /\S$/;
/** "Done!!" asks for no date. Vowels may be signs of their own, as in "है". */
const wordOrExclamation = /(?:[\p{L}\p{N}][\p{Mn}\p{Mc}]*|[!?])$/u;

/** Signs mean themselves right behind these. References and tags may begin anywhere: "Buy milk##task". */
const textBehind: Readonly<Record<string, RegExp>> = {
  "/": text,
  "//": text,
  "!!": wordOrExclamation,
  "%%": wordOrExclamation,
  // "print((a, b))", "$((1 + 2))"
  "((": /[\w$)\]]$/,
};

/** The signs whose list opens with the typed one. `before` is what `textBeforeCaret` answers. */
export function openedList(before: string, typed: string, triggers: LookupTriggers): string | undefined {
  const sign = signOf(typed);
  if (sign === "/" && triggers.blockSlashCommands) return undefined;
  const isSingle = sign === "/" && !triggers.doubleSlash;
  const opening = isSingle ? sign : sign + sign;
  const isForNotes = sign === triggers.reference || sign === triggers.tag;
  if (!isForNotes && !(opening in textBehind)) return undefined;
  const around = halfWidth(isSingle ? before : before.slice(0, -1));
  // Three in a row have shown that they are text: the fourth begins nothing either.
  if (!isSingle && (signOf(before.slice(-1)) !== sign || around.endsWith(sign))) return undefined;
  return isForNotes || !textBehind[opening]!.test(around) ? opening : undefined;
}

/** Whether the next character shows that an open list was not meant: "yes / no", "bed /e/", "### Heading", "x = [[1, 2]]", "((a + b) * c". */
export function isTextAfterAll(opening: string, query: string, typed: string): boolean {
  const isSameSign = signOf(typed) === opening.at(-1);
  // Behind a blank, a slash may be for another command.
  if (isSameSign && (query === "" || (opening.startsWith("/") && /\S$/.test(query)))) return true;
  if (query === "") return /^\s/.test(typed);
  if (closesName(opening, query, typed)) return !query.slice(0, -1).trim() || isNumbers(query.slice(0, -1));
  return isHalfClosed(opening, query);
}

/** The slash parts two units: "4 g /d", "15 mg /kg /d", "$15 /h". Behind longer words, "/ml" and the like are commands: "the 3 causes /ml". */
export function isOfUnits(before: string, query: string): boolean {
  const [, behind, price] =
    /(?:\d\s?([\p{L}\p{Sc}%‰°][^\s\d]*)|(\p{Sc})\s?[\d.,]+)(?:\s\/[^\s\d]+)*\s$/u.exec(before) ?? [];
  const unit = behind ?? price;
  if (!unit) return false;
  if (/^(?:d|h|l|day|min|kg|dose)$/i.test(query)) return true;
  return unit.length <= 3 && /^(?:ml|s|m|g|a|ha|hr|mo|month|sec)$/i.test(query);
}

/** With the typed bracket, the name has both that end it. */
export function closesName(opening: string, query: string, typed: string): boolean {
  return isHalfClosed(opening, query) && halfWidth(typed) === closingSigns[opening];
}

const closingSigns: Readonly<Record<string, string>> = { "[[": "]", "((": ")" };

/** Not by a bracket of its own, as "Smith (2020)" has. */
function isHalfClosed(opening: string, query: string): boolean {
  const closing = closingSigns[opening];
  const signs = halfWidth(query);
  return (
    closing !== undefined && signs.endsWith(closing) && signs.split(closing).length > signs.split(opening[0]!).length
  );
}

/** "[[1, 2], [3, 4]]" is a matrix. A year is a name. */
export function isNumbers(name: string): boolean {
  return /^[\d\s,.[\]-]*$/.test(name) && name.includes(",");
}

/** How many braces the words leave open. Fewer than none if they close one that they don't open, as "a},{a,b" does. */
export function openBraces(words: string): number {
  let open = 0;
  for (const sign of words) {
    if (sign === "{") open++;
    else if (sign === "}" && --open < 0) break;
  }
  return open;
}

/** On the key of the slash, input methods have the comma of lists. */
const signOf = (typed: string) => (typed === "、" ? "/" : halfWidth(typed));

/** A reference or a formula counts as a sign, what lies beside the text as a blank. */
const wordsByKind: Readonly<Record<string, string>> = {
  [RichTextElementKind.ZIB]: "\uFFFC",
  [RichTextElementKind.LATEX]: "\uFFFC",
};

/** In its row, and on its side of the card. */
export function textBeforeCaret({ selection, text: items }: LinearEditor): string {
  if (!selection) return "";
  const { path: caretPath, offset } = selection.start;
  let before = "";
  for (let path = caretPath; path >= 0 && !before.includes("\n"); path--) {
    const item = items[path]!;
    if (item.i === RichTextElementKind.CARD_DELIMITER) break;
    const words = isTextItem(item) ? item.text.slice(0, path === caretPath ? offset : undefined) : wordsByKind[item.i];
    before = withoutPlaceholder(words ?? " ") + before;
  }
  return before.slice(before.lastIndexOf("\n") + 1);
}
