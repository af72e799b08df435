import { useEffect } from "react";
import { waitOneTick } from "#client/runtime/sleep.ts";
import { isSignedIn } from "#client/settings/account/accounts.ts";
import { getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { router } from "./page_router.ts";
import { setPathToRedirectToAfterLogin } from "./path_after_login.ts";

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

/** For long work: somebody may be typing or answering, and goes first. */
export async function waitOneTickIfDocumentOrQueueRoute(): Promise<void> {
  if (isDocumentOrQueueRouteOfCurrentKB()) await waitOneTick();
}

/** In a screen for visitors: after signing in they come back to where they were. */
export function useRememberPathForLogin(): void {
  const path = useReactive(() => router.current().path, [], "useRememberPathForLogin");
  useEffect(() => {
    if (!isSignedIn()) setPathToRedirectToAfterLogin(path);
  }, [path]);
}
