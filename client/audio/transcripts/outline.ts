import type { TranscriptTurn } from "../player/recorded_words.ts";

/*
 * What was said comes in turns. An outline of them has sections under "#" and bullets that name their turn at the end, as "[3]". For
 * the viewer each bullet then begins with the time of its turn.
 */

/** A model keeps the thread of so many words. */
const WORDS_IN_CHUNK = 1500;
const TURN_NUMBER = /\s*\[(\d+)\]/g;
const BULLET = /^(\s*)[-*]\s+(.+)$/;
const LONG_PARAGRAPH = 5;

/** Those that nobody will change any more, and that say something. */
export const finalTurns = (turns: readonly TranscriptTurn[]): TranscriptTurn[] =>
  turns.filter(({ end_of_turn, transcript }) => end_of_turn !== false && transcript?.trim());

export function chunksOf(turns: readonly TranscriptTurn[], wordsInChunk = WORDS_IN_CHUNK): TranscriptTurn[][] {
  const chunks: TranscriptTurn[][] = [];
  let wordCount = Number.POSITIVE_INFINITY;
  for (const turn of turns) {
    if (wordCount >= wordsInChunk) {
      chunks.push([]);
      wordCount = 0;
    }
    chunks.at(-1)!.push(turn);
    wordCount += turn.transcript!.split(/\s+/).length;
  }
  return chunks;
}

export const numberedText = (turns: readonly TranscriptTurn[]): string =>
  turns.map(({ transcript, turn_order }) => `[${turn_order}] ${transcript!.trim()}`).join("\n");

/** What a model wrote, where it is an outline of these turns and of nothing else. */
export function readOutline(output: string, turns: readonly TranscriptTurn[]): string | undefined {
  const lines = output
    .replace(/<\/?TRANSCRIPT>/g, "")
    .split("\n")
    .map((line) => line.trimEnd())
    .filter(Boolean);
  const known = new Set(turns.map(({ turn_order }) => turn_order));
  const numbers = [...lines.join("\n").matchAll(TURN_NUMBER)].map(([, number]) => Number(number));
  const isOutline = lines.every((line) => line.startsWith("#") || BULLET.test(line));
  return isOutline && numbers.length > 0 && numbers.every((number) => known.has(number)) ? lines.join("\n") : undefined;
}

/** What stands before the last section, and the turn with which that begins. Without one of these turns the whole text stays. */
export function beforeLastSection(
  outline: string,
  turns: readonly TranscriptTurn[],
): { before: string; firstTurn?: number } {
  const start = Math.max(0, outline.lastIndexOf("\n#"));
  const [, number] = /\[(\d+)\]/.exec(outline.slice(start)) ?? [];
  const isKnown = turns.some(({ turn_order }) => turn_order === Number(number));
  return isKnown ? { before: outline.slice(0, start), firstTurn: Number(number) } : { before: outline };
}

/** What the viewer goes by says nothing to a reader, and a summary would take it for the numbers of its sources. */
export const withoutMarks = (outline: string): string =>
  outline.replace(/<((?:turn_)?timestamp)>[\d.]+<\/\1>/g, "").replace(TURN_NUMBER, "");

/** Without a model: each turn is a bullet. */
export const plainBullets = (turns: readonly TranscriptTurn[]): string =>
  turns.map(({ transcript, turn_order }) => `- ${transcript!.trim()} [${turn_order}]`).join("\n");

const timeMark = (turn: TranscriptTurn | undefined) =>
  turn ? `<turn_timestamp>${turn.words[0]?.start ?? 0}</turn_timestamp>` : "";

/** The numbers of turns become their times. */
export function withTimes(outline: string, turns: readonly TranscriptTurn[]): string {
  const byOrder = new Map(turns.map((turn) => [turn.turn_order, turn]));
  return outline
    .split("\n")
    .map((line) => {
      const order = [...line.matchAll(TURN_NUMBER)][0]?.[1];
      const plain = line.replace(TURN_NUMBER, "");
      const [, indent, text] = BULLET.exec(plain) ?? [];
      return text === undefined ? plain : `${indent}- ${timeMark(byOrder.get(Number(order)))}${text}`;
    })
    .join("\n");
}

/** What was spoken, turn by turn. */
export const spokenText = (turns: readonly TranscriptTurn[]): string =>
  turns.map((turn) => timeMark(turn) + turn.transcript!.trim()).join("\n");

/** The outline as running text: its sections keep their headings. */
export function paragraphsOf(outlineWithTimes: string): string {
  const paragraphs: string[] = [];
  let sentences: string[] = [];
  const end = () => {
    if (sentences.length > 0) paragraphs.push(sentences.join(" "));
    sentences = [];
  };
  for (const line of outlineWithTimes.split("\n")) {
    const text = BULLET.exec(line)?.[2];
    if (text === undefined) {
      end();
      if (line.trim()) paragraphs.push(line);
      continue;
    }
    // The paragraph has the time of its first sentence.
    const sentence = sentences.length > 0 ? text.replace(/<turn_timestamp>.*?<\/turn_timestamp>/, "") : text;
    sentences.push(/[.!?…:]$/.test(sentence) ? sentence : `${sentence}.`);
    if (sentences.length >= LONG_PARAGRAPH) end();
  }
  end();
  return paragraphs.join("\n\n");
}
