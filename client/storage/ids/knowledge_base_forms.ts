import type { NotedFolder } from "#libs/shared/moved_home.ts";

/**
 * The text id of a knowledge base. An account's own knowledge base has the user's id; other kinds begin with one of the
 * prefixes below. Two ids name no knowledge base: "browser" owns what belongs to the device, "null" stands for none.
 */
export type KnowledgeBaseId = string;

/** Who holds its data: only this computer, the account, or somebody who has published it. Stored: never change one. */
export const KnowledgeBaseKind = {
  LOCAL_ONLY: "local",
  SYNCED: "synced",
  PUBLISHED_OR_ARTICLE: "published_or_article",
} as const;

export interface KnowledgeBaseRecord extends NotedFolder {
  _id: KnowledgeBaseId;
  name?: string;
  /** One of `KnowledgeBaseKind`. */
  type?: string;
  /** Stands for it in place of the first letter of its name. */
  emoji?: string;
}

/** Stands for the knowledge base that the window shows, wherever an owner is expected. */
export const CURRENT_KNOWLEDGE_BASE = "CURRENT_KNOWLEDGE_BASE";
export const BROWSER_OWNER = "browser";
export const NO_KNOWLEDGE_BASE = "null";
/**
 * While nobody is signed in to a backend there is one user. The database of the account's settings is named after the id. It
 * must not begin with "local": such names belong to knowledge bases with folders of their own.
 */
export const LOCAL_USER_ID = "me";

export const LOCAL_KNOWLEDGE_BASE_PREFIX = "local-";
export const PUBLISHED_KNOWLEDGE_BASE_PREFIX = "published_knowledge_base_";
export const ARTICLE_KNOWLEDGE_BASE_PREFIX = "a/";
export const SHARED_ARTICLE_PREVIEW_PREFIX = "a/shared_article_study_preview_";

/** From the random part of a local knowledge base's id to the whole id, and back. */
export const addKnowledgeBaseIdPrefix = (id: string): string => LOCAL_KNOWLEDGE_BASE_PREFIX + id;
export const stripKnowledgeBaseIdPrefix = (id: string): string => id.slice(LOCAL_KNOWLEDGE_BASE_PREFIX.length);
