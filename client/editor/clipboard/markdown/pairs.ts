import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { HighlightBackgroundColors, HighlightTextColors } from "#client/records/highlight_colors.ts";
import { type RichText, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { formulaElement } from "../../formulas/latex_clozes.ts";
import { newClozeId } from "../../line/editor_commands.ts";
import { isNumbers, openBraces } from "../../line/input/opening_signs.ts";
import { namedText } from "../unsettled_text.ts";
import { isWordSign, markedText, type Reading, type Rule } from "./reading.ts";

/** What stands around a pair, empty at the edges of the text. */
interface Around {
  /** One character. */
  before: string;
  /** Up to four. */
  after: string;
}

type ReadInner = (inner: string, marks: RichTextMarks, reading: Reading, around: Around) => RichText | undefined;

/** What stands between an opening and a closing mark. */
export function pair(open: string, close: string, read: ReadInner): Rule {
  return (reading, start, marks) => {
    const { text } = reading;
    if (!text.startsWith(open, start)) return undefined;
    const from = start + open.length;
    let closing = reading.findClosing(open, close, from);
    const isNotClosed = () =>
      isEscaped(text, closing) || (open === "$" && isInWordsOfFormula(text.slice(from, closing)));
    // A price may stand in a formula, and a backslash before a bracket.
    for (let runs = 0; /[$\\]/.test(open[0]!) && closing >= 0 && isNotClosed(); runs++) {
      if (runs === MOST_RUNS) return undefined;
      closing = reading.find(close, closing + 1);
    }
    if (closing < 0) return undefined;
    // "{{x^{2}}}" ends with the last of its braces.
    if (text.startsWith(close, closing + 1) && isLeftOpen(text.slice(from, closing), open[0]!, close[0]!)) closing++;
    const end = closing + close.length;
    const items = read(text.slice(from, closing), marks, reading, {
      before: text[start - 1] ?? "",
      after: text.slice(end, end + 4),
    });
    return items && { items, end };
  };
}

/** "\text{if $x>0$}" has a formula in the words of another one. */
export function isInWordsOfFormula(inner: string): boolean {
  const words = inner.split(/\\(?:text[a-z]*|[fhm]box)\s*\{/);
  return words.length > 1 && openBraces(words.at(-1)!) >= 0;
}

const isLeftOpen = (inner: string, open: string, close: string) =>
  open !== close && inner.split(open).length > inner.split(close).length;

const hasTightEdges = (inner: string) => inner !== "" && !/\s/.test(inner[0] + inner.at(-1));

/** A sign, once or repeated, on both sides of words. */
export function emphasis(open: string, added: RichTextMarks): Rule {
  const sign = open[0];
  return (reading, start, marks) => {
    const { text } = reading;
    const from = start + open.length;
    if (!text.startsWith(open, start) || text[start - 1] === sign) return undefined;
    // "***a* b**" and "***a** b*" begin with the signs of two marks.
    const isSecondOpen = text[from] === sign;
    if (isSecondOpen && !(sign === "*" && /^\*{3}[^*]/.test(text.slice(start, start + 4)))) return undefined;
    const closing = closingRun(reading, open, from);
    if (closing < 0 || (isSecondOpen && !isSecondClosed(text.slice(from, closing), 3 - open.length))) return undefined;
    const end = closing + open.length;
    const isInWord = (sign === "_" || sign === "=") && (isWordSign(text[start - 1]) || isWordSign(text[end]));
    // "2*3*4" is a product.
    const isProduct = open === "*" && /[\w)]/.test(text[start - 1] ?? "") && /[\w(]/.test(text[end] ?? "");
    // "H*+L !H*" has tones.
    const isTone = open === "*" && /\w[+-]/.test((text[start - 1] ?? "") + text[from]);
    const isOpening = isWordSign(text[end]) && beginsWord.test(text.slice(Math.max(0, closing - 2), closing));
    // Asked before the text is cut out: a line full of signs would be copied once for each.
    if (closing === from || isInWord || isProduct || isTone || isOpening || /\s/.test(text[from] + text[closing - 1]))
      return undefined;
    if (reading.options.isPasted && isOfCommand(text, open, from, closing)) return undefined;
    return { items: reading.inner(text.slice(from, closing), { ...marks, ...added }), end };
  };
}

/** In "(*the) dog and (*a) cat" the second star begins a word, as the first one does. */
const beginsWord = /[([{“‘„«]$|(?:^|\s)["'/]$/;

/** "'*.py' -o '*.js'" and "count(*), sum(*)" have the stars of patterns. In "*.NET* is" they mark a word. */
function isOfCommand(text: string, open: string, from: number, closing: number): boolean {
  const [before = "", after = ""] = [text[from - open.length - 1], text[closing + open.length]];
  // "x**2 + y**2" has powers, and "H**2**O" a bold sign.
  const arePowers = open === "**" && /[\w)]/.test(before) && /[\w(]/.test(after);
  if (arePowers && /[-\s()+*/=]/.test(text.slice(from, closing))) return true;
  if (!(open === "*" && /[./),\]]/.test(text[from]!)) && !(open === "**" && text[from] === "/")) return false;
  return /\S/.test(before) || text[closing - 1] === "/" || /[./]/.test(after);
}

const isSecondClosed = (inner: string, length: number) =>
  Array.from(inner.slice(length).matchAll(/(?<!\\)\*+/g)).some(([run]) => run.length === length);

const MOST_RUNS = 20;

/** "*a **b** c*" ends at its last sign, and "**a *b***" with its last two. */
function closingRun(reading: Reading, open: string, from: number): number {
  const { text } = reading;
  let at = reading.find(open, from);
  for (let runs = 0; at >= 0 && runs < MOST_RUNS; runs++) {
    let end = at + 1;
    if (!isEscaped(text, at)) {
      while (text[end] === open[0] && end - at < 4) end++;
      const mayClose = end - at === open.length || end - at === 3;
      if (mayClose && !isInCode(text.slice(from, at), text.slice(end))) return end - open.length;
    }
    at = reading.find(open, end);
  }
  return -1;
}

const codeSigns = /(?<!\\)`+/g;
const isInCode = (before: string, after: string) =>
  (before.match(codeSigns)?.length ?? 0) % 2 === 1 && after.search(codeSigns) >= 0;

/** A backslash may itself stand behind one, and is one of the words then. */
const isEscaped = (text: string, at: number) => /(?<!\\)(?:\\\\)*\\$/.test(text.slice(Math.max(0, at - 9), at));

/** Markdown has no signs for these marks, and borrows the elements of pages. */
export function element(name: string, added: RichTextMarks): Rule {
  return pair(`<${name}>`, `</${name}>`, (inner, marks, reading) => reading.inner(inner, { ...marks, ...added }));
}

const coloredSpan = /<(span|mark) style="([^"<>]+)">/y;

/** The same for colors. */
export const colored: Rule = (reading, start, marks) => {
  const { text } = reading;
  coloredSpan.lastIndex = start;
  const [opening, name, style = ""] = coloredSpan.exec(text) ?? [];
  const colors = colorsOfStyle(style);
  if (!opening || !colors) return undefined;
  const close = `</${name}>`;
  const from = start + opening.length;
  const closing = reading.findClosing(`<${name}`, close, from);
  if (closing < 0) return undefined;
  return { items: reading.inner(text.slice(from, closing), { ...marks, ...colors }), end: closing + close.length };
};

const declaration = /(?:^|;)\s*(color|background(?:-color)?)\s*:\s*([#\w(),.%\s-]+)/g;

/** Ours have numbers, others stay as they are. */
function colorsOfStyle(style: string): RichTextMarks | undefined {
  const found = [...style.matchAll(declaration)].map(([, property, value]) => {
    const isText = property === "color";
    const known = Object.entries(isText ? HighlightTextColors : HighlightBackgroundColors);
    const number = known.find(([, color]) => (isText ? `#${color}` : color) === value)?.[0];
    return [isText ? RichTextMark.TEXT_COLOR : RichTextMark.HIGHLIGHT, number ? Number(number) : value!.trim()];
  });
  return found.length > 0 ? Object.fromEntries(found) : undefined;
}

export const superscript = pair("^{", "}", (inner, marks, reading) =>
  hasTightEdges(inner) ? reading.inner(inner, { ...marks, [RichTextMark.SUPERSCRIPT]: true }) : undefined,
);

const codeSign = /`{1,9}/y;

/** It ends with as many signs as it begins with, so that it can hold others. */
export const code: Rule = (reading, start, marks) => {
  const { text } = reading;
  codeSign.lastIndex = start;
  const [sign] = codeSign.exec(text)!;
  const from = start + sign.length;
  let closing = reading.find(sign, from);
  for (let runs = 0; closing >= 0 && text[closing + sign.length] === "`"; runs++) {
    if (runs === MOST_RUNS) return undefined;
    let end = closing + sign.length;
    while (text[end] === "`") end++;
    closing = reading.find(sign, end);
  }
  // One blank on each side may part the signs from those of the code.
  const words = text.slice(from, closing).replace(/^ (.*) $/s, "$1");
  if (closing < 0 || !words.trim()) return undefined;
  return { items: [markedText(words, { ...marks, [RichTextMark.INLINE_CODE]: true })], end: closing + sign.length };
};

