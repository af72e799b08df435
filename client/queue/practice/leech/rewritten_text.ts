import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { isRichTextTextItem } from "#client/model/rich_text/elements.ts";
import { latexClozeIdsIn } from "#client/model/rich_text/latex_clozes.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { clean } from "#client/model/rich_text/tidying.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import {
  hintMarks,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** Stands for the tested cloze in a text without formats. */
export const BLANK = "[?]";

/** A stretch of a text that is to be written anew without its formats. */
export interface RewriteSegment {
  /**
   * An "atom" keeps its format or reference where the new text still has its words; the "blank" is the tested cloze; an "anchor"
   * shows no words and always stays: so does the name of a private note, which no model gets.
   */
  kind: "text" | "atom" | "latex" | "blank" | "anchor";
  display: string;
  items: readonly RichTextItem[];
}

export function segmentRichTextForEditing(richText: RichText, clozeIdToBlank?: string): RewriteSegment[] {
  const segments: RewriteSegment[] = [];
  for (const item of clean(richText)) {
    const segment = segmentOf(item, clozeIdToBlank);
    const last = segments.at(-1);
    if (segment.kind === "blank" && last?.kind === "blank") last.items = [...last.items, item];
    else segments.push(segment);
  }
  return segments;
}

/** Where something without words stands between two blanks, one of them is enough. */
export const displayOf = (segments: readonly RewriteSegment[]): string =>
  segments.reduce(
    (text, { display }) => text + (/\s$/.test(text) && display.startsWith(" ") ? display.slice(1) : display),
    "",
  );

function segmentOf(item: RichTextItem, clozeIdToBlank: string | undefined): RewriteSegment {
  const items = [item];
  if (typeof item === "string") return { kind: "text", display: item, items };
  const media = { excludeAudio: true, excludeImages: true, excludePins: true };
  const options = { ...media, latexDelimiters: true, hidesZib: hidesPrivate(currentKnowledgeBaseId()) };
  if (isRichTextTextItem(item)) {
    if (hintMarks.some((mark) => item[mark])) return { kind: "anchor", display: "", items };
    if (clozeIdToBlank !== undefined && item[RichTextMark.CLOZE] === clozeIdToBlank) {
      return { kind: "blank", display: BLANK, items };
    }
  }
  const display = richTextToString(items, options);
  if (!display.trim()) return { kind: "anchor", display: "", items };
  return { kind: item.i === RichTextElementKind.LATEX ? "latex" : "atom", display, items };
}

/**
 * The text with other words. Formulas and formatted words that are still in it keep their elements. Nothing when a cloze would be lost
 * with them: it has a card of its own.
 */
export function rebuildRichText(
  segments: readonly RewriteSegment[],
  text: string,
  answer?: string,
): RichText | undefined {
  const kept: { start: number; end: number; items: readonly RichTextItem[] }[] = [];
  const isFree = (start: number, end: number) => kept.every((each) => end <= each.start || start >= each.end);
  const anchors: Anchor[] = [];
  let place = 0;
  for (const [i, segment] of segments.entries()) {
    const { display, items, kind } = segment;
    if (kind === "anchor") {
      const [before, after] = [displayOf(segments.slice(0, i)), displayOf(segments.slice(i + 1))];
      anchors.push({ before, after, items, place });
    } else if (kind !== "text") {
      const start = placesOf(display, text).find((each) => isFree(each, each + display.length));
      if (start !== undefined) {
        place = start + display.length;
        kept.push({ start, end: place, items: kind === "blank" ? blankWith(items, answer) : items });
      } else if (kind === "blank" || items.some(hasCloze)) return undefined;
    }
  }
  for (const anchor of anchors) kept.push(anchorIn(text, anchor, (at) => isFree(at, at)));
  // Where several begin, they come as they stood.
  kept.sort((a, b) => a.start - b.start || a.end - b.end);
  const result: RichTextItem[] = [];
  let done = 0;
  for (const { end, items, start } of kept) {
    result.push(...withFormulas(text.slice(done, start)), ...items);
    done = end;
  }
  return clean([...result, ...withFormulas(text.slice(done))]);
}

interface Anchor {
  /** The texts around it. */
  before: string;
  after: string;
  items: readonly RichTextItem[];
  /** Where it goes if nothing is left of these. */
  place: number;
}

/** Behind the words that it stands behind now, set apart from them as it is now. What else was kept is not cut for it. */
function anchorIn(text: string, { after, before, items, place }: Anchor, isFree: (at: number) => boolean) {
  const [followsBlank, precedesBlank] = [/\s$/.test(before), /^\s/.test(after)];
  const words = before.trimEnd().split(/(?<=\s)(?=\S)/);
  const ends = [3, 2, 1].flatMap((count) => {
    const last = words.slice(-count).join("");
    return last ? placesOf(last, text).map((start) => start + last.length) : [];
  });
  let at = after === "" ? text.length : (ends.find((end) => end >= place && isFree(end)) ?? place);
  if (followsBlank && !precedesBlank && text[at] === " " && isFree(at + 1)) at++;
  const isBlankMissing = (neighbour: string | undefined) => neighbour !== undefined && neighbour.trim() !== "";
  const blankBefore = followsBlank && isBlankMissing(text[at - 1]) ? [" "] : [];
  const blankAfter = precedesBlank && isBlankMissing(text[at]) ? [" "] : [];
  return { start: at, end: at, items: [...blankBefore, ...items, ...blankAfter] };
}

/** Whole words only, where words are set apart at all. */
function placesOf(display: string, text: string): number[] {
  const isLetter = (character: string | undefined) =>
    /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}]/u.test(character ?? "");
  const places: number[] = [];
  for (let at = text.indexOf(display); at >= 0; at = text.indexOf(display, at + 1)) {
    const end = at + display.length;
    const cutsWord = (isLetter(text[at - 1]) && isLetter(text[at])) || (isLetter(text[end - 1]) && isLetter(text[end]));
    if (!cutsWord) places.push(at);
  }
  return places;
}

function blankWith(items: readonly RichTextItem[], answer: string | undefined): readonly RichTextItem[] {
  const [first] = items;
  if (answer === undefined || answer === richTextToString(items) || !isRichTextTextItem(first)) return items;
  return [{ ...first, text: answer }];
}

function hasCloze(item: RichTextItem): boolean {
  if (typeof item === "string") return false;
  if (RichTextMark.CLOZE in item && item[RichTextMark.CLOZE]) return true;
  return item.i === RichTextElementKind.LATEX && latexClozeIdsIn(item.text).length > 0;
}

function withFormulas(text: string): RichTextItem[] {
  return splitTextAndLatex(text).map((piece, i) => {
    const source = i % 2 === 1 ? /^(?:\$\$([\s\S]+)\$\$|\$(.+)\$|\\[([]([\s\S]+)\\[)\]])$/.exec(piece) : null;
    if (!source) return piece;
    const isBlock = piece.startsWith("$$") || piece.startsWith("\\[");
    const formula = (source[1] ?? source[2] ?? source[3]!).trim();
    return { i: RichTextElementKind.LATEX, text: formula, ...(isBlock && { block: true }) };
  });
}
