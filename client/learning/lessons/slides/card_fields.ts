import type { InlineCardData, LessonCardField } from "#client/records/lessons/lesson.ts";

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
