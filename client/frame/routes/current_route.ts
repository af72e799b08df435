import { getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { router } from "./page_router.ts";

/** The query parameter that names the alias by which a note is opened. */
export const ALIAS_ID_PARAM = "aliasId";
export const ALIAS_ID_QUERY_PREFIX = `?${ALIAS_ID_PARAM}=`;

const DOCUMENT_AND_QUEUE_ROUTES: readonly (string | undefined)[] = [
  "WithTabIdDocumentTree.show",
  "WithoutTabIdDocumentTree.show",
  "Flashcards",
  "Flashcards.subQueue",
];

/** Reactive. */
export function isDocumentOrQueueRouteOfCurrentKB(): boolean {
  const { name, params } = router.current();
  const current = getKnowledgeBaseOrGuestForURL();
  return DOCUMENT_AND_QUEUE_ROUTES.includes(name) && (params.knowledgeBaseId ?? current) === current;
}

/** Reactive. Practice, its home, and the list of cards. */
export const isFlashcardsRoute = (): boolean => /^\/(flashcards|cards)/.test(router.current().path);

/** Whether practice stands at the address, and not the screens around it. */
export const isPractice = (path: string): boolean => /^\/flashcards(\/|$)/.test(path);
