import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";

/** A card as a model writes it. `type` says which of the fields count. */
export interface GeneratedCard {
  type: "question_answer" | "multiline" | "cloze" | "concept_definition" | "concept_descriptor" | "multiple_choice";
  question?: string;
  answer?: string;
  /** Of "multiline": each is one item of the card. Of "multiple_choice": the right ones. */
  answers?: readonly string[];
  /** Of "multiple_choice": wrong answers, and why the right ones are right. */
  distractors?: readonly string[];
  explanation?: string;
  /** With each hidden part as `[[c1::words]]`. */
  sentenceWithOcclusion?: string;
  definition?: string;
  descriptor?: string;
  priority?: string;
  /** The number of the sentence that it was made of, or its words. */
  citation?: string;
}

export interface GeneratedCardItem {
  concept: string;
  card: GeneratedCard;
  sectionIndex: string;
  sectionTitle: string;
}

export interface ConceptGroup {
  concept: string;
  flashcards: GeneratedCard[];
}

export type LevelOfDetail = "summary" | "balanced" | "exhaustive";

/**
 * The cards of a reply, by concept. While the reply grows, the last card may be half: `isWhole` says that nothing follows. Cards
 * without a question or an answer are left out.
 */
export function conceptGroupsOf(output: string, { isWhole }: { isWhole: boolean }): ConceptGroup[] {
  const groups = parsePartialJson(output);
  if (!Array.isArray(groups)) return [];
  const read = groups.map((group) => ({
    concept: textOf(group?.concept),
    flashcards: Array.isArray(group?.flashcards) ? group.flashcards.map(readCard) : [],
  }));
  if (!isWhole) read.at(-1)?.flashcards.pop();
  return read
    .map(({ concept, flashcards }) => ({
      concept,
      flashcards: flashcards.filter((card: GeneratedCard) => questionAndAnswerOf(concept, card)),
    }))
    .filter(({ flashcards }) => flashcards.length > 0);
}

export function parseGeneratedFlashcards(output: string): GeneratedCardItem[] {
  return conceptGroupsOf(output, { isWhole: true }).flatMap(({ concept, flashcards }) =>
    flashcards.map((card) => ({ concept, card, sectionIndex: "1", sectionTitle: "" })),
  );
}

/** Nothing for a card that lacks one of them. */
export function toQuestionAndAnswer({
  concept,
  card,
}: Pick<GeneratedCardItem, "concept" | "card">): { question: string; answer: string } | undefined {
  return questionAndAnswerOf(concept, card);
}

function questionAndAnswerOf(concept: string, card: GeneratedCard): { question: string; answer: string } | undefined {
  const { question = "", answer = "", answers = [], sentenceWithOcclusion = "", definition = "", descriptor } = card;
  const pairs: Record<GeneratedCard["type"], [question: string, answer: string]> = {
    question_answer: [question, answer],
    multiline: [question, answers.filter((each) => each.trim()).join("\n")],
    cloze: [/\[\[c\d+::|\{\{c\d+::/.test(sentenceWithOcclusion) ? sentenceWithOcclusion : "", concept],
    concept_definition: [concept, definition],
    multiple_choice: [question, answers.join("\n")],
    concept_descriptor: [descriptor?.trim() ? `Concept: ${concept}\nDescriptor: ${descriptor}` : "", answer],
  };
  const pair = Object.hasOwn(pairs, card.type) ? pairs[card.type] : undefined;
  return pair?.every((text) => text.trim()) ? { question: pair[0], answer: pair[1] } : undefined;
}

/** A model writes what it likes: only texts are taken over. */
function readCard(card: Record<string, unknown> | null): GeneratedCard {
  const { answers, distractors, type, ...fields } = card ?? {};
  const texts = Object.entries(fields).map(([name, value]) => [name, textOf(value)]);
  return {
    ...Object.fromEntries(texts.filter(([, text]) => text)),
    type: textOf(type) as GeneratedCard["type"],
    ...(Array.isArray(answers) && { answers: answers.map(textOf).filter(Boolean) }),
    ...(Array.isArray(distractors) && { distractors: distractors.map(textOf).filter(Boolean) }),
  };
}

const textOf = (value: unknown): string =>
  typeof value === "string" ? value.trim() : typeof value === "number" ? String(value) : "";

const sentenceSegmenter = new Intl.Segmenter(undefined, { granularity: "sentence" });

/** What citations count. A line break ends a sentence too. */
export function sourceSentencesOf(text: string): string[] {
  return text
    .split("\n")
    .flatMap((line) => [...sentenceSegmenter.segment(line)].map(({ segment }) => segment.trim()))
    .filter(Boolean);
}

export const countSourceSentences = (text: string): number => sourceSentencesOf(text).length;

const MOST_CARDS = 1000;
const sharesByLevel: Record<LevelOfDetail, [least: number, most: number]> = {
  summary: [1 / 10, 1 / 5],
  balanced: [1 / 5, 1 / 2],
  exhaustive: [1 / 2, 1],
};

/** How many cards a text of so many sentences is worth. */
export function getCardTargetRange(level: LevelOfDetail, sentences: number): [least: number, most: number] {
  const [least, most] = sharesByLevel[level].map((share) => Math.round(share * sentences)) as [number, number];
  return [Math.min(Math.max(1, least), MOST_CARDS), Math.min(Math.max(3, most), MOST_CARDS)];
}

/** So that the model can name them. */
export const withNumberedSentences = (text: string): string =>
  sourceSentencesOf(text)
    .map((sentence, i) => `[${i + 1}] ${sentence}`)
    .join("\n");

/** The sentence that a card was made of, as it stands in the source. Nothing when it was an image. */
export function citedSentence(text: string, citation: string | undefined): string | undefined {
  if (!citation) return undefined;
  const sentences = sourceSentencesOf(text);
  const number = /^\[?(\d+)\]?$/.exec(citation)?.[1];
  const cited = number ? sentences[Number(number) - 1] : sentences.find((sentence) => sentence.includes(citation));
  return cited && imageNumberOf(cited) ? undefined : cited;
}

/** Counted from 1. Nothing for a line of words. */
export const imageNumberOf = (line: string): number => Number(/^\s*<img(\d+)>\s*$/.exec(line)?.[1] ?? 0);
