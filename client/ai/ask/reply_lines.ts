import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { indentOf } from "#client/editor/clipboard/line_nesting.ts";

/** A line that a model has written. */
export interface ReplyLine {
  text: string;
  /** That of a line it was given. Missing for a new one. */
  number?: number;
  /** The model calls it so. */
  isNew?: boolean;
  /** 1 is the largest. */
  headingLevel?: number;
  children: ReplyLine[];
}

/** Some models end the sentence behind it. */
const MARKER = /\s*\[(\d+|new)\]([.,;:!?。，；：！？।؟]?)\s*$/i;
/** With a sign, maybe within quotation marks or bold, or with what stands for a picture. */
const IS_ENDED = /[.,;:!?>…。，；：！？।؟]["”*_]*$/;

/**
 * Reads an outline in which known lines end with their number, as in "- A cell has a membrane [3]". `textOf` says what such a line was: it
 * may begin with a sign of headings itself.
 */
export function readReplyLines(reply: string, textOf?: (number: number) => string | undefined): ReplyLine[] {
  const lines: ReplyLine[] = [];
  const path = [{ level: Number.NEGATIVE_INFINITY, children: lines }];
  for (const row of reply.split("\n")) {
    const [, marker, sign = ""] = MARKER.exec(row) ?? [];
    const number = marker && /\d/.test(marker) ? Number(marker) : undefined;
    const content = /^\s*(?:[-*•](?:\s+|$)|\d+[.)]\s+)?(.*)$/.exec(row.replace(MARKER, ""))![1]!;
    const before = number === undefined ? undefined : textOf?.(number);
    const isOwnSign = /^#+\s/.test(before ?? "");
    const [, hashes, text = content] = (isOwnSign ? null : /^(#{1,6})\s+(.*)$/.exec(content)) ?? [];
    if (!text.trim() && !marker) continue;
    // What follows a heading stands below it, whether it is indented or not.
    const level = indentOf(row) + (hashes ? hashes.length / 10 - 1 : 0);
    while (path.at(-1)!.level >= level) path.pop();
    const line: ReplyLine = { text: text.trim(), children: [] };
    if (!IS_ENDED.test(line.text) && line.text !== before) line.text += sign;
    if (number !== undefined) line.number = number;
    else if (marker) line.isNew = true;
    if (hashes) line.headingLevel = hashes.length;
    path.at(-1)!.children.push(line);
    path.push({ level, children: line.children });
  }
  return lines;
}

/** New lines that say the same are one, with what stands below each. New headings are told apart by a number. */
export function mergeGeneratedOutline(lines: readonly ReplyLine[]): ReplyLine[] {
  const headings = new Map<string, number>();
  const merged = new Map<string, ReplyLine>();
  const kept: ReplyLine[] = [];
  for (const line of lines) {
    let { text } = line;
    if (line.headingLevel && line.number === undefined) {
      const count = (headings.get(text) ?? 0) + 1;
      headings.set(text, count);
      if (count > 1) text = `${text} ${count}`;
    }
    const same = line.number === undefined ? merged.get(text) : undefined;
    if (same) same.children = [...same.children, ...line.children];
    else {
      const own = { ...line, text };
      if (line.number === undefined) merged.set(text, own);
      kept.push(own);
    }
  }
  for (const line of kept) line.children = mergeGeneratedOutline(line.children);
  return kept;
}

const CARD_SIGN = / (>>|::|;;) /;

/** How a model writes a card. Nothing for a line with none of the signs, or with several: there they belong to the text. */
export function cardIn(text: string): { front: string; sign: ">>" | "::" | ";;"; back: string } | undefined {
  const [front = "", sign, back = "", ...more] = text.split(CARD_SIGN);
  const isCard = more.length === 0 && front.trim() !== "" && back.trim() !== "";
  return isCard ? { front: front.trim(), sign: sign as ">>", back: back.trim() } : undefined;
}

/** `readsCards`: the lines that it belongs to are cards themselves. */
export function toNewLine({ text, headingLevel, children }: ReplyLine, readsCards = false): CopiedLine {
  const card = readsCards ? cardIn(text) : undefined;
  return {
    key: richTextOfReply(card?.front ?? text),
    ...(card && { value: richTextOfReply(card.back) }),
    ...((card || headingLevel) && { kind: { headingLevel, cardDelimiter: card?.sign } }),
    children: children.map((child) => toNewLine(child, readsCards)),
  };
}
