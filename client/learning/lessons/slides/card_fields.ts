import type { InlineCardData, LessonCardField, LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { givesAway, plainWords } from "./grade_answer.ts";

export interface AskedField extends LessonCardField {
  /** Which of several things it asks about, where the question itself doesn't name it. */
  about?: string;
}

/** The questions of a card as they are asked. */
export function fieldsOfCard(data: InlineCardData | undefined): readonly AskedField[] {
  const { structure, cardFields = [], diagramFields = [], fieldOverridesById = {} } = data ?? {};
  const items = structure?.items ?? [];
  const all = [...items.flatMap(({ fields }) => fields), ...cardFields, ...diagramFields];
  const byId = new Map(all.map((field) => [field.id, field]));
  return [...byId.values()].map((field) => {
    const { question = field.question, answer = field.answer } = fieldOverridesById[field.id] ?? {};
    const name =
      items.length > 1 ? items.find(({ fields }) => fields.some(({ id }) => id === field.id))?.name : undefined;
    const isTold = !name || plainWords(question).includes(plainWords(name)) || givesAway(name, answer);
    return { ...field, question, answer, ...(!isTold && { about: name }) };
  });
}

/** Under which the answers to a card's questions are kept. */
export const cardTestActivityKey = (slide: LessonSlide): string =>
  `test:${slide.kind === "inline-card-review" ? `review:${slide.blockId}` : getLessonSlideKey(slide)}`;

/** What the slide teaches as a card, with the short cards that stand on it. */
export const cardDataOf = ({ inlineCardData, knowledgeCardsData }: LessonSlide): InlineCardData => {
  const overview = [...(inlineCardData?.overview ?? []), ...(knowledgeCardsData?.cards ?? [])];
  return { ...inlineCardData, ...(overview.length > 0 && { overview }) };
};
