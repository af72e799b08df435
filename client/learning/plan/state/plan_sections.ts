/*
 * Reads the sections of a learning plan and changes them: progress, flashcards, topics that are
 * skipped or read, and answers of the tutor. Every change goes through `changeSection`, which
 * replaces a section by a changed copy. Ids such as "all" and "all2" stand for several sections at
 * once. Such a section is put together on demand, and its answers are kept in a real one.
 */
import { PersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import {
  type InteractiveTutorAnswer,
  type LearnPdfChapter,
  type LearnPdfSection,
  type LearnPdfSectionProgress,
  notBegun,
  type SkippedTopicRecord,
  type TopicProgressNode,
} from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import {
  changeLearningSource,
  findLearningSource,
  getLearnPdfSectionsInDocumentOrder,
  mergeLearnPdfState,
} from "./source_state.ts";
import { changeTopics, isUnderPath, topicTreeOf } from "./topic_tree.ts";

/** Sections as they are stored. Nothing of a source that has no plan. */
export async function learnPdfPageGetSectionsInOrder(zibId: string): Promise<LearnPdfSection[] | undefined> {
  const source = await findLearningSource(zibId);
  const state = source && mergeLearnPdfState(zibId, source);
  return state && getLearnPdfSectionsInDocumentOrder(state, (await source.getLearningContent()).sections);
}

export async function learnPdfPageGetSectionById(
  zibId: string,
  sectionId: string,
): Promise<LearnPdfSection | undefined> {
  return (await learnPdfPageGetSectionsInOrder(zibId))?.find((section) => section.sectionId === sectionId);
}

/**
 * The one way to change a section. `change` sees it as it is now in all windows, and answers it changed. It runs without a
 * pause: what takes time, such as a call of AI, comes before. A section that is gone meanwhile stays gone.
 */
export async function changeSection(
  zibId: string,
  sectionId: string,
  change: (section: LearnPdfSection) => LearnPdfSection,
): Promise<LearnPdfSection | undefined> {
  return changeLearningSource(zibId, ({ sections }, state) => {
    // A section has to be in the current order too. One that is only left in the map counts as
    // gone.
    const section = state?.sectionOrder.includes(sectionId) ? sections.get(sectionId) : undefined;
    if (!section) {
      const stored = [...sections.values()];
      PersistedLogs.addInMemoryLog("learn_pdf_ai", "section_update.missing_section", {
        zibId,
        sectionId,
        generatedAt: state?.generatedAt,
        storedSectionCount: stored.length,
        storedSectionGeneratedAts: [...new Set(stored.map(({ generatedAt }) => generatedAt))],
      });
      // Callers learn from `undefined` that nothing was changed.
      return undefined;
    }
    const changed = change(section);
    sections.set(sectionId, changed);
    return changed;
  });
}

/**
 * Merges into the progress as it is at that moment, so flags set elsewhere stay.
 */
const setProgress = (zibId: string, sectionId: string, progress: Partial<LearnPdfSectionProgress>) =>
  changeSection(zibId, sectionId, (section) => ({ ...section, progress: { ...section.progress, ...progress } }));

export const learnPdfPageSetSectionDidOpenRead = (zibId: string, sectionId: string) =>
  setProgress(zibId, sectionId, { didOpenRead: true });
/** By its lesson. There is nothing left to read then. */
export const learnPdfPageSetSectionHasLearned = (zibId: string, sectionId: string) =>
  setProgress(zibId, sectionId, { hasLearned: true, didOpenRead: true });
export const learnPdfPageSetSectionDidQuiz = (zibId: string, sectionId: string) =>
  setProgress(zibId, sectionId, { didQuiz: true });

/**
 * The deck and its flag are set in one change, so neither is stored without the other.
 * `didFlashcards` stays true when the deck's id is cleared later.
 */
export const learnPdfPageSetSectionDidFlashcards = (zibId: string, sectionId: string, flashcardsDocZibId: string) =>
  changeSection(zibId, sectionId, (section) => ({
    ...section,
    flashcardsDocZibId,
    progress: { ...section.progress, didFlashcards: true },
  }));

/** Cards can then be made for it again. */
export const learnPdfPageClearSectionFlashcardsDocZibId = (zibId: string, sectionId: string) =>
  changeSection(zibId, sectionId, ({ flashcardsDocZibId: _deck, ...section }) => section);

type SkippedIn = SkippedTopicRecord["source"];

/** Those of these paths, and no others, are left out from now on. */
export const learnPdfPageSetSectionSkippedTopics = (
  zibId: string,
  sectionId: string,
  paths: readonly string[],
  skippedIn: SkippedIn,
) => changeSkipped(zibId, sectionId, skippedIn, (_, path) => paths.includes(path));

/** Some more. */
export const skipTopics = (zibId: string, sectionId: string, paths: readonly string[], skippedIn: SkippedIn) =>
  changeSkipped(zibId, sectionId, skippedIn, ({ skipped }, path) => skipped || paths.includes(path));

/**
 * Matches this one path exactly; topics below it stay as they are. "sheet" is never stored by this
 * call, since it can't make a topic skipped that wasn't.
 */
export const bringTopicBack = (zibId: string, sectionId: string, topicPath: string) =>
  changeSkipped(zibId, sectionId, "sheet", ({ skipped }, path) => skipped && path !== topicPath);

/**
 * Asks `isSkipped` about each topic that `changeTopics` visits. The answer is the new state, not a
 * difference: `false` brings a skipped topic back.
 */
function changeSkipped(
  zibId: string,
  sectionId: string,
  source: SkippedIn,
  isSkipped: (topic: TopicProgressNode, path: string) => boolean,
) {
  // Taken once, so that all topics skipped by one call share the same time.
  const skippedAs = { source, createdAt: currentTimeMs() };
  return changeSection(zibId, sectionId, (section) => ({
    ...section,
    topicProgressTree: changeTopics(topicTreeOf(section), (topic, path) => {
      const skipped = isSkipped(topic, path);
      // A topic that was skipped before keeps its first `skippedAs`, with the time and place of
      // that.
      if (skipped === topic.skipped) return topic;
      // Taken off first, so that a topic brought back has no `skippedAs` left over.
      const { skippedAs: _before, ...others } = topic;
      return { ...others, skipped, ...(skipped && { skippedAs }) };
    }),
  }));
}

/**
 * Here `isUnderPath` decides, whereas skipping compares whole paths.
 */
export const markTopicsRead = (zibId: string, sectionId: string, paths: readonly string[]) =>
  changeSection(zibId, sectionId, (section) => ({
    ...section,
    topicProgressTree: changeTopics(topicTreeOf(section), (topic, path) =>
      isUnderPath(path, new Set(paths)) ? { ...topic, didRead: true } : topic,
    ),
  }));

/** A summary of some topics only has a key of its own for its answers. It begins with the section's id. */
const FOCUS_MARK = ":focused:";
/**
 * "all2:focused:x" gives "all2"; a key without the mark is the section's id itself.
 */
const sectionOfAnswerKey = (answerKey: string) => answerKey.split(FOCUS_MARK)[0]!;

/**
 * Stores one answer per question under each key: asking the same question again replaces the
 * earlier answer. The section is the one named in the key, or a keeper if the key is for a whole
 * scope.
 */
export async function learnPdfPageStoreSectionInteractiveTutorAnswer(
  zibId: string,
  answerKey: string,
  answer: Omit<InteractiveTutorAnswer, "updatedAt">,
) {
  const sectionId = sectionOfAnswerKey(answerKey);
  // Found before the change begins, because looking for it takes time and `change` must not wait.
  const keeper = isWholeScopeSectionId(sectionId) ? await keeperOfWholeScope(zibId, sectionId) : sectionId;
  return changeSection(zibId, keeper, (section) => {
    const all = section.interactiveTutorAnswers ?? {};
    const answers = { ...all[answerKey], [answer.question]: { ...answer, updatedAt: currentTimeMs() } };
    return { ...section, interactiveTutorAnswers: { ...all, [answerKey]: answers } };
  });
}

/** Answers on several sections together lie with one of them: the one that has some, else the first. */
async function keeperOfWholeScope(zibId: string, wholeId: string): Promise<string> {
  // The search for answers covers all sections, even those left out by now, so that later answers
  // join the earlier ones. Only the fallback heeds what the user wants.
  const sections = (await learnPdfPageGetSectionsInOrder(zibId)) ?? [];
  const keeper =
    sections.find((section) => answersOfWholeScope(wholeId, [section])) ?? sectionsOfWholeScope(wholeId, sections)[0];
  // Without a keeper the id of the whole is passed on. No section is stored under it, so
  // `changeSection` logs that and changes nothing.
  return keeper?.sectionId ?? wholeId;
}

/**
 * Collects the answers for a whole scope from whichever sections hold them, those for focused
 * summaries included. `undefined` rather than an empty object when there are none, which
 * `keeperOfWholeScope` relies on.
 */
function answersOfWholeScope(
  wholeId: string,
  sections: readonly LearnPdfSection[],
): LearnPdfSection["interactiveTutorAnswers"] {
  const entries = sections
    .flatMap(({ interactiveTutorAnswers = {} }) => Object.entries(interactiveTutorAnswers))
    .filter(([answerKey]) => sectionOfAnswerKey(answerKey) === wholeId);
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

/** The outline of the whole source. */
export const buildLearnPdfFilteredOutlineFromSections = (sections: readonly LearnPdfSection[]): string =>
  sections
    .map(({ outlineText }) => outlineText.join("\n").trim())
    .filter((text) => text)
    .join("\n\n");

/** Without what the user leaves out, unless that is everything. */
export function wantedSections<T extends Pick<LearnPdfSection, "dontWantToLearn">>(
  sections: readonly T[],
): readonly T[] {
  const wanted = sections.filter(({ dontWantToLearn }) => !dontWantToLearn);
  return wanted.length > 0 ? wanted : sections;
}

/** Sections that stand for all of a source ("all"), or for one of its chapters ("all2"). They are stored nowhere. */
export const isWholeScopeSectionId = (sectionId: string): boolean => /^all\d*$/.test(sectionId);

/**
 * Unlike `wantedSections`, this may be empty: there is no falling back to sections that are left
 * out.
 */
export function sectionsOfWholeScope(wholeId: string, sections: readonly LearnPdfSection[]): LearnPdfSection[] {
  const chapterIndex = chapterOfWholeScope(wholeId);
  return sections.filter(
    (section) => !section.dontWantToLearn && (chapterIndex === undefined || section.chapterIndex === chapterIndex),
  );
}

/**
 * "all2" gives 2 and "all0" gives 0, so callers compare with `undefined` instead of testing for
 * truth.
 */
const chapterOfWholeScope = (wholeId: string) => (wholeId === "all" ? undefined : Number(wholeId.slice("all".length)));

/**
 * Joins the wanted sections into one that can be used like a stored one. `undefined` for an
 * ordinary id, or when nothing in the scope is wanted.
 */
export function buildWholeScopeSection(
  sectionId: string,
  sections: readonly LearnPdfSection[],
  chapters: readonly LearnPdfChapter[],
): LearnPdfSection | undefined {
  if (!isWholeScopeSectionId(sectionId)) return undefined;
  const chapterIndex = chapterOfWholeScope(sectionId);
  const wanted = sectionsOfWholeScope(sectionId, sections);
  if (wanted.length === 0) return undefined;
  const chapter = chapters.find((each) => each.chapterIndex === chapterIndex);
  const titleOfChapter = chapter?.displayTitle ?? chapter?.title ?? translate("Whole chapter");
  // Pages shared by sections appear once: [3, 4] and [4, 5] give [3, 4, 5]. Progress is always
  // `notBegun`, while answers are sought in all sections, since their keeper may have been left
  // out since.
  return {
    sectionId,
    title: chapterIndex === undefined ? translate("Whole lecture") : titleOfChapter,
    includedH1Sections: [],
    outlineText: wanted.flatMap(({ outlineText }) => outlineText),
    outlineTextWithPages: wanted.flatMap((section) => section.outlineTextWithPages ?? section.outlineText),
    headers: wanted.flatMap(({ headers }) => headers),
    keyTopics: wanted.flatMap(({ keyTopics }) => keyTopics ?? []),
    pageNumbers: [...new Set(wanted.flatMap(({ pageNumbers }) => pageNumbers ?? []))].sort((a, b) => a - b),
    progress: notBegun,
    interactiveTutorAnswers: answersOfWholeScope(sectionId, sections),
  };
}
