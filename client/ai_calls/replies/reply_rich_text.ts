import { isRichTextTextItem } from "#client/model/rich_text/elements.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type RichTextMarks,
} from "#client/records/rich_text.ts";
import { stripCodeFences } from "./partial_json.ts";

export interface ReplyTextOptions {
  /** The images that went into the prompt. Others become their texts: showing one asks its host, which learns of it. */
  images?: readonly ImageElement[];
  /** The same for prompts that number them: `<img1>` is the first. */
  numberedImages?: readonly ImageElement[];
  /** Gives each cloze that the reply numbers an id of its own. Without it the signs of clozes are text. */
  newClozeId?(): string;
}

/** What ends and what begins beside a star that multiplies. */
const LETTERS = "\\p{Script=Latin}\\p{Script=Greek}\\d";
const [END, BEGINNING] = [`(?<=[${LETTERS})\\]}])`, `(?=[${LETTERS}([{])`];
/** Stars that would end a format here, too, stand within a sum. Around letters alone they are a format, as in "photo**syn**thesis". */
const TIMES = [
  `${END}\\*\\*${BEGINNING}(?!\\p{L}+\\*\\*)(?=(?:(?!\\*\\*).)+${END}\\*\\*${BEGINNING})`,
  `${END}\\*${BEGINNING}(?!\\p{L}{2,}\\*)(?=[^*\\n]+${END}\\*${BEGINNING})`,
].join("|");

