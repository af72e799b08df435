import { pasteInsertText } from "#client/editor/outline/pasting/paste_into_zib.ts";
import {
  learnPdfPageResetGeneratedContent,
  learnPdfPageSetGeneratedContent,
} from "#client/learning/plan/state/source_state.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { classSharing, type SharedItem } from "../needs.ts";
import { idOfSaved, type SavedKind, saveAsNote } from "../saved_note.ts";
import { type LoadedArticle, loadArticle, markdownOfArticle, withoutTitleLine } from "./open_article.ts";
import { asNewSection, getSharedLearningOutline } from "./shared_outline.ts";

const { SavedSharedArticleStudy, SavedSharedLearningOutline } = BuiltInPowerupCode;
const { SHARED_ARTICLE_SOURCE_TEXT, SRC_ZIB_ID } = ZibFieldKeys;

type ArticleName = Pick<LoadedArticle, "id" | "title">;

/** Takes what somebody has shared into the notes, as a source to learn from, and shows it to who has waited for it. */
export async function saveSharedItemToNotes(item: SharedItem, folder?: ZibObject): Promise<void> {
  const { id, type } = item;
  const visit = pages().visit();
  const saved = type === "article" ? await loadAndSaveArticle(id, folder) : await saveOutline(id, folder);
  classSharing().noteStudy(item, { viewed: true, saved: true, interacted: false });
  if (pages().visit() === visit) await saved.zoomIntoZib();
}

async function loadAndSaveArticle(articleId: string, folder?: ZibObject): Promise<ZibObject> {
  const loaded = await loadArticle({ articleId });
  try {
    return await saveArticle(loaded, await markdownOfArticle(loaded), folder);
  } finally {
    loaded.close();
  }
}

/** `text` is what the article says now. */
export async function saveArticle({ id, title }: ArticleName, text: string, folder?: ZibObject): Promise<ZibObject> {
  const { isNew, zib } = await ensureSaved(SavedSharedArticleStudy, { id, title }, folder);
  const before = zib[SHARED_ARTICLE_SOURCE_TEXT];
  // What was made of an older text no longer fits it. First: by the stored text one sees that it is still to do.
  if (before?.trim() && !isSameText(before, text)) await learnPdfPageResetGeneratedContent(zib._id);
  // With their cards. From then on they are the reader's own.
  if (isNew) await pasteInsertText(text, zib);
  await zib.update({ [SHARED_ARTICLE_SOURCE_TEXT]: text, [SRC_ZIB_ID]: `article:${id}` });
  await waitUntilFinishedAllWriteGuarantees("saveArticle");
  return zib;
}

/** Whoever has saved it gets its latest text. Nothing when it is not among the notes. */
export async function updateSavedArticle(article: ArticleName, text: string): Promise<ZibObject | undefined> {
  const saved = await findSaved(currentKnowledgeBaseId(), SavedSharedArticleStudy, article.id);
  if (!saved || saved[SHARED_ARTICLE_SOURCE_TEXT] === text) return saved;
  return saveArticle(article, text);
}

/** Texts that were saved earlier begin with the title. */
const isSameText = (before: string, now: string): boolean =>
  [before, withoutTitleLine(before)].map(withoutLineEnds).includes(withoutLineEnds(now));
const withoutLineEnds = (text: string) => text.replace(/\s+$/gm, "");

async function saveOutline(outlineId: string, folder?: ZibObject): Promise<ZibObject> {
  const outline = await getSharedLearningOutline(outlineId);
  const { isNew, zib } = await ensureSaved(SavedSharedLearningOutline, { id: outlineId, title: outline.title }, folder);
  await waitUntilFinishedAllWriteGuarantees("saveOutline");
  if (isNew) {
    const { totalWordCount } = outline;
    // All of it: the text itself stayed with whoever has shared it.
    const plan = { generatedAt: currentTimeMs(), totalWordCount, consumedWordCount: totalWordCount };
    await learnPdfPageSetGeneratedContent(zib._id, {
      sections: outline.sections.map(asNewSection),
      plan,
      replacesOld: true,
    });
  }
  return zib;
}

/** One note for each thing. */
function ensureSaved(kind: SavedKind, { id, title }: ArticleName, folder?: ZibObject) {
  const owner = currentKnowledgeBaseId();
  return withLock(`savedItem:${owner}:${id}`, async () => {
    const known = await findSaved(owner, kind, id);
    const name = title.trim() || translate("Untitled document");
    return { zib: await saveAsNote(kind, { id, title: name, known, folder }), isNew: !known };
  });
}

async function findSaved(owner: string, kind: SavedKind, id: string): Promise<ZibObject | undefined> {
  const ids = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(kind);
  const saved = await getZibCollection(owner).findManyAsync(ids);
  return saved.find((zib) => idOfSaved(zib, kind) === id);
}
