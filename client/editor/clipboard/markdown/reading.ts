import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  type RichTextMarks,
} from "#client/records/rich_text.ts";
import type { ImportOptions } from "../import_options.ts";
import type { Footnote, NamedTag } from "../line_kind.ts";

/** What a line says besides its text. All its parts add to the same record. */
export class Findings {
  readonly tags: NamedTag[] = [];
  readonly powerupCodes: string[] = [];
  readonly footnotes: Footnote[] = [];
  /** Clozes with one number are one card. */
  readonly clozeIdsByNumber = new Map<string, string>();
}

export interface ReadingOptions extends ImportOptions {
  /** Emphasis is said in another way, and its signs are just signs. */
  isFormatted?: boolean;
  /** The text will stand in a note, which can have its footnotes below it. */
  hasNote?: boolean;
  /** The text will stand in a cell, which can have no tags: they are some of its words. */
  isCell?: boolean;
  /** The text may as well be a command or code, whose signs must stay. */
  isPasted?: boolean;
  /** They guard nothing, and are some of the words. */
  keepsBackslashes?: boolean;
  /** Puts `GUARD` before signs that were written with a backslash: they say nothing about the line either. */
  guardsSigns?: boolean;
}

/** No text holds this character. */
export const GUARD = "\uFDD0";

export interface Found {
  items: RichText;
  /** Where the text goes on. */
  end: number;
}

/** One way to mark something. Nothing when the signs at `start` are text after all. */
export type Rule = (reading: Reading, start: number, marks: RichTextMarks) => Found | undefined;

/** The rules by the character that they begin with, in the order in which they are tried. */
export type Rules = ReadonlyMap<string, readonly Rule[]>;

const DEEPEST = 20;
const signs = /[\\`*_~^={[(<!$#%@]|https?:\/\//g;
/** Markdown borrows it from pages, for a break where a new row would be another line. */
const lineBreak = /<br ?\/?>/iy;
const escapable = /[\\`*_~^={}[\]$#()<>!%@|&.+-]/;
/** Of card delimiters, and of what stands behind them for the lines below. */
const guarded = /[<>:;=.)]/;

/** Goes through one text, once, and lets the rules read what they know. */
export class Reading {
  /** Where each mark comes next, so that no text is searched twice for it. */
  private readonly nextPlaces = new Map<string, { from: number; at: number }>();

  constructor(
    readonly text: string,
    private readonly rules: Rules,
    readonly options: ReadingOptions,
    readonly findings: Findings,
    readonly depth = 0,
  ) {}

  read(marks: RichTextMarks): RichText {
    const { text } = this;
    const output: RichTextItem[] = [];
    let plain = "";
    let at = 0;
    while (at < text.length) {
      signs.lastIndex = at;
      const start = signs.exec(text)?.index ?? text.length;
      plain += text.slice(at, start);
      if (start === text.length) break;
      const found = this.readAt(start, marks);
      lineBreak.lastIndex = start;
      const isBreak = !found && !this.options.isFormatted && lineBreak.test(text);
      if (isBreak) {
        plain += "\n";
        at = lineBreak.lastIndex;
      } else if (!found) {
        const { isFormatted, keepsBackslashes } = this.options;
        const isEscape = text[start] === "\\" && !isFormatted && !keepsBackslashes && isEscapeAt(text, start);
        if (isEscape && this.options.guardsSigns && guarded.test(text[start + 1]!)) plain += GUARD;
        plain += text[isEscape ? start + 1 : start];
        at = start + (isEscape ? 2 : 1);
      } else if (found.items.length === 0) {
        // What leaves the text takes one of the spaces around it along.
        at = found.end + (plain.endsWith(" ") && text[found.end] === " " ? 1 : 0);
      } else {
        if (plain) output.push(markedText(plain, marks));
        output.push(...found.items);
        plain = "";
        at = found.end;
      }
    }
    if (plain) output.push(markedText(plain, marks));
    return output;
  }

  inner(text: string, marks: RichTextMarks): RichText {
    return new Reading(text, this.rules, this.options, this.findings, this.depth + 1).read(marks);
  }

  /** -1 when the mark comes no more. */
  find(mark: string, from: number): number {
    const known = this.nextPlaces.get(mark);
    if (known && known.from <= from && (known.at === -1 || known.at >= from)) return known.at;
    const at = this.text.indexOf(mark, from);
    this.nextPlaces.set(mark, { from, at });
    return at;
  }

  /** Where the pair ends that began before `from`. Pairs inside it are passed over. */
  findClosing(open: string, close: string, from: number): number {
    let closing = this.find(close, from);
    if (open === close) return closing;
    let opening = this.find(open, from);
    for (let depth = 0; opening >= 0 && closing >= 0 && opening + open.length <= closing; depth++) {
      if (depth === DEEPEST) return -1;
      const rest = this.text.slice(0, closing + LONGEST_INNER_PAIR);
      closing = rest.indexOf(close, closing + close.length);
      opening = rest.indexOf(open, opening + open.length);
    }
    return closing;
  }

  private readAt(start: number, marks: RichTextMarks): Found | undefined {
    if (this.depth >= DEEPEST) return undefined;
    for (const rule of this.rules.get(this.text[start]) ?? []) {
      const found = rule(this, start, marks);
      if (found) return found;
    }
    return undefined;
  }
}

/** "C:\bin\;D:\bin" names folders: before these signs a backslash counts only where they would make a card. */
function isEscapeAt(text: string, at: number): boolean {
  const [before = " ", sign = ""] = [text[at - 1], text[at + 1]];
  if (sign !== ":" && sign !== ";") return escapable.test(sign);
  return before === sign || (before === " " && at + 2 === text.length);
}

/** Keeps a text that is nothing but brackets from taking long. */
const LONGEST_INNER_PAIR = 500;

export function markedText(text: string, marks: RichTextMarks): RichTextItem {
  return Object.keys(marks).length === 0 ? text : { i: RichTextElementKind.TEXT, text, ...marks };
}

export function isWordSign(character = ""): boolean {
  return /[\p{L}\p{N}]/u.test(character);
}