const PIECE = new RegExp(
  [
    /`(?<code>[^`\n]+)`/,
    /\$\$(?<block>(?:(?!\$\$)[\s\S])+)\$\$|\\\[(?<bracketed>(?:(?!\\[[\]])[\s\S])+)\\\]/,
    /\\\((?<round>(?:(?!\\[()])[\s\S])+)\\\)|(?<![\w$])\$(?<dollars>(?![\s)])(?:[^$\\\n]|\\.)+)(?<!\s)\$(?![\w$])/,
    // An index or a charge, as in "CO$_2$".
    /(?<=[\w)\]])\$(?<script>[_^](?:[^$\\\n]|\\.)+)(?<!\s)\$(?![\d$])/,
    // With a letter or digit beside it, as "$H_2$O". References to cells and names of variables are none.
    /\$(?<touched>(?=[^$\s]*\^|[^$\s\d][^$\s]*_[\d{])(?:[^$\\\s]|\\.)+)(?<!\^|[^^][-+*/=(:,;&])\$(?![\d$])/,
    // No price begins with the name of a sign, as "5 $\mu$m" and "3$\times$10" do.
    /\$(?<named>\\[A-Za-z](?:[^$\\\s]|\\.)*)\$(?!\$)/,
    /\\(?<sign>[\\`*_~$[\](){}!#+.>-])/,
    /<img(?<number>\d+)>/,
    /!\[(?<alt>[^[\]\n]*)\]\((?<source>[^()\s]+)\)/,
    // "[Cu(NH3)4](OH)2" has no link.
    /(?<!!)\[(?<words>[^[\]\n]+)\]\((?<address>(?=[^()\s]*[:/#])[^()\s]+(?:\([^()\s]*\)[^()\s]*)*)\)/,
    /\{\{(?<curly>c\d+::(?:(?!\{\{|\}\}).)+)\}\}|\[\[(?<square>c\d+::(?:(?!\[\[|\]\]).)+)\]\]/,
    new RegExp(`(?<times>${TIMES})`, "u"),
    /\*\*(?<bold>(?!\s)(?:(?!\*\*).)+?)(?<!\s)\*\*|~~(?<struck>(?!\s)[^~\n]+)(?<!\s)~~/,
    /(?<!\*)\*(?<italic>(?![\s*])[^*\n]+)(?<!\s)\*(?!\*)|(?<!\w)_(?<sloped>(?!\s)[^_\n]+)(?<!\s)_(?!\w)/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "gu",
);

/**
 * What a model has written, for a note. Foreign text: it may format and hold formulas and links to the web, but it makes no tags, no
 * references, no cards and no images of its own.
 */
export function richTextOfReply(reply: string, options: ReplyTextOptions = {}): RichText {
  const clozeIds = new Map<string, string>();
  return joined(read(reply.trim(), {}));

  function read(text: string, marks: RichTextMarks): RichTextItem[] {
    const items: RichTextItem[] = [];
    let done = 0;
    for (const match of text.matchAll(PIECE)) {
      if (match.index < done) continue;
      items.push(marked(text.slice(done, match.index), marks), ...readPiece(match[0], match.groups!, marks));
      done = match.index + match[0].length;
    }
    return [...items, marked(text.slice(done), marks)];
  }

  function readPiece(whole: string, piece: Record<string, string | undefined>, marks: RichTextMarks): RichTextItem[] {
    const { BOLD, CLOZE, CLOZE_HINT, INLINE_CODE, INLINE_LINK_URL, ITALIC, STRIKETHROUGH } = RichTextMark;
    if (piece.times) return [marked(piece.times, marks)];
    if (piece.sign) return [marked(piece.sign, marks)];
    if (piece.code) return [marked(piece.code, { ...marks, [INLINE_CODE]: true })];
    const inline = piece.round ?? piece.dollars ?? piece.script ?? piece.touched ?? piece.named;
    const latex = piece.block ?? piece.bracketed ?? inline;
    if (latex) {
      const isBlock = piece.block !== undefined || piece.bracketed !== undefined;
      const cId = marks[CLOZE];
      const formula = { i: RichTextElementKind.LATEX, text: latex.trim(), ...(isBlock && { block: true }) };
      return [{ ...formula, ...(cId && { cId }) }];
    }
    if (piece.number) {
      if (!options.numberedImages) return [marked(whole, marks)];
      const image = options.numberedImages[Number(piece.number) - 1];
      const cId = marks[CLOZE];
      return image ? [{ ...image, ...(cId && { cId }) }] : [];
    }
    if (piece.source) {
      const image = options.images?.find(({ url }) => url === piece.source);
      return image ? [image] : [marked(piece.alt ?? "", marks)];
    }
    if (piece.words) {
      const isSafe = /^(https?:\/\/|mailto:|tel:)/i.test(piece.address!) && URL.canParse(piece.address!);
      return read(piece.words, isSafe ? { ...marks, [INLINE_LINK_URL]: piece.address } : marks);
    }
    const cloze = piece.curly ?? piece.square;
    if (cloze) {
      if (!options.newClozeId) return [marked(whole, marks)];
      const [number, covered, hint] = cloze.split("::");
      const id = clozeIds.get(number) ?? options.newClozeId();
      clozeIds.set(number, id);
      const items = read(covered, { ...marks, [CLOZE]: id });
      return hint ? [...items, marked(hint, { [CLOZE_HINT]: true })] : items;
    }
    if (piece.bold) return read(piece.bold, { ...marks, [BOLD]: true });
    if (piece.struck) return read(piece.struck, { ...marks, [STRIKETHROUGH]: true });
    return read((piece.italic ?? piece.sloped)!, { ...marks, [ITALIC]: true });
  }
}

/** The name that a model gives something, which it may set off in many ways. */
export function nameInReply(reply: string): string {
  const [first = ""] = stripCodeFences(reply).split("\n");
  const name = richTextToString(richTextOfReply(first.replace(/^#+\s+/, ""))).trim();
  return name.replace(/^["“„«]([^"“”„«»]+)["“”»]$/, "$1").trim();
}

function marked(text: string, marks: RichTextMarks): RichTextItem {
  return Object.keys(marks).length === 0 ? text : { ...marks, i: RichTextElementKind.TEXT, text };
}

/** Neighbouring strings are one, and nothing is empty. */
function joined(items: readonly RichTextItem[]): RichText {
  const kept: RichTextItem[] = [];
  for (const item of items) {
    if (item === "" || (isRichTextTextItem(item) && item.text === "")) continue;
    if (typeof item === "string" && typeof kept.at(-1) === "string") kept.push((kept.pop() as string) + item);
    else kept.push(item);
  }
  return kept;
}
