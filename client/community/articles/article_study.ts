import { InMemoryCardCollection } from "#client/cards/article_cards.ts";
import { learnPdfPageGetSectionsInOrder } from "#client/learning/plan/state/plan_sections.ts";
import {
  addSourceInMemory,
  learnPdfPageGetState,
  learnPdfPageSetGeneratedContent,
} from "#client/learning/plan/state/source_state.ts";
import { newPracticeExamId } from "#client/learning/quizzes/exam/exam_operations.ts";
import { examStore } from "#client/learning/quizzes/exam/exam_store.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { createZibCollectionInMemory } from "#client/model/zib/zibs_in_memory.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { createInMemorySettingsStores } from "#client/storage/documents/in_memory_knowledge_base.ts";
import { SHARED_ARTICLE_PREVIEW_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { type ArticleContent, contentOfArticle, type LoadedArticle } from "./open_article.ts";
import { saveArticle, updateSavedArticle } from "./saved_items.ts";
import { asNewSection } from "./shared_outline.ts";

const { KEY, SHARED_ARTICLE_SOURCE_TEXT } = ZibFieldKeys;

/** A shared article as a source to learn from. */
export interface ArticleStudy extends ArticleContent {
  article: LoadedArticle;
  /** The saved article. Until somebody saves it, a stand-in that lives in memory only. */
  source: ZibObject;
  isSaved: boolean;
}

export async function prepareArticleStudy(article: LoadedArticle): Promise<ArticleStudy> {
  const content = await contentOfArticle(article);
  const saved = await updateSavedArticle(article, content.text);
  const source = saved ?? (await standInFor(article, content.text));
  return { article, ...content, source, isSaved: saved !== undefined };
}

/** By knowledge base. They stay as long as the window: making a plan takes a while. */
const standIns = new PromiseMap<string, ZibObject>();

function standInFor({ articleVersion, title }: LoadedArticle, text: string): Promise<ZibObject> {
  const knowledgeBaseId = SHARED_ARTICLE_PREVIEW_PREFIX + articleVersion._id;
  return standIns.getOrAsk(knowledgeBaseId, () => createStandIn(knowledgeBaseId, title, text));
}

async function createStandIn(knowledgeBaseId: string, title: string, text: string): Promise<ZibObject> {
  // The stores, the lines and the cards of this knowledge base have to be there before a document
  // is created in it.
  createInMemorySettingsStores(knowledgeBaseId);
  createZibCollectionInMemory(knowledgeBaseId);
  new InMemoryCardCollection(knowledgeBaseId);
  const fields = { [KEY]: [title], [SHARED_ARTICLE_SOURCE_TEXT]: text };
  const source = await createDocument(knowledgeBaseId, { fields });
  await source.addPowerupByCode(BuiltInPowerupCode.SavedSharedArticleStudy);
  addSourceInMemory(source);
  return source;
}

/** Into the notes, with the plan that was made before. */
export async function saveStudy(study: ArticleStudy, folder?: ZibObject) {
  const { article, isSaved, source } = study;
  // It stays where the user has put it.
  const saved = await saveArticle(article, study, isSaved ? undefined : folder);
  // The source already was the saved document, so there is nothing to copy from.
  if (isSaved) return saved;
  const sections = await learnPdfPageGetSectionsInOrder(source._id);
  if (sections?.length && !(await learnPdfPageGetSectionsInOrder(saved._id))?.length) {
    const { generatedAt, totalWordCount, consumedWordCount } = (await learnPdfPageGetState(source._id))!;
    const plan = { generatedAt, totalWordCount, consumedWordCount };
    await learnPdfPageSetGeneratedContent(saved._id, {
      sections: sections.map(asNewSection),
      plan,
      replacesOld: false,
    });
    // Whoever has looked at questions is asked these.
    for (const exam of Object.values(await examStore.readAll(source._id)))
      if (exam.generationStatus === "completed")
        await examStore.add(newPracticeExamId(), { ...exam, learnPdfZibId: saved._id });
  }
  return saved;
}
