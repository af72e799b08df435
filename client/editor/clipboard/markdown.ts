/*
 * Reads the marks in a text and gives rich text items, with the names of tags collected apart.
 * `MarkdownReading` moves from one possible sign to the next, and a table of spans, sorted by
 * first character, says which forms may start there. The first form that accepts its inner text
 * gives the items; if none does, the character is plain text. Inner texts go to a new reading, one
 * level deeper, which shares the table and the list of tag names.
 */
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type RichTextMarks,
  type TextElement,
} from "#client/records/rich_text.ts";
import { imageElement, isImageAddress } from "../images/image_element.ts";
import { newClozeId } from "../line/editor_commands.ts";
import { noteOfLink } from "../references/note_links.ts";

/** Stands for a reference until its note is found, or made. */
export interface NamedReference extends TextElement {
  refersTo: string;
}

export interface MarkdownOptions {
  /** What the text around it gives to all of this one. */
  marks?: RichTextMarks;
  /** Only references, clozes, formulas and addresses: emphasis is said in another way, and signs are just signs. */
  isFormatted?: boolean;
}

export interface ReadMarkdown {
  richText: RichText;
  tagNames: string[];
}

/** Reads what is marked within one line. What has no closing mark is text. */
export function readMarkdown(text: string, { marks = {}, isFormatted = false }: MarkdownOptions = {}): ReadMarkdown {
  // Nested readings push into this same array, so a tag inside bold text is found too.
  const tagNames: string[] = [];
  const reading = new MarkdownReading(text, isFormatted ? formattedSpans : spans, tagNames, 0);
  return { richText: reading.read(marks), tagNames };
}

interface Span {
  open: string;
  close: string;
  /** Nothing when the signs are text after all. */
  read(inner: string, marks: RichTextMarks, reading: MarkdownReading, place: SpanPlace): RichText | undefined;
}

/** The characters around the span, empty at the edges of the text. */
interface SpanPlace {
  before: string;
  after: string;
}

/**
 * Bounds the nesting: a reading this deep takes all signs as text, so that long runs of them can't
 * exhaust the stack.
 */
const DEEPEST = 20;
const isWord = (character: string) => /[\p{L}\p{N}]/u.test(character);
const hasTightEdges = (inner: string) => inner !== "" && inner === inner.trim();

class MarkdownReading {
  private readonly output: RichTextItem[] = [];
  /** Where each closing mark comes next, so that no text is searched twice for it. */
  private readonly nextPlaces = new Map<string, number>();

  constructor(
    private readonly text: string,
    private readonly spans: ReadonlyMap<string, readonly Span[]>,
    readonly tagNames: string[],
    private readonly depth: number,
  ) {}

