import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/** Of the outline in which the element stands: a shared document and what lies in the trash have notes of their own. */
export const knowledgeBaseAt = (element: Element): string =>
  element.closest<HTMLElement>("[data-knowledge-base]")?.dataset.knowledgeBase ?? CURRENT_KNOWLEDGE_BASE;