const endOfOrdinal = /^(?:st|nd|rd|th|te[nrs]?)(?!\p{L})/u;

export function formula(open: string, close: string, block: boolean): Rule {
  return pair(open, close, (inner, marks, _, { before, after }) => {
    // "$5 and $6" are prices, "$PATH:$HOME" and "$HOME/${NAME}" are variables. In "$x${{a}}" a cloze follows.
    const isVariable = after.startsWith("{") && (inner.startsWith("{") || !/^\{\{\S/.test(after));
    // "$A$B" are variables, too, but not "the $n$th", "设$x$为", "5$\times$10" and "${}^3$He".
    const isBeforeWord = /^[a-z\d]/i.test(after) && !endOfOrdinal.test(after);
    const goesOn = isVariable || (isBeforeWord && !/^(?:\{\})?[_^]|\\[a-z,]/i.test(inner));
    // "12$/15$" and "5$到10$的" are prices, too.
    const isBehindPrice = /\d/.test(before) && !/^[\p{Script=Latin}\p{Script=Greek}\d([{\\^_']/u.test(inner);
    // "Price ($)" may stand beside "cost ($)". In "$x$s ($\alpha$)", the first two are no formula, and "s (" is none either.
    const isBetweenBrackets = /^\)|.\($|\n/.test(inner);
    const isNoFormula = open === "$" && (!hasTightEdges(inner) || goesOn || isBehindPrice || isBetweenBrackets);
    // Programs that write Markdown protect brackets in the same way, also around a link, and other signs between them.
    const isBracket =
      open === "\\[" &&
      (!/[\\^_=+<>]/.test(inner.replace(/\\[\^_=<]/g, "")) || /(?<!\\)\\\[|^\[[^\]]*\]\(\S+\)$/.test(inner));
    // The sign that closes it may be one of the words in code.
    const endsInCode = inner.split("`").length % 2 === 0;
    if (isNoFormula || isBracket || endsInCode || !inner.trim()) return undefined;
    const cId = marks[RichTextMark.CLOZE];
    return [{ ...formulaElement(inner, block), ...(cId && { cId }) }];
  });
}

export const cloze = pair("{{", "}}", (inner, marks, reading, { before }) => {
  // "{{a},{a,b}}" is a set of sets.
  if (!inner.trim() || openBraces(inner) < 0) return undefined;
  // "${{ secrets.KEY }}" and "{{.Names}}" are filled in by programs. "{{.NET}}" is a name.
  const isTemplate = (before === "$" && /^\s/.test(inner)) || /^\s*\.[A-Z]\w*[a-z]/.test(inner);
  if (isTemplate && reading.options.isPasted) return undefined;
  const [, number, covered = inner, hint] = /^(c\d+)::(.*?)(?:::(.*))?$/s.exec(inner) ?? [];
  const { clozeIdsByNumber } = reading.findings;
  const id = clozeIdsByNumber.get(number) ?? newClozeId();
  if (number) clozeIdsByNumber.set(number, id);
  const items = reading.inner(covered, { ...marks, [RichTextMark.CLOZE]: id });
  return hint ? [...items, markedText(hint, { [RichTextMark.CLOZE_HINT]: true })] : items;
});

export const reference = pair("[[", "]]", (inner, marks, { options }, { before }) => {
  // "x[[1]]", "if [[ -f x ]]" and "[[:space:]]" are code. Words in languages without blanks stand right before a name.
  if (options.isPasted && (/[a-z\d_)]/i.test(before) || /^[\s:]/.test(inner))) return undefined;
  const bar = options.MarkdownDialect === "OBSIDIAN" ? inner.indexOf("|") : -1;
  const name = (bar < 0 ? inner : inner.slice(0, bar)).trim();
  const alias = bar < 0 ? "" : inner.slice(bar + 1).trim();
  if (!name || isNumbers(name)) return undefined;
  return [alias ? namedText(alias, marks, name, "linkedWords") : namedText(name, marks, name)];
});

/** Not the brackets of "f((x))", "$((1 + 2))" or "((a + b) * (c + d))". */
export const roundReference = pair("((", "))", (inner, marks, _, { before }) => {
  const isTerm = isWordSign(before) || /[($]/.test(before) || /^[^(]*\)|\]\(/.test(inner) || isNumbers(inner);
  return isTerm || !inner.trim() ? undefined : [namedText(inner.trim(), marks, inner.trim())];
});

export const tag = pair("#[[", "]]", (inner, _, { findings, options }) => {
  const name = inner.trim();
  if (!name || options.isCell) return undefined;
  if (name === "Extra Card Detail") findings.powerupCodes.push(BuiltInPowerupCode.ExtraCardDetail);
  else findings.tags.push({ name });
  return [];
});

const wordBehindSign = /[#@](\p{L}[\p{L}\p{N}_/-]*)/uy;
const onlyTags = /(?:\s+(?:#\[\[[^\]]+\]\]|[#@]\p{L}[\p{L}\p{N}_/-]*)){0,50}\s*$/uy;

/** "#word" behind the text of a line. Within a sentence it is one of its words, which must not go. */
export const wordTag: Rule = ({ text, options, findings, depth }, start) => {
  const isAtSign = text[start] === "@";
  if (options.isCell || (isAtSign && !options.TagsFromSingleWordTagsWithSingleAtSign)) return undefined;
  if (!/\s/.test(text[start - 1] ?? (isAtSign ? " " : ""))) return undefined;
  wordBehindSign.lastIndex = start;
  const name = wordBehindSign.exec(text)?.[1];
  if (!name) return undefined;
  const end = wordBehindSign.lastIndex;
  onlyTags.lastIndex = end;
  const isColor = /^(?:[\da-f]{3}){1,2}$/i.test(name);
  if (!isAtSign && (depth > 0 || isColor || !onlyTags.test(text))) return undefined;
  findings.tags.push({ name, ...(options.AssignTagParent && { parentId: options.AssignTagParent }) });
  return { items: [], end };
};