  read(marks: RichTextMarks): RichText {
    const { text } = this;
    // Gathers text across signs that turn out to mean nothing, so "2 * 3" stays one string.
    let plain = "";
    let at = 0;
    const endPlain = () => {
      if (plain) this.output.push(markedText(plain, marks));
      plain = "";
    };
    while (at < text.length) {
      const start = this.nextSign(at);
      plain += text.slice(at, start);
      if (start === text.length) break;
      const found = this.depth < DEEPEST ? this.readAt(start, marks) : undefined;
      if (found) {
        // The text before the span has to go out first, or the items would change places.
        endPlain();
        this.output.push(...found.items);
        at = found.end;
      } else {
        // Comes after `readAt`, so "\\(x\\)" is a formula, while "\\(x" without its end becomes
        // "(x". The escaped character is stepped over and can't open a span.
        const isEscape =
          text[start] === "\\" && this.spans === spans && /[\\`*_~^{}[\]$#()!]/.test(text[start + 1] ?? "");
        plain += isEscape ? text[start + 1] : text[start];
        at = start + (isEscape ? 2 : 1);
      }
    }
    endPlain();
    return this.output;
  }

  /**
   * Marks add up on the way in: in "~~a **b**~~", the "b" is both struck through and bold.
   */
  inner(text: string, marks: RichTextMarks): RichText {
    return new MarkdownReading(text, this.spans, this.tagNames, this.depth + 1).read(marks);
  }

  private nextSign(from: number): number {
    // All readings share this expression, nested ones too, so its position is set anew before each
    // search.
    signs.lastIndex = from;
    return signs.exec(this.text)?.index ?? this.text.length;
  }

  private readAt(start: number, marks: RichTextMarks): { items: RichText; end: number } | undefined {
    const { text } = this;
    // `signs` stops at an "h" only where an address starts. If it is refused, the "h" is text and
    // the rest can't match again.
    if (text[start] === "h") return this.readAddress(start, marks);
    // "[[name]]" without "](" behind it falls through to the spans below.
    if (this.spans === spans && (text[start] === "[" || text[start] === "!")) {
      const link = this.readLink(start, marks);
      if (link) return link;
    }
    for (const span of this.spans.get(text[start]) ?? []) {
      if (!text.startsWith(span.open, start)) continue;
      const from = start + span.open.length;
      const close = this.find(span.close, from);
      if (close < 0) continue;
      // In "[[a [[b]]" the first sign would close at the end of the second. It is left as text,
      // and only "b" becomes a reference.
      const isAroundAnother =
        span.open !== span.close && this.find(span.open, from) >= 0 && this.find(span.open, from) < close;
      if (isAroundAnother) continue;
      const end = close + span.close.length;
      const place = { before: text[start - 1] ?? "", after: text[end] ?? "" };
      const items = span.read(text.slice(from, close), marks, this, place);
      if (items) return { items, end };
    }
    return undefined;
  }

  private readAddress(start: number, marks: RichTextMarks): { items: RichText; end: number } | undefined {
    // The expression is sticky: it matches at exactly this place or not at all.
    address.lastIndex = start;
    const found = address.exec(this.text)?.[0];
    // Inside the label of a web link, an address stays plain, or it would replace the target of
    // that link.
    if (!found || isWord(this.text[start - 1] ?? "") || marks[RichTextMark.INLINE_LINK_URL]) return undefined;
    // A sentence may end behind it, or a bracket around it.
    const url = found.includes("(") ? found.replace(/[.,;:!?'"]+$/, "") : found.replace(/[.,;:!?'")]+$/, "");
    return { items: [markedText(url, { ...marks, [RichTextMark.INLINE_LINK_URL]: url })], end: start + url.length };
  }

  /** "[text](address)" and "![title](address =100x50)". */
  private readLink(start: number, marks: RichTextMarks): { items: RichText; end: number } | undefined {
    const { text } = this;
    const isImage = text[start] === "!";
    const from = start + (isImage ? 2 : 1);
    if (isImage && text[start + 1] !== "[") return undefined;
    const middle = this.find("](", from);
    if (middle < 0 || this.find(")", middle) < 0 || (this.find("[", from) >= 0 && this.find("[", from) < middle))
      return undefined;
    const end = closingBracket(text, middle + 2);
    if (end < 0) return undefined;
    // "a.png =100x50" gives the target "a.png" and the size "=100x50". Angle brackets around the
    // target are dropped.
    const [, target = "", size = ""] = /^\s*<?([^\s>]*)>?\s*(.*)$/.exec(text.slice(middle + 2, end)) ?? [];
    const label = text.slice(from, middle);
    if (isImage)
      return isImageAddress(target) ? { items: [imageElement(target, label, size)], end: end + 1 } : undefined;
    const link = linkMarks(target);
    if (!link) return undefined;
    const linked = { ...marks, ...link };
    // A link with a blank label shows its address instead.
    return { items: label.trim() ? this.inner(label, linked) : [markedText(target, linked)], end: end + 1 };
  }

  private find(mark: string, from: number): number {
    const known = this.nextPlaces.get(mark);
    // A known place counts until the reading has passed it, and -1 counts for good. That relies on
    // the searches for one mark not going back: from an earlier `from`, a nearer place could be
    // missed.
    if (known !== undefined && (known === -1 || known >= from)) return known;
    const found = this.text.indexOf(mark, from);
    this.nextPlaces.set(mark, found);
    return found;
  }
}

const signs = /[\\`*_~^{[!$#]|https?:\/\//g;
const address = /https?:\/\/[^\s<>"\u201C\u201D]+/y;

function emphasis(open: string, mark: RichTextMark, value: unknown = true): Span {
  const sign = open[0];
  return {
    open,
    close: open,
    read(inner, marks, reading, { before, after }) {
      // A longer run of the same sign is no emphasis, so "***a***" stays as written.
      const isAmongOthers = before === sign || after === sign || inner.startsWith(sign);
      // Underscores within words are part of names: "snake_case_name" has no italics.
      const isInWord = sign === "_" && (isWord(before) || isWord(after));
      if (!hasTightEdges(inner) || isAmongOthers || isInWord) return undefined;
      return reading.inner(inner, { ...marks, [mark]: value });
    },
  };
}

function code(open: string): Span {
  return {
    open,
    close: open,
    // The inner text isn't read any further, so signs within code stay as they are.
    read: (inner, marks) =>
      inner.trim() ? [markedText(inner, { ...marks, [RichTextMark.INLINE_CODE]: true })] : undefined,
  };
}

function formula(open: string, close: string, block: boolean): Span {
  return {
    open,
    close,
    // In "$5 and $6", the inner text "5 and " ends with a blank and a digit follows the second
    // sign; either is enough to refuse it. Marks from around a formula are not passed on to it.
    read(inner, _, __, { after }) {
      // "$5 and $6" are prices.
      const isPrice = open === "$" && (!hasTightEdges(inner) || /\d/.test(after) || inner.includes("\n"));
      if (isPrice || !inner.trim()) return undefined;
      return [{ i: RichTextElementKind.LATEX, text: inner.trim(), ...(block && { block }) }];
    },
  };
}

/**
 * "c1::Paris::city" covers "Paris" and has the hint "city". The first group is lazy, so the hint
 * starts at the first "::" behind the covered text.
 */
const CLOZE_FORM = /^c\d+::([\s\S]*?)(?:::([\s\S]*))?$/;
const YELLOW = 3;

const cloze: Span = {
  open: "{{",
  close: "}}",
  read(inner, marks, reading) {
    if (!inner.trim()) return undefined;
    const [, covered = inner, hint] = CLOZE_FORM.exec(inner) ?? [];
    // Each span gets an id of its own, and the written number is dropped: two clozes with "c1" are
    // not joined. Marked pieces inside one cloze share its id.
    const items = reading.inner(covered, { ...marks, [RichTextMark.CLOZE]: newClozeId() });
    return hint ? [...items, markedText(hint, { [RichTextMark.CLOZE_HINT]: true })] : items;
  },
};

const reference: Span = {
  open: "[[",
  close: "]]",
  read(inner, marks) {
    const name = inner.trim();
    // `refersTo` comes after the marks and `text` holds the same trimmed name, so it can be shown
    // before the note is known.
    const named: NamedReference = { i: RichTextElementKind.TEXT, text: name, ...marks, refersTo: name };
    return name ? [named] : undefined;
  },
};

const tag: Span = {
  open: "#[[",
  close: "]]",
  read(inner, _, reading) {
    if (!inner.trim()) return undefined;
    reading.tagNames.push(inner.trim());
    // An empty list is still a result: the tag goes from the text, whereas `undefined` would leave
    // its signs there.
    return [];
  },
};

const formulas = [
  formula("$$", "$$", true),
  formula("\\[", "\\]", true),
  formula("\\(", "\\)", false),
  formula("$", "$", false),
];

/** By their first character; of two that fit, the longer one comes first. */
const formattedSpans = byFirstCharacter([...formulas, cloze, tag, reference]);
/**
 * The order counts among forms with the same first character: with "*" before "**", the shorter
 * sign would be tried first on bold text.
 */
const spans = byFirstCharacter([
  ...formulas,
  cloze,
  tag,
  reference,
  code("```"),
  code("``"),
  code("`"),
  emphasis("**", RichTextMark.BOLD),
  emphasis("*", RichTextMark.ITALIC),
  emphasis("__", RichTextMark.ITALIC),
  emphasis("_", RichTextMark.ITALIC),
  emphasis("~~", RichTextMark.STRIKETHROUGH),
  emphasis("^^", RichTextMark.HIGHLIGHT, YELLOW),
]);

function byFirstCharacter(list: readonly Span[]): ReadonlyMap<string, readonly Span[]> {
  const map = new Map<string, Span[]>();
  // Appends, so that each entry keeps the order of the list.
  for (const span of list) map.set(span.open[0], [...(map.get(span.open[0]) ?? []), span]);
  return map;
}

/**
 * Text without marks must be a bare string: `lineOf` and others tell plain words by that type.
 */
export function markedText(text: string, marks: RichTextMarks): RichTextItem {
  return Object.keys(marks).length === 0 ? text : { i: RichTextElementKind.TEXT, text, ...marks };
}

/** How a text is marked that leads to a page, or to a note of this knowledge base. Never an address that runs something. */
export function linkMarks(target: string): RichTextMarks | undefined {
  // Asked first, so an address that leads to a note is linked to the note and not to the web.
  const zibId = noteOfLink(target);
  if (zibId) return { [RichTextMark.INLINE_LINK]: zibId };
  // For another scheme, such as "ftp:", nothing comes back, and `readLink` leaves the signs as
  // text.
  return isWebAddress(target) ? { [RichTextMark.INLINE_LINK_URL]: target } : undefined;
}

function isWebAddress(text: string): boolean {
  return /^(https?:\/\/|mailto:)\S+$/i.test(text);
}

const LONGEST_ADDRESS = 2 ** 22;

/** Addresses hold brackets too, in pairs. */
function closingBracket(text: string, from: number): number {
  let depth = 0;
  // Only images bring their data along in their address.
  const end = text.startsWith("data:", from) ? from + LONGEST_ADDRESS : from + 4000;
  for (let at = from; at < text.length && at < end; at++) {
    if (text[at] === "(") depth++;
    else if (text[at] === ")" && depth-- === 0) return at;
    else if (text[at] === "\n") return -1;
  }
  return -1;
}
