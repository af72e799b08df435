/** Names a lesson to the backend. */
export const getLessonKey = (lesson: { knowledgeBaseId: string; zibId: string; sectionId?: string }): string =>
  [lesson.knowledgeBaseId, lesson.zibId, lesson.sectionId ?? ""].join(":");
