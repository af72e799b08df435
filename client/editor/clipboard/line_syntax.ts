/*
 * Turns one rich text into a copied line. The to-do sign goes first, then the plain parts are read
 * as Markdown, the ends are trimmed, and the first card delimiter parts the front from the back.
 * Delimiters are looked for after the reading, so that those inside code and clozes can be told
 * from real ones. A new line has no children; once the caller has hung them below it,
 * `takeAnswersFromBelow` may turn them into answers.
 */
import { cardDelimiters } from "#client/model/lines/card_delimiters.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import type { CopiedLine } from "./copied_lines.ts";
import type { LineKind } from "./line_kind.ts";
import { readMarkdown } from "./markdown.ts";

/**
 * Makes a line of its text. Signs at its start make a to-do of it, a delimiter a card: "Front >> Back". `isFormatted` says
 * that emphasis comes with the text and is not written in it.
 */
export function lineOf(text: RichText, kind: LineKind = {}, isFormatted = false): CopiedLine {
  // A state given by the caller wins over the sign, yet the sign is cut from the words in both
  // cases.
  const todo = kind.todo ?? todoAtStart(text);
  const tagNames: string[] = [];
  // The sign has to be gone before `readMarkdown` runs, which would take "{{[[DONE]]}}" for a
  // cloze around a reference.
  const richText = withoutTodoSign(text).flatMap((item): RichText => {
    if (typeof item !== "string" && (item.i !== RichTextElementKind.TEXT || item[RichTextMark.INLINE_CODE]))
      return [item];
    // `i` must not stay among the marks: `markedText` spreads them last, so it would overwrite the
    // kind of the element.
    const { i: _, text: words, ...marks } = typeof item === "string" ? { i: "", text: item } : item;
    const read = readMarkdown(words, { marks, isFormatted });
    tagNames.push(...read.tagNames);
    return read.richText;
  });
  const tags = tagNames.map((name) => ({ name }));
  const line = cardOf(trimmed(richText), { ...kind, ...(todo && { todo }), ...(tags.length > 0 && { tags }) });
  if (Object.keys(line.kind!).length === 0) delete line.kind;
  return line;
}

/**
 * Only signs for done fill the first group: "[x] milk" is done, "[] milk" is open, and "[x]milk"
 * stays text for want of a blank.
 */
const todoSigns = /^\s*(?:(\[x\]|\[COMPLETE\]|\{\{\[\[DONE\]\]\}\})|\[ ?\]|\{\{\[\[TODO\]\]\}\})(?=\s|$)\s*/i;

function todoAtStart([first]: RichText): LineKind["todo"] {
  const sign = typeof first === "string" ? todoSigns.exec(first) : undefined;
  return sign ? (sign[1] ? "done" : "open") : undefined;
}

function withoutTodoSign(text: RichText): RichText {
  const [first, ...rest] = text;
  return typeof first === "string" ? [first.replace(todoSigns, ""), ...rest] : text;
}

/** Signs of programs, such as "std::vector", have no blank behind them. */
const delimiter = /(>>|::|;;)(?=\s|$|[<>=;]$|1\.$|A\)$)|(?<=\s)(<<|<>)(?=\s|$)/;

/**
 * "Cell :: unit" gives the key "Cell" and the value "unit". "Front >>" gives an empty value, not a
 * missing one.
 */
function cardOf(richText: RichText, kind: LineKind): CopiedLine {
  for (const [index, item] of richText.entries()) {
    const text = wordsOf(item);
    const found = delimiter.exec(text);
    // Anything in an earlier item counts as a front, even a picture without words.
    const hasFront = found && (index > 0 || text.slice(0, found.index).trim() !== "");
    if (!found || !hasFront || !cardDelimiters.has(found[0])) continue;
    // Both halves of a split element keep its marks; an empty half makes no item.
    const part = (words: string): RichText =>
      words ? [typeof item === "string" ? words : ({ ...item, text: words } as RichTextItem)] : [];
    const key = trimmed([...richText.slice(0, index), ...part(text.slice(0, found.index))]);
    const value = trimmed([...part(text.slice(found.index + found[0].length)), ...richText.slice(index + 1)]);
    return { key, value, kind: { ...kind, cardDelimiter: found[0] }, children: [] };
  }
  return { key: richText, kind, children: [] };
}

/** Code and clozes keep their signs. */
function wordsOf(item: RichTextItem): string {
  if (typeof item === "string") return item;
  const isPlain = item.i === RichTextElementKind.TEXT && !item[RichTextMark.INLINE_CODE] && !item[RichTextMark.CLOZE];
  return isPlain ? item.text : "";
}

/** A back that is only one of these signs says that the lines below are the answers. */
const answerSigns: Readonly<Record<string, LineKind>> = {
  "<": { isCardItem: true },
  ">": { isCardItem: true },
  "=": { isCardItem: true },
  ";": { isCardItem: true },
  "1.": { isCardItem: true, isListItem: true },
  "A)": { isCardItem: true, isChoice: true },
};

/** To be called when the lines below it are known. */
export function takeAnswersFromBelow(line: CopiedLine): void {
  // For "Q >>A)" the value is just "A)": it is deleted, the line gets `hasChoices`, and its
  // children become choices. A longer back, such as "A) yes", stays a back.
  const [only, ...others] = line.value ?? [];
  const answer = typeof only === "string" && others.length === 0 ? answerSigns[only] : undefined;
  if (!answer) return;
  delete line.value;
  if (answer.isChoice) line.kind = { ...line.kind, hasChoices: true };
  for (const child of line.children) if (child.key.length > 0) child.kind = { ...child.kind, ...answer };
}

/** Without white space at both ends. */
export function trimmed(richText: RichText): RichText {
  const trimAt = (items: RichTextItem[], index: 0 | -1): void => {
    // Goes on inwards while items are blank: [" ", " a"] loses its first item and becomes ["a"].
    // An element that isn't text ends it.
    for (let item = items.at(index); item !== undefined; item = items.at(index)) {
      const text = typeof item === "string" ? item : item.i === RichTextElementKind.TEXT ? item.text : undefined;
      if (text === undefined) return;
      const kept = index === 0 ? text.trimStart() : text.trimEnd();
      if (kept === text) return;
      items.splice(
        index,
        1,
        ...(kept ? [typeof item === "string" ? kept : ({ ...item, text: kept } as RichTextItem)] : []),
      );
      if (kept) return;
    }
  };
  const items = [...richText];
  trimAt(items, 0);
  trimAt(items, -1);
  return items;
}
