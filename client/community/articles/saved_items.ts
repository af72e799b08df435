import {
  learnPdfPageResetGeneratedContent,
  learnPdfPageSetGeneratedContent,
} from "#client/learning/state/source_state.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { studyFolder } from "../study_decks/study_folder.ts";
import { loadArticle, markdownOfArticle } from "./open_article.ts";
import { getSharedLearningOutline, sectionsToLearn } from "./shared_outline.ts";

const { SavedSharedArticleStudy, SavedSharedLearningOutline } = BuiltInPowerupCode;
const { KEY, SHARED_ARTICLE_SOURCE_TEXT, SRC_ZIB_ID } = ZibFieldKeys;

type SavedKind = typeof SavedSharedArticleStudy | typeof SavedSharedLearningOutline;
const idSlots = {
  [SavedSharedArticleStudy]: PowerupSlotCodes.SavedSharedArticleStudy.ArticleId,
  [SavedSharedLearningOutline]: PowerupSlotCodes.SavedSharedLearningOutline.OutlineId,
} as const;
const titleSlots = {
  [SavedSharedArticleStudy]: PowerupSlotCodes.SavedSharedArticleStudy.ArticleTitle,
  [SavedSharedLearningOutline]: PowerupSlotCodes.SavedSharedLearningOutline.OutlineTitle,
} as const;

/** Takes what somebody has shared into the notes, as a source to learn from, and shows it. */
export async function saveSharedItemToNotes(item: { type: string; id: string }, folder?: ZibObject): Promise<void> {
  const saved = item.type === "article" ? await saveArticle(item.id, folder) : await saveOutline(item.id, folder);
  await saved.zoomIntoZib();
}

async function saveArticle(articleId: string, folder?: ZibObject): Promise<ZibObject> {
  const loaded = await loadArticle({ articleId });
  try {
    const text = await markdownOfArticle(loaded);
    const { isNew, zib } = await ensureSaved(SavedSharedArticleStudy, { id: articleId, title: loaded.title }, folder);
    const before = zib[SHARED_ARTICLE_SOURCE_TEXT];
    // What was made of an older text no longer fits it. First: by the stored text one sees that it is still to do.
    if (!isNew && before?.trim() && withoutLineEnds(before) !== withoutLineEnds(text)) {
      await learnPdfPageResetGeneratedContent(zib._id);
    }
    await zib.update({ [SHARED_ARTICLE_SOURCE_TEXT]: text, [SRC_ZIB_ID]: `article:${articleId}` });
    await waitUntilFinishedAllWriteGuarantees("saveArticle");
    return zib;
  } finally {
    loaded.close();
  }
}

const withoutLineEnds = (text: string) => text.replace(/\s+$/gm, "");

async function saveOutline(outlineId: string, folder?: ZibObject): Promise<ZibObject> {
  const outline = await getSharedLearningOutline(outlineId);
  const { isNew, zib } = await ensureSaved(SavedSharedLearningOutline, { id: outlineId, title: outline.title }, folder);
  await waitUntilFinishedAllWriteGuarantees("saveOutline");
  if (isNew) {
    const { totalWordCount } = outline;
    // All of it: the text itself stayed with whoever has shared it.
    const plan = { generatedAt: currentTimeMs(), totalWordCount, consumedWordCount: totalWordCount };
    await learnPdfPageSetGeneratedContent(zib._id, { sections: sectionsToLearn(outline), plan, replacesOld: true });
  }
  return zib;
}

/** One note for each thing. Its name and its place are the user's own as soon as they have changed them. */
function ensureSaved(kind: SavedKind, { id, title }: { id: string; title: string }, folder?: ZibObject) {
  const owner = currentKnowledgeBaseId();
  return withLock(`savedItem:${owner}:${id}`, async () => {
    const known = await findSaved(owner, kind, id);
    const place = folder ?? (known ? undefined : await studyFolder());
    return writeGuarantee("saveSharedItem", async () => {
      const name = title.trim() || translate("Untitled document");
      const zib = known ?? (await createDocument(owner, { folder: place, fields: { [KEY]: [name] } }));
      const isStillNamed = known?.getPowerupProperty(kind, titleSlots[kind]) === known?.getKeyAsString();
      if (known && isStillNamed) await zib.update({ [KEY]: [name] });
      await zib.addPowerupByCode(kind);
      await zib.setPowerupPropertyAsEnum(kind, idSlots[kind], id);
      await zib.setPowerupPropertyAsEnum(kind, titleSlots[kind], name);
      if (known && place && known.parent !== place._id) await zib.setParent(place);
      return { zib, isNew: !known };
    });
  });
}

async function findSaved(owner: string, kind: SavedKind, id: string): Promise<ZibObject | undefined> {
  const ids = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(kind);
  const saved = await getZibCollection(owner).findManyAsync(ids);
  return saved.find((zib) => zib.getPowerupProperty(kind, idSlots[kind]) === id);
}
