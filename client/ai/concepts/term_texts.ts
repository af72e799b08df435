import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import { type RichText, RichTextElementKind, type RichTextItem, type TextElement } from "#client/records/rich_text.ts";
import { findWordMatches } from "./index/term_places.ts";
import { sentenceAt } from "./read_text.ts";

const BREAK = /[→←↔\n]/;
/** With what stands behind it, such as the sign of a footnote. */
const END_OF_SENTENCE = /[.!?。！？；…।؟][^\p{L}\p{N}]*$/u;
const LETTERS_AROUND = 300;

/** The sentence in which a word stands, and the same with the word between asterisks. */
export function extractSentenceAroundWord(
  text: string,
  start: number,
  length: number,
): { sentence: string; markedSentence: string } {
  const end = start + length;
  let [from, to] = [start, end];
  while (from > Math.max(0, start - LETTERS_AROUND) && !BREAK.test(text[from - 1]!)) from--;
  while (to < Math.min(text.length, end + LETTERS_AROUND) && !BREAK.test(text[to]!)) to++;
  const around = text.slice(from, to);
  const first = sentenceAt(around, start - from)?.start ?? 0;
  const last = sentenceAt(around, end - 1 - from)?.end;
  const sentence = around.slice(first, last).replace(END_OF_SENTENCE, "").trimEnd();
  const word = start - from - first;
  const marked = `${sentence.slice(0, word)}*${sentence.slice(word, word + length)}*${sentence.slice(word + length)}`;
  return { sentence: `${sentence}.`, markedSentence: `${marked}.` };
}

const LONGEST_TERM = 100;

/** Whether so many words say something by themselves, instead of naming something. */
export const isWholeSentence = (text: string): boolean =>
  text.trim().length > LONGEST_TERM || /[。！？；।؟→←↔]\s*\S/.test(text);

const MOST_WORDS_OF_TERM = 8;
const plain = (text: string) =>
  text
    .trim()
    .replace(/[.!?]\s*$/, "")
    .replace(/[^\p{L}\p{N}\s]/gu, " ")
    .replace(/\s+/g, " ")
    .trim()
    .toLowerCase();

/** The answer of a card, where the sentence is all that it says. A short one names something by itself. */
export function answerGivenBy(contextText: string, sentence: string): string | undefined {
  const [, given = ""] = /(?:^|\n\s*\n)Answer:([\s\S]*)$/.exec(contextText) ?? [];
  const answer = given.trim().replace(/[.!?]\s*$/, "");
  if (!answer || plain(answer) !== plain(sentence) || plain(answer) === "") return undefined;
  return answer.split(/\s+/).length <= MOST_WORDS_OF_TERM ? answer : undefined;
}

/** With a reference wherever the text names the concept. It takes the marks of the words: where they were a cloze, the card stays. */
export function withNameLinked(text: RichText, name: string, conceptId: string): RichText {
  return text.flatMap((item): RichText => {
    const words = textOfItem(item);
    if (words === undefined || (typeof item !== "string" && "url" in item)) return [item];
    const { text: _, language, ...marks } = typeof item === "string" ? { text: "" } : (item as TextElement);
    let end = 0;
    const linked: RichTextItem[] = [];
    const keep = (from: number, to: number) => {
      if (to > from) linked.push(withText(item, words.slice(from, to)));
    };
    for (const place of findWordMatches(words, name)) {
      keep(end, place.start);
      linked.push({ ...marks, i: RichTextElementKind.ZIB, _id: conceptId });
      end = place.end;
    }
    keep(end, words.length);
    return linked;
  });
}
