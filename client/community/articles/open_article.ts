import "#client/model/portals/outline_text.ts";
import { ArticleCardCollection, openArticle } from "#client/cards/article_cards.ts";
import { openedSharedNotes } from "#client/editor/references/open_note.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import {
  createInMemorySettingsStores,
  unloadInMemoryKnowledgeBase,
} from "#client/storage/documents/in_memory_knowledge_base.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import {
  type Article,
  fetchArticle,
  findArticleIn,
  type SharedArticle,
  titleOf,
} from "../requests/article_requests.ts";
import { type LinesToTake, linesToTake } from "./article_lines.ts";

export interface LoadedArticle {
  id: string;
  article: Article;
  title: string;
  localPseudoKnowledgeBaseId: string;
  articleVersion: { _id: string; rootZibId: string };
  rootZib: ZibObject;
  /** Once nobody reads it any more. */
  close(): void;
}

/** By knowledge base. An article is also read while it is saved: its notes go with the last of those who have it open. */
const opened = new Map<string, OpenedNotes>();

interface OpenedNotes {
  readers: number;
  loading: Promise<void>;
}

function hold(knowledgeBaseId: string, notes: OpenedNotes): () => void {
  notes.readers++;
  return () => {
    if (--notes.readers > 0) return;
    opened.delete(knowledgeBaseId);
    openedSharedNotes.delete(knowledgeBaseId);
    unloadInMemoryKnowledgeBase(knowledgeBaseId);
  };
}

interface ArticleToLoad {
  articleId: string;
  /** What the server has drawn the page with. */
  pageData?: unknown;
}

/** What somebody has shared, in memory only, and apart from the user's notes. */
export async function loadArticle({ articleId, pageData }: ArticleToLoad): Promise<LoadedArticle> {
  const found = findArticleIn(pageData, articleId) ?? (await fetchArticle(articleId));
  if (!found) throw new Error(translate("Failed to load this shared article."));
  const { article, articleVersion } = found;
  const knowledgeBaseId = ARTICLE_KNOWLEDGE_BASE_PREFIX + articleVersion._id;
  const notes = opened.get(knowledgeBaseId) ?? { readers: 0, loading: openNotes(knowledgeBaseId, articleVersion) };
  opened.set(knowledgeBaseId, notes);
  openedSharedNotes.add(knowledgeBaseId);
  const close = hold(knowledgeBaseId, notes);
  try {
    await notes.loading;
  } catch (error) {
    close();
    throw error;
  }
  return {
    id: article._id,
    article,
    title: titleOf(article) || translate("Untitled document"),
    localPseudoKnowledgeBaseId: knowledgeBaseId,
    articleVersion,
    rootZib: getZibCollection(knowledgeBaseId).findOne(articleVersion.rootZibId)!,
    close,
  };
}

async function openNotes(knowledgeBaseId: string, version: SharedArticle["articleVersion"]): Promise<void> {
  createInMemorySettingsStores(knowledgeBaseId);
  await new ArticleCardCollection(version).loadCards(openArticle(version));
}

/** What an article says, read while it is open. */
export interface ArticleContent {
  /** Markdown, from which summaries and questions are made. */
  text: string;
  /** For the notes of whoever saves it. */
  taken: LinesToTake;
}

export async function contentOfArticle({ rootZib }: Pick<LoadedArticle, "rootZib">): Promise<ArticleContent> {
  const { owner } = rootZib;
  const notes = opened.get(owner);
  if (!notes) throw new Error("The article is closed");
  // Half of it would pass for a new version.
  const release = hold(owner, notes);
  try {
    const below = (await rootZib.childrenZibAsync()).filter((zib) => !zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
    const taken = await linesToTake(owner, below, { keepsLinks: true });
    const options = { kessaroMarkdownFlavor: true, withCollapsed: true, indentsBreaks: true } as const;
    const texts: string[] = [];
    // The title stands above the text.
    await inSlices(below.length > 0 ? below : [rootZib], async (zib) => {
      texts.push(zib.portalContext(rootZib._id).buildCopyMarkdown(options).text);
    });
    return { text: texts.join("\n"), taken };
  } finally {
    release();
  }
}
