/*
 * Turns whatever callers hold as an owner (an id, the placeholder, nothing, or for some checks a
 * database name) into a definite id, and tells its kind by its prefix. The checks resolve their
 * input first, so the placeholder is judged by the knowledge base that the window shows at that
 * moment. They also read the reactive current id in that case.
 */
import { currentKnowledgeBaseId, getKnowledgeBaseOrGuestForURL } from "./current_knowledge_base.ts";
import { getKnowledgeBaseIdFromDatabaseName } from "./database_name.ts";
import {
  ARTICLE_KNOWLEDGE_BASE_PREFIX,
  BROWSER_OWNER,
  CURRENT_KNOWLEDGE_BASE,
  type KnowledgeBaseId,
  LOCAL_KNOWLEDGE_BASE_PREFIX,
  LOCAL_USER_ID,
  NO_KNOWLEDGE_BASE,
  PUBLISHED_KNOWLEDGE_BASE_PREFIX,
  SHARED_ARTICLE_PREVIEW_PREFIX,
} from "./knowledge_base_forms.ts";

export * from "./knowledge_base_forms.ts";

type MaybeId = KnowledgeBaseId | null | undefined;

/** The id that a given owner stands for: the current knowledge base for its placeholder, "null" for an empty one. */
export function resolveKnowledgeBaseId(id: MaybeId): KnowledgeBaseId {
  if (id === CURRENT_KNOWLEDGE_BASE) return currentKnowledgeBaseId();
  return id || NO_KNOWLEDGE_BASE;
}

/**
 * Only empty input and the placeholder can give `undefined`; a literal "null" is returned as it
 * is.
 */
export function resolveKnowledgeBaseIdForURL(id: MaybeId): KnowledgeBaseId | undefined {
  if (id === CURRENT_KNOWLEDGE_BASE) return getKnowledgeBaseOrGuestForURL();
  return id || undefined;
}

/**
 * Takes ids only: "kessaro-local-1" does not begin with "local-" and gives false.
 */
export function isLocalKnowledgeBase(id: MaybeId): boolean {
  return resolveKnowledgeBaseId(id).startsWith(LOCAL_KNOWLEDGE_BASE_PREFIX);
}

export function isPublishedKnowledgeBase(idOrDatabaseName: MaybeId): boolean {
  return hasForm(idOrDatabaseName, PUBLISHED_KNOWLEDGE_BASE_PREFIX);
}

/** Article knowledge bases live in memory only. */
export function isArticleKnowledgeBase(idOrDatabaseName: MaybeId): boolean {
  return hasForm(idOrDatabaseName, ARTICLE_KNOWLEDGE_BASE_PREFIX);
}

/**
 * Its prefix begins with "a/", so whatever passes here is an article knowledge base too.
 */
export function isSharedArticlePreviewKnowledgeBase(idOrDatabaseName: MaybeId): boolean {
  return hasForm(idOrDatabaseName, SHARED_ARTICLE_PREVIEW_PREFIX);
}

/** Whether the id names a knowledge base of an account, one that other devices may share. */
export function isUserKnowledgeBase(id: MaybeId): boolean {
  // The comparisons below need the resolved id: the bare placeholder would pass them even while
  // the window shows none.
  const resolved = id ? resolveKnowledgeBaseId(id) : NO_KNOWLEDGE_BASE;
  return (
    resolved !== BROWSER_OWNER &&
    resolved !== NO_KNOWLEDGE_BASE &&
    resolved !== LOCAL_USER_ID &&
    !isLocalKnowledgeBase(resolved) &&
    isDatabaseStoreEnabled(resolved)
  );
}

export function isDatabaseStoreEnabled(idOrDatabaseName: MaybeId): boolean {
  return !isPublishedKnowledgeBase(idOrDatabaseName) && !isArticleKnowledgeBase(idOrDatabaseName);
}

/**
 * An empty id passes, because it resolves to "null", which has neither of the two prefixes.
 */
export function assertDatabaseStoreEnabled(idOrDatabaseName: MaybeId, caller: string): void {
  if (!isDatabaseStoreEnabled(idOrDatabaseName)) {
    throw new Error(`Database store is not enabled for this knowledge base ${idOrDatabaseName} for ${caller}`);
  }
}

/**
 * Strips the database prefix before comparing: "kessaro-a/123" becomes "a/123" and matches "a/".
 */
function hasForm(idOrDatabaseName: MaybeId, prefix: string): boolean {
  return getKnowledgeBaseIdFromDatabaseName(resolveKnowledgeBaseId(idOrDatabaseName)).startsWith(prefix);
}
