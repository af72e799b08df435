import { z } from "zod";
import type { ArticleVersion } from "#client/cards/article_cards.ts";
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
  /** With which it is shared, too. */
  groupIds: z.array(z.string()).catch([]),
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

/** Takes it out of what everybody can find. For staff. */
export async function unlistArticle({ _id: id, owner }: Article): Promise<void> {
  await callServerApi("/admin/articles/unlist", { method: "POST", data: { id, owner } });
}

/** What a person lets everybody find. `onlyParents` leaves out what belongs to another one. */
export async function fetchPublicArticlesOf(ownerId: string, { onlyParents = false } = {}): Promise<Article[]> {
  const query = new URLSearchParams({ onlyParents: String(onlyParents) });
  const path = `/api/platform/public/articles/owner/${idInPath(ownerId)}?${query}`;
  return (await callServerApi(path, { schema: listed })).articles;
}

const group = z.looseObject({ _id: z.string(), name: z.string() });

export const fetchGroup = (groupId: string): Promise<z.infer<typeof group>> =>
  callServerApi(`/api/platform/groups/${idInPath(groupId)}/get`, { method: "POST", schema: group });

/** The article as which a document of the account is shared. */
export async function findArticleOf(zibId: string, ownerId: string): Promise<Article | undefined> {
  const [all, unlisted] = await Promise.all([
    fetchPublicArticlesOf(ownerId),
    callServerApi(`${ARTICLES}/published-unlisted`, { method: "POST", data: {}, schema: listed }),
  ]);
  return [...all, ...unlisted.articles].find((each) => each.zibId === zibId);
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
  return sharedArticleOf(await callServerApi(path, { schema: publicArticle }));
}

/** In what the server has drawn the page with, when it is that of this article. */
export function findArticleIn(data: unknown, articleId: string): SharedArticle | undefined {
  const given = publicArticle.safeParse(data).data;
  return given?.article._id === articleId ? sharedArticleOf(given) : undefined;
}

function sharedArticleOf({ article, articleVersion }: z.infer<typeof publicArticle>): SharedArticle | undefined {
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
