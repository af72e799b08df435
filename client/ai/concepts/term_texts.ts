import { createRichTextWithSingleReferenceFromId } from "#client/model/rich_text/elements.ts";
import type { RichText } from "#client/records/rich_text.ts";

const SENTENCE_END = /[.!?。！？；…।؟→←↔]/;
const LETTERS_AROUND = 300;

/** The sentence in which a word stands, and the same with the word between asterisks. */
export function extractSentenceAroundWord(
  text: string,
  start: number,
  length: number,
): { sentence: string; markedSentence: string } {
  const end = start + length;
  let [from, to] = [start, end];
  while (from > Math.max(0, start - LETTERS_AROUND) && !SENTENCE_END.test(text[from - 1]!)) from--;
  while (to < Math.min(text.length, end + LETTERS_AROUND) && !SENTENCE_END.test(text[to]!)) to++;
  const marked = `${text.slice(from, start)}*${text.slice(start, end)}*${text.slice(end, to)}`;
  return { sentence: `${text.slice(from, to).trim()}.`, markedSentence: `${marked.trim()}.` };
}

const LONGEST_TERM = 100;

/** Whether so many words say something by themselves, instead of naming something. */
export const isWholeSentence = (text: string): boolean =>
  text.trim().length > LONGEST_TERM || /[。！？；।؟→←↔]\s*\S/.test(text);

export interface Mnemonic {
  kind: "alliteration" | "visual" | "phrase";
  text: string;
  isBest: boolean;
}

const headings = ["VISUAL ASSOCIATION", "CATCHY PHRASE", "ALLITERATION ASSOCIATION", "ANALYSIS", "BEST"] as const;

/** The ways to remember a term that a model has written, the alliteration first. */
export function readMnemonics(reply: string): Mnemonic[] {
  const places = headings.map((heading) => reply.indexOf(heading));
  const section = (index: number) => {
    const [start, end] = [places[index]!, places[index + 1]!];
    return start < 0 || end < 0 ? "" : withoutSigns(reply.slice(start + headings[index]!.length, end));
  };
  const verdict = places[4]! < 0 ? "" : reply.slice(places[4]!);
  const best = headings.slice(0, 3).find((heading) => verdict.includes(heading));
  const kinds = [
    ["alliteration", 2],
    ["visual", 0],
    ["phrase", 1],
  ] as const;
  return kinds
    .map(([kind, index]) => ({ kind, text: section(index), isBest: headings[index] === best }))
    .filter(({ text }) => text !== "");
}

/** Without the colon before it, quotation marks, and the number of the next point. */
function withoutSigns(text: string): string {
  return text.trim().replace(/^:\s*/, "").replace(/"$/, "").replace(/\d\.$/, "").trim().replace(/^"|"$/g, "").trim();
}

/** What a term comes from: the summary first, then its parts. Nothing when a model knows of nothing. */
export function readEtymology(reply: string): string | undefined {
  const term = /^[\s*_]*TERM:[ \t*_]*\S.*$/m.exec(reply);
  const lines = term ? reply.replace(term[0], "").trim().split("\n") : [];
  const text = [lines.at(-1), ...lines.slice(0, -1)].join("\n").trim();
  return text || undefined;
}

/** With a reference wherever the plain text names the concept. Words with marks stay: they may be a cloze. */
export function withNameLinked(text: RichText, name: string, conceptId: string): RichText {
  const literal = name.trim().replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])${literal}(?![\\p{L}\\p{N}])`, "giu");
  return text.flatMap((item) => {
    if (typeof item !== "string" || !literal) return [item];
    const reference = createRichTextWithSingleReferenceFromId(conceptId);
    return item.split(pattern).flatMap((piece, i) => [...(i ? reference : []), ...(piece ? [piece] : [])]);
  });
}
