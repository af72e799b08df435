import { goOnWithCopies } from "#client/cards/article_cards.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { learnPdfPageGetSectionsInOrder } from "#client/learning/plan/state/plan_sections.ts";
import {
  learnPdfPageResetGeneratedContent,
  learnPdfPageSetGeneratedContent,
} from "#client/learning/plan/state/source_state.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { showAfterWait } from "#client/ui/popups/after_wait.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { classSharing, type SharedItem } from "../needs.ts";
import { idOfSaved, type SavedKind, saveAsNote } from "../saved_note.ts";
import { isInStudyFolder } from "../study_decks/study_folder.ts";
import { copiesBySource, linkCopies } from "./article_lines.ts";
import { type ArticleContent, contentOfArticle, type LoadedArticle, loadArticle } from "./open_article.ts";
import { asNewSection, getSharedLearningOutline } from "./shared_outline.ts";

const { InteractiveLearnSectionLesson, SavedSharedArticleStudy, SavedSharedLearningOutline } = BuiltInPowerupCode;
const { HasHadLines } = PowerupSlotCodes.SavedSharedArticleStudy;
const { IS_NOT_SHOWN_IN_EDITOR, SHARED_ARTICLE_SOURCE_TEXT, SRC_ZIB_ID } = ZibFieldKeys;

type ArticleName = Pick<LoadedArticle, "id" | "title">;

/** Takes what somebody has shared into the notes, as a source to learn from, and shows it to who has waited for it. */
export async function saveSharedItemToNotes(item: SharedItem, folder?: ZibObject): Promise<void> {
  const { id, type } = item;
  const visit = pages().visit();
  const saved = type === "article" ? await loadAndSaveArticle(id, folder) : await saveOutline(id, folder);
  classSharing().noteStudy(item, { viewed: true, saved: true, interacted: false });
  await showAfterWait(visit, saved);
}

async function loadAndSaveArticle(articleId: string, folder?: ZibObject): Promise<ZibObject> {
  const loaded = await loadArticle({ articleId });
  try {
    return await saveArticle(loaded, await contentOfArticle(loaded), folder);
  } finally {
    loaded.close();
  }
}

/** `text` is what the article says now. Without `taken` the note keeps those that it has. */
export function saveArticle(
  { id, title }: ArticleName,
  { taken, text }: Pick<ArticleContent, "text"> & Partial<ArticleContent>,
  folder?: ZibObject,
): Promise<ZibObject> {
  return saveOnce(SavedSharedArticleStudy, id, folder, async (known, place) => {
    const before = known?.[SHARED_ARTICLE_SOURCE_TEXT];
    const isChanged = !!before?.trim() && !isSameText(before, text, title);
    // First: by the stored text one sees that it is still to do.
    if (known && isChanged) await followChangedText(known);
    const given = taken && !(known && (await hasHadLines(known))) ? taken : undefined;
    if (known && before === text && !given && !place) return known;
    const notes = getZibNotes(currentKnowledgeBaseId());
    await notes.findNamed(namesIn(given?.lines ?? []));
    // Nobody has done anything when the text alone follows its author.
    let copies: ReadonlyMap<string, ZibObject> = new Map();
    const saved = await writeGuarantee("saveArticle", { pauseUndoRedo: !taken }, async () => {
      const zib = await saveAsNote(SavedSharedArticleStudy, { id, title: nameOf(title), known, folder: place });
      await zib.update({ [SHARED_ARTICLE_SOURCE_TEXT]: text, [SRC_ZIB_ID]: `article:${id}` });
      if (given) {
        // With their cards. From then on they are the reader's own.
        const created = await createLines(notes, given.lines, { portalId: zib._id, parentId: zib._id });
        copies = copiesBySource(given, created);
        await linkCopies(given, copies);
        await zib.setPowerupPropertyAsEnum(SavedSharedArticleStudy, HasHadLines, "true");
      }
      return zib;
    });
    // All is saved by now.
    await goOnWithCopies(copies).catch((error) => captureException(error));
    return saved;
  });
}

