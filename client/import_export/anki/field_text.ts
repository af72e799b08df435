import { formulaElement } from "#client/editor/formulas/latex_clozes.ts";
import { textOfItem } from "#client/model/rich_text/elements.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { pictureInAddress } from "../writing/kept_files.ts";
import { latexAsPage, withLatexFormulas } from "./latex_text.ts";

/** They make a formula of what is between them, or a text in LaTeX. */
export type FormulaSigns = readonly [open: string, close: string];

export interface FieldMedia {
  kind: "image" | "sound";
  /** As the field writes it. */
  name: string;
}

export interface PreparedField {
  html: string;
  media: FieldMedia[];
}

/*
 * A field is a piece of a page with signs of Anki's own in it. What covers several elements, or names a file, is put into
 * characters that no text holds, so that it comes through the reading of the page.
 */
const [CLOZE, HINT, END, MEDIA, NUMBER_END, APART] = ["\uFDD0", "\uFDD1", "\uFDD2", "\uFDD3", "\uFDD4", "\uFDD8"];
const marker = new RegExp(`([${CLOZE}${MEDIA}])(\\d+)${NUMBER_END}|${HINT}|${END}`, "g");

/** The id of the cloze with this number, in formulas too. */
export const clozeIdOf = (number: number | string) => `c${number}`;

/** Some fields play their files without Anki's sign for it. */
const players = /<(audio|video)\b[^<>]*?(?:>\s*<source\b[^<>]*?)?\ssrc\s*=\s*(["'])((?:(?!\2).)*?)\2.*?<\/\1>/gis;

/** `signs`: what stands around the field in the cards of its notes. */
export function prepareField(field: string, signs?: FormulaSigns): PreparedField {
  const media: FieldMedia[] = [];
  const place = (kind: FieldMedia["kind"], name: string) => {
    media.push({ kind, name: decodeEntities(name) });
    return `${MEDIA}${media.length - 1}${NUMBER_END}`;
  };
  const isLatex = signs?.[0] === "[latex]";
  const whole = signs && !isLatex && field.trim() ? signs[0] + field + signs[1] : field;
  const html = withUsualFormulas(isLatex ? withLatexFormulas(field) : whole)
    .replace(players, "[sound:$3]")
    .replace(/\[sound:([^\]]*)\]/g, (_, name: string) => place("sound", name))
    .replace(/<img\b[^>]*?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))[^>]*>/gi, (image, ...names: string[]) => {
      const name = names.slice(0, 3).find((each) => each) ?? "";
      const isElsewhere = /^https?:/i.test(name) || (/^data:/i.test(name) && !pictureInAddress(name));
      return isElsewhere ? image : place("image", name);
    });
  const marked = withClozeMarkers(html);
  return { html: isLatex ? latexAsPage(marked) : marked, media };
}

/** Small and raised, beside the words that they belong to. Looked for at the starts of words only: a picture may be one long word. */
export const withRaisedReadings = (field: string): string =>
  field.replaceAll("&nbsp;", " ").replace(/ ?(?<![^ >[\]])([^ >[\]]+)\[(?!sound:)([^\]]+)\]/g, "$1<sup>$2</sup>");

function withUsualFormulas(field: string): string {
  return field
    .replace(/\[\$\$\](.*?)\[\/\$\$\]/gis, "\\[$1\\]")
    .replace(/\[\$\](.*?)\[\/\$\]/gis, "\\($1\\)")
    .replace(/\[latex\](.*?)\[\/latex\]/gis, (_, source: string) => `\\(${source.replace(/^\s*\$+|\$+\s*$/g, "")}\\)`)
    .replace(/<anki-mathjax([^>]*)>(.*?)<\/anki-mathjax>/gis, (_, attributes: string, source: string) =>
      /block="?true/i.test(attributes) ? `\\[${source}\\]` : `\\(${source}\\)`,
    );
}

/** Formulas keep their clozes as they are written. Other braces are some of the words, as in templates of programs, and "#[[1]]" is no tag. */
function withClozeMarkers(html: string): string {
  const open: { hasHint: boolean }[] = [];
  const signs = /(\\\(.*?\\\)|\\\[.*?\\\])|<[^>]*>|\{\{c(\d+)::|\{(?=\{)|#(?=\[\[)|::|\}\}/gis;
  return html.replace(signs, (sign, formula?: string, number?: string) => {
    if (formula) return formula.replace(/<[^>]*>/g, " ");
    if (number) {
      open.push({ hasHint: false });
      return CLOZE + number + NUMBER_END;
    }
    if (sign === "{" || sign === "#") return sign + APART;
    const cloze = open.at(-1);
    if (sign === "}}" && cloze) {
      open.pop();
      return END!;
    }
    if (sign !== "::" || !cloze || cloze.hasHint) return sign;
    cloze.hasHint = true;
    return HINT!;
  });
}

/** "$x$" is found to be a formula only when the page is read. */
function withClozeSigns(source: string): string {
  return source.replace(marker, (sign, kind?: string, number?: string) => {
    if (kind === CLOZE) return `{{${clozeIdOf(number!)}::`;
    return sign === HINT ? "::" : sign === END ? "}}" : sign;
  });
}

/** Takes the markers out again. `fileOf` answers what stands in the place of a file. */
export function readMarkers(text: RichText, fileOf: (index: number) => RichTextItem): RichText {
  const read: RichTextItem[] = [];
  const open: { id: string; hint?: string }[] = [];
  const add = (item: RichTextItem, words?: string) => {
    const cloze = open.at(-1);
    if (cloze?.hint !== undefined) cloze.hint += words ?? "";
    else if (!cloze) read.push(item);
    else if (typeof item === "string") {
      read.push({ i: RichTextElementKind.TEXT, text: item, [RichTextMark.CLOZE]: cloze.id });
    } else read.push({ ...item, [RichTextMark.CLOZE]: cloze.id } as RichTextItem);
  };
  // Formulas and addresses may have such braces, too.
  const items: RichText = JSON.parse(JSON.stringify(text).replaceAll(APART!, ""));
  for (const item of items) {
    const words = textOfItem(item);
    if (words === undefined) {
      const isFormula = typeof item === "object" && item.i === RichTextElementKind.LATEX;
      add(isFormula ? formulaElement(withClozeSigns(item.text), item.block) : item);
      continue;
    }
    const addWords = (part: string) => {
      if (part) add(typeof item === "string" ? part : ({ ...item, text: part } as RichTextItem), part);
    };
    let at = 0;
    for (const found of words.matchAll(marker)) {
      addWords(words.slice(at, found.index));
      at = found.index + found[0].length;
      if (found[1] === MEDIA) add(fileOf(Number(found[2])));
      else if (found[1] === CLOZE) open.push({ id: clozeIdOf(found[2]!) });
      else if (found[0] === HINT && open.length > 0) open.at(-1)!.hint = "";
      else if (found[0] === END) {
        const hint = open.pop()?.hint;
        if (hint) read.push({ i: RichTextElementKind.TEXT, text: hint, [RichTextMark.CLOZE_HINT]: true });
      }
    }
    addWords(words.slice(at));
  }
  return read;
}

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: " " };

function decodeEntities(text: string): string {
  return text.replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (whole, decimal, hexadecimal, name) => {
    if (name) return entities[name] ?? whole;
    const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
