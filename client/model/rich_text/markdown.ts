import {
  type RichText,
  type RichTextColor,
  type RichTextElement,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import { withColors } from "./html.ts";
import { loadReferencedZibs, richTextToString, wordsOf } from "./plain_text.ts";

export interface MarkdownOptions {
  knowledgeBaseId?: string;
  /** The address that a reference or link to a Zib becomes. Without one it becomes plain text. */
  addressOfZib?(zibId: string): string | undefined;
  /** References, clozes and highlights too, in the form that pasting reads back. */
  kessaroMarkdownFlavor?: boolean;
  /** Links to notes without an address name them, as pasting reads it back: "[[name|words]]". */
  namesLinkedZibs?: boolean;
  /** "*" around italics and "==" around what is marked, where pasting also reads "__" and "^^". */
  useStandardItalics?: boolean;
  /** Nothing is written for references to these, wherever they stand. */
  hidesZib?(zibId: string): boolean;
}

export function toMarkdown(richText: RichText | null | undefined, options: MarkdownOptions = {}): string {
  const clozeSigns = options.kessaroMarkdownFlavor ? signsOfClozes(richText ?? []) : undefined;
  const layers = layersOf(options, clozeSigns);
  const isUsualText = (item: RichTextItem): item is TextElement =>
    typeof item === "object" && item.i === RichTextElementKind.TEXT && !item[RichTextMark.CODE];
  // Their signs hold the hints.
  const items = (richText ?? []).filter((item) => !(clozeSigns?.has(item) && isClozeHint(item)));
  return runsOf(items, isUsualText)
    .flatMap(([isText, run]) => {
      if (isText) return textMarkdown(run as TextElement[], layers);
      return run.map((item) => {
        if (typeof item === "string") return item;
        if (item.i === RichTextElementKind.TEXT) return codeMarkdown(item);
        const signs = clozeSigns?.get(item);
        const markdown = elementMarkdown(item, options);
        return signs ? signs[0] + markdown.replace(/([{}])(?=\1)/g, "$1 ") + signs[1] : markdown;
      });
    })
    .join("");
}

/** Neighbours of which `read` says the same. */
function runsOf<T, Value>(items: readonly T[], read: (item: T) => Value): [Value, T[]][] {
  const runs: [Value, T[]][] = [];
  for (const item of items) {
    const value = read(item);
    const last = runs.at(-1);
    if (last && last[0] === value) last[1].push(item);
    else runs.push([value, [item]]);
  }
  return runs;
}

type ClozeSigns = readonly [start: string, end: string];

const isClozeHint = (item: RichTextItem | undefined): item is TextElement =>
  typeof item === "object" && item.i === RichTextElementKind.TEXT && !!item[RichTextMark.CLOZE_HINT];

/** A number tells which words are one cloze, and a hint stands within the signs: read back, it would be text else. */
function signsOfClozes(richText: RichText): Map<RichTextItem, ClozeSigns> {
  const idOf = (item: RichTextItem) =>
    typeof item === "object" && RichTextMark.CLOZE in item ? item[RichTextMark.CLOZE] : undefined;
  const ids = richText.map(idOf);
  const numbers = [...new Set(ids.filter((id) => id))];
  const signs = new Map<RichTextItem, ClozeSigns>();
  for (const [i, item] of richText.entries()) {
    const id = ids[i];
    const next = richText[i + 1];
    if (!id) continue;
    const hint = isClozeHint(next) ? next : undefined;
    const isNumbered = hint || ids.indexOf(id) !== ids.lastIndexOf(id);
    signs.set(item, [isNumbered ? `{{c${numbers.indexOf(id) + 1}::` : "{{", hint ? `::${hint.text}}}` : "}}"]);
    if (hint) signs.set(hint, ["", ""]);
  }
  return signs;
}

export async function toMarkdownAsync(
  richText: RichText | null | undefined,
  options: MarkdownOptions = {},
): Promise<string> {
  await loadReferencedZibs(richText, options.knowledgeBaseId);
  return toMarkdown(richText, options);
}

function elementMarkdown(element: Exclude<RichTextElement, TextElement>, options: MarkdownOptions): string {
  const { knowledgeBaseId, hidesZib } = options;
  switch (element.i) {
    case RichTextElementKind.ZIB: {
      const text = richTextToString([element], { knowledgeBaseId, hidesZib });
      const address = options.addressOfZib?.(element._id);
      if (address) return `[${text}](${address})`;
      return options.kessaroMarkdownFlavor && text ? `[[${text}]]` : text;
    }
    case RichTextElementKind.IMAGE:
      return `![${element.title ?? ""}](${element.url})`;
    case RichTextElementKind.AUDIO:
      return element.url ? `[Audio](${element.url})` : "";
    case RichTextElementKind.URL:
      return `[${element.title || element.url}](${element.url})`;
    case RichTextElementKind.CARD_DELIMITER:
      return " >> ";
    case RichTextElementKind.LATEX: {
      // The plain text leaves out its clozes.
      const source = options.kessaroMarkdownFlavor ? element.text : richTextToString([element]);
      const sign = element.block ? "$$" : "$";
      return sign + source.replace(/\s*\n\s*/g, " ") + sign;
    }
    default:
      return richTextToString([element], { knowledgeBaseId, latexDelimiters: true });
  }
}

/** Longer than any in the code, which may itself show how code is written. */
function fenceAround(code: string, shortest = 3): string {
  const longest = Math.max(...(code.match(/`+/g) ?? []).map((sign) => sign.length), shortest - 1);
  return "`".repeat(longest + 1);
}

const isYellow = (highlight?: RichTextColor) => Number(highlight) === 3;

function codeMarkdown({ language = "", text }: TextElement): string {
  const fence = fenceAround(text);
  return `${fence}${language}\n${text}\n${fence}`;
}

/** One kind of mark. Neighbours with the same value stand between one pair of signs. */
interface Layer {
  valueOf(element: TextElement): unknown;
  around(text: string, value: any): string;
}

/** From the outermost signs to the innermost. */
function layersOf(options: MarkdownOptions, clozeSigns?: ReadonlyMap<RichTextItem, ClozeSigns>): Layer[] {
  const { kessaroMarkdownFlavor: isOwn, useStandardItalics: isStandard } = options;
  const layer = (mark: RichTextMark, start: string, end = start): Layer => ({
    valueOf: (element) => !!element[mark] || undefined,
    around: (text) => start + text + end,
  });
  const link: Layer = {
    valueOf({ [RichTextMark.INLINE_LINK]: zibId, [RichTextMark.INLINE_LINK_URL]: address, url }) {
      return (zibId && options.addressOfZib?.(zibId)) || address || url || undefined;
    },
    around: (text, address: string) => `[${text}](${address})`,
  };
  // Signs in it would be some of its words.
  const namedLink: Layer = {
    valueOf(element) {
      const { [RichTextMark.INLINE_LINK]: zibId, [RichTextMark.INLINE_CODE]: isCode } = element;
      const isNamed = zibId && !isCode && !link.valueOf(element);
      const name = isNamed ? richTextToString([{ i: RichTextElementKind.ZIB, _id: zibId }], options) : "";
      return name && !/[[\]|\n]/.test(name) ? name : undefined;
    },
    around: (text, name: string) => `[[${name}|${text}]]`,
  };
  const ownLayers: Layer[] = [
    { valueOf: (element) => clozeSigns?.get(element), around: (text, [start, end]: ClozeSigns) => start + text + end },
    // Markdown has signs for one color only.
    {
      valueOf({ color, highlight }) {
        const others = { color, highlight: isYellow(highlight) ? undefined : highlight };
        return others.color || others.highlight ? JSON.stringify(others) : undefined;
      },
      around: (text, colors: string) => withColors(text, JSON.parse(colors)),
    },
    {
      valueOf: ({ highlight }) => isYellow(highlight) || undefined,
      around: (text) => (isStandard ? `==${text}==` : `^^${text}^^`),
    },
    layer(RichTextMark.SUBSCRIPT, "<sub>", "</sub>"),
    layer(RichTextMark.SUPERSCRIPT, "<sup>", "</sup>"),
    layer(RichTextMark.UNDERLINE, "<u>", "</u>"),
  ];
  return [
    link,
    ...(isOwn ? ownLayers : []),
    layer(RichTextMark.STRIKETHROUGH, "~~"),
    layer(RichTextMark.BOLD, "**"),
    layer(RichTextMark.ITALIC, isStandard || !isOwn ? "*" : "__"),
    ...(options.namesLinkedZibs ? [namedLink] : []),
    {
      valueOf: (element) => (element[RichTextMark.INLINE_CODE] ? element : undefined),
      around: (text) => [fenceAround(text, 1), fenceAround(text, 1)].join(text.includes("`") ? ` ${text} ` : text),
    },
  ];
}

function textMarkdown(elements: readonly TextElement[], [layer, ...inner]: readonly Layer[]): string {
  if (!layer) return elements.map(wordsOf).join("");
  const runs = runsOf(elements, (element) => layer.valueOf(element));
  return runs
    .map(([value, run]) => {
      const text = textMarkdown(run, inner);
      // Signs must touch the words, so white space at the edges stays outside.
      const words = text.trim();
      if (value === undefined || !words) return text;
      const start = text.indexOf(words);
      return text.slice(0, start) + layer.around(words, value) + text.slice(start + words.length);
    })
    .join("");
}
