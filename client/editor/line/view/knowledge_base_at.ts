import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** Of the outline in which the element stands: a shared document and what lies in the trash have notes of their own. */
export const knowledgeBaseAt = (element: Element): string =>
  element.closest<HTMLElement>("[data-knowledge-base]")?.dataset.knowledgeBase ?? currentKnowledgeBaseId();
