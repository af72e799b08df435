import type { InlineCardData, LessonCardField, LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";

/** The questions of a card as they are asked. */
export function fieldsOfCard(data: InlineCardData | undefined): readonly LessonCardField[] {
  const { structure, cardFields = [], diagramFields = [], fieldOverridesById = {} } = data ?? {};
  const all = [...(structure?.items.flatMap(({ fields }) => fields) ?? []), ...cardFields, ...diagramFields];
  const byId = new Map(all.map((field) => [field.id, field]));
  return [...byId.values()].map((field) => {
    const { question = field.question, answer = field.answer } = fieldOverridesById[field.id] ?? {};
    return { ...field, question, answer };
  });
}

/** Under which the answers to a card's questions are kept. */
export const cardTestActivityKey = (slide: LessonSlide): string =>
  `test:${slide.kind === "inline-card-review" ? `review:${slide.blockId}` : getLessonSlideKey(slide)}`;
