import { z } from "zod";
import type { ArticleVersion } from "#client/cards/articles/article_cards.ts";
import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";
import { notesOfArticle } from "../articles/published_notes.ts";

/** Who can find an article: everybody, or those who have its address. */
export const PublishingLevel = { PUBLIC: "PUBLIC", UNLISTED: "UNLISTED" } as const;
export type PublishingLevel = (typeof PublishingLevel)[keyof typeof PublishingLevel];

const article = z.looseObject({
  _id: z.string(),
  title: z.unknown().optional(),
  owner: z.string().nullish(),
  zibId: z.string().nullish(),
  publishingLevel: z.enum(PublishingLevel).catch(PublishingLevel.UNLISTED),
});
export type Article = z.infer<typeof article>;

const listed = z.looseObject({ articles: z.array(article).catch([]) });
const ARTICLES = "/api/platform/articles";

interface NewArticle {
  zibId: string;
  title: string;
  publishingLevel: PublishingLevel;
  institutionId?: string;
  zib: readonly object[];
}

/** Answers the id of the article, which stays the same for the same document. */
export async function publishVersion(data: NewArticle): Promise<string> {
  const schema = z.looseObject({ articleId: z.string() });
  return (await callServerApi(`${ARTICLES}/publish`, { method: "POST", data, schema })).articleId;
}

/** False when the backend keeps it. */
export async function unpublishArticle(articleId: string, zibId: string): Promise<boolean> {
  const schema = z.looseObject({ unpublished: z.boolean() });
  const path = `${ARTICLES}/${idInPath(articleId)}/unpublish`;
  return (await callServerApi(path, { method: "POST", data: { zibId }, schema })).unpublished;
}

export async function reportArticle(articleId: string, reason: string): Promise<void> {
  await callServerApi(`${ARTICLES}/${idInPath(articleId)}/report`, { method: "POST", data: { reason } });
}

/** The article as which a document of the account is shared. */
export async function findArticleOf(zibId: string, ownerId: string): Promise<Article | undefined> {
  const owned = new URLSearchParams({ onlyParents: "false" });
  const lists = await Promise.all([
    callServerApi(`/api/platform/public/articles/owner/${idInPath(ownerId)}?${owned}`, { schema: listed }),
    callServerApi(`${ARTICLES}/published-unlisted`, { method: "POST", data: {}, schema: listed }),
  ]);
  return lists.flatMap(({ articles }) => articles).find((each) => each.zibId === zibId);
}

const publicArticle = z.looseObject({
  article,
  articleVersion: z.looseObject({ _id: z.string(), rootZibId: z.string(), zib: z.unknown().optional() }),
});

export interface SharedArticle {
  article: Article;
  articleVersion: ArticleVersion;
}

/** Nothing when its notes are not sound. */
export async function fetchArticle(articleId: string): Promise<SharedArticle | undefined> {
  const path = `/api/platform/public/articles/${idInPath(articleId)}`;
  const { article, articleVersion } = await callServerApi(path, { schema: publicArticle });
  const { _id, rootZibId } = articleVersion;
  const zib = notesOfArticle(articleVersion);
  if (zib.length === 0) return undefined;
  return { article, articleVersion: { _id, articleId: article._id, title: titleOf(article), rootZibId, zib } };
}

/** Older articles have theirs as rich text. */
export function titleOf({ title }: Pick<Article, "title">): string {
  const parts = Array.isArray(title) ? title : [title];
  return parts
    .map((part) => (typeof part === "string" ? part : typeof part?.text === "string" ? part.text : ""))
    .join("")
    .trim();
}