/** Those that were saved by an earlier version don't say so. */
async function hasHadLines(saved: ZibObject): Promise<boolean> {
  if (saved.getPowerupProperty(SavedSharedArticleStudy, HasHadLines)) return true;
  const below = await saved.childrenZibAsync();
  return below.some((zib) => !zib[IS_NOT_SHOWN_IN_EDITOR] && !zib.isTaggedAsDocument());
}

/** A plan of the older text no longer fits. But nobody loses what they have learnt from it unasked. */
async function followChangedText(saved: ZibObject): Promise<void> {
  const { exams, sections } = await saved.getLearningContent();
  const isBegun = ({ interactiveTutorAnswers, progress }: LearnPdfSection) =>
    !!interactiveTutorAnswers || Object.values({ ...progress }).some(Boolean);
  const hasLesson = (await saved.childrenZibAsync()).some((zib) => zib.hasPowerup(InteractiveLearnSectionLesson));
  const name = saved.getKeyAsString();
  if (!hasLesson && exams.size === 0 && ![...sections.values()].some(isBegun)) {
    if (await hasHadLines(saved))
      toast.warning(translate("The author has changed “{{name}}”. Your notes keep the older text.", { name }));
    return learnPdfPageResetGeneratedContent(saved._id);
  }
  toast.warning(translate("The author has changed “{{name}}”. Your study plan is made of the older text.", { name }), {
    action: {
      label: translate("Reset Entire Study Plan"),
      run: async () =>
        (await import("#client/learning/plan_screens/panel/plan_actions.ts")).resetLearnPdfStudyPlan(saved),
    },
  });
}

/** Whoever has saved it gets its latest text. Nothing when it is not among the notes. */
export async function updateSavedArticle(article: ArticleName, text: string): Promise<ZibObject | undefined> {
  const saved = await findSaved(currentKnowledgeBaseId(), SavedSharedArticleStudy, article.id);
  return saved && saveArticle(article, { text });
}

/** Texts that were saved earlier begin with the title, and code had lost its spaces. */
const isSameText = (before: string, now: string, title: string): boolean =>
  [now, `- ${title}${now}`].map(withoutSpaces).includes(withoutSpaces(before));
const withoutSpaces = (text: string) => text.replace(/\s+/g, "");

async function saveOutline(outlineId: string, folder?: ZibObject): Promise<ZibObject> {
  const outline = await getSharedLearningOutline(outlineId);
  const { sections, title, totalWordCount } = outline;
  const saved = await saveOnce(SavedSharedLearningOutline, outlineId, folder, (known, place) =>
    saveAsNote(SavedSharedLearningOutline, { id: outlineId, title: nameOf(title), known, folder: place }),
  );
  if (!(await learnPdfPageGetSectionsInOrder(saved._id))?.length) {
    // All of it: the text itself stayed with whoever has shared it.
    const plan = { generatedAt: currentTimeMs(), totalWordCount, consumedWordCount: totalWordCount };
    await learnPdfPageSetGeneratedContent(saved._id, { sections: sections.map(asNewSection), plan, replacesOld: true });
  }
  return saved;
}

const nameOf = (title: string) => title.trim() || translate("Untitled document");

/** One note for each thing. `save` gets the one that is there, and the folder to which it goes, unless the user has chosen another. */
function saveOnce(
  kind: SavedKind,
  id: string,
  folder: ZibObject | undefined,
  save: (known: ZibObject | undefined, place: ZibObject | undefined) => Promise<ZibObject>,
): Promise<ZibObject> {
  const owner = currentKnowledgeBaseId();
  return withLock(`savedItem:${owner}:${id}`, async () => {
    const known = await findSaved(owner, kind, id);
    const saved = await save(known, known && !isInStudyFolder(known) ? undefined : folder);
    await waitUntilFinishedAllWriteGuarantees("saveOnce");
    return saved;
  });
}

async function findSaved(owner: string, kind: SavedKind, id: string): Promise<ZibObject | undefined> {
  const ids = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(kind);
  const saved = await getZibCollection(owner).findManyAsync(ids);
  return saved.find((zib) => idOfSaved(zib, kind) === id);
}
