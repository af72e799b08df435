import type { ContentWish } from "#client/cards/needs.ts";
import type { LearningContentDraft } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type {
  CarriedBulletMastery,
  LearnPdfGeneration,
  LearnPdfSection,
  LearnPdfSourceClassification,
  LearnPdfState,
  LearnPdfUserState,
} from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withoutUndefined } from "#client/runtime/values/records.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getBulletMastery, withCarriedMastery } from "./topic_tree.ts";

/** The plan of a source, and what the person has done with the source as a whole. */

const { LEARN_PDF_CLASSIFICATION, LEARN_PDF_GENERATION, LEARN_PDF_STATE } = ZibFieldKeys;
type StateFields = Pick<
  ZibObject,
  typeof LEARN_PDF_STATE | typeof LEARN_PDF_GENERATION | typeof LEARN_PDF_CLASSIFICATION
>;

const userFields = [
  "lastTimeUpdatedMasteryTrackingForFlashcards",
  "contentFamiliarity",
  "lastOpenedSectionId",
  "askedToRateCommunityV2StudyDeck",
  "sharedLearningOutlineToClass",
  "sharedLearningOutlineClassId",
  "pendingSharedLearningOutlineClassId",
  "declinedSharedLearningOutlinePrompt",
  "studySyllabusAnyway",
  "openedQuestionPdfQuizTab",
  "carriedBulletMastery",
] as const satisfies (keyof LearnPdfUserState)[];

const generationFields = [
  "classification",
  "classificationSourceRevision",
  "generatedAt",
  "consumedWordCount",
  "totalWordCount",
  "chapters",
  "parts",
  "chapterProgress",
  "sourceDocumentLastGenerationState",
  "bypassAiCacheAfterRegeneration",
  "skipImportanceFilter",
  "outlineHadNoContent",
] as const satisfies (keyof LearnPdfGeneration)[];

/**
 * The plan has a record of its own. Where there is one it alone says what is in the plan: the person's record, written on
 * another device, may still name the sections of a plan that has lost.
 */
export function mergeLearnPdfState(zibId: string, fields: Partial<StateFields>): LearnPdfState | undefined {
  const state = fields[LEARN_PDF_STATE] as Partial<LearnPdfUserState> | null | undefined;
  const generation = fields[LEARN_PDF_GENERATION] as LearnPdfGeneration | null | undefined;
  const profile = fields[LEARN_PDF_CLASSIFICATION] as Partial<LearnPdfGeneration> | null | undefined;
  if (!state && !generation && !profile) return undefined;
  const plan = generation ?? (state as Partial<LearnPdfGeneration> | undefined);
  return {
    ...pick(state, userFields),
    ...pick(plan, generationFields),
    ...pick(profile, ["classification", "classificationSourceRevision"]),
    lastOpenedSectionId: state?.lastOpenedSectionId || undefined,
    zibId,
    sectionOrder: plan?.sectionOrder ?? [],
    updatedAt: Math.max(state?.updatedAt ?? 0, generation?.updatedAt ?? 0),
  };
}

export const hasGeneratedLearnPdfContent = (state: LearnPdfState | undefined): boolean =>
  !!state && (state.sectionOrder.length > 0 || !!state.generatedAt);

/**
 * Only what the plan lists exists: another device may have written into a section that was removed. Those of a chapter that is
 * left out are left out too.
 */
export function getLearnPdfSectionsInDocumentOrder(
  state: Pick<LearnPdfState, "sectionOrder" | "chapters"> | undefined,
  sections: ReadonlyMap<string, LearnPdfSection>,
): LearnPdfSection[] {
  const leftOut = new Set(state?.chapters?.flatMap((each) => (each.dontWantToLearn ? each.chapterIndex : [])));
  return (state?.sectionOrder ?? []).flatMap((id) => {
    const section = sections.get(id);
    if (!section) return [];
    return section.chapterIndex !== undefined && leftOut.has(section.chapterIndex)
      ? { ...section, dontWantToLearn: true }
      : section;
  });
}

/** Those of which somebody sees what there is to learn before they stand among the notes. */
const sourcesInMemory = new Map<string, ZibObject>();
export const addSourceInMemory = (source: ZibObject): void => void sourcesInMemory.set(source._id, source);

export const findLearningSource = async (zibId: string): Promise<ZibObject | undefined> =>
  sourcesInMemory.get(zibId) ?? getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);

export async function learnPdfPageGetState(zibId: string): Promise<LearnPdfState | undefined> {
  const source = await findLearningSource(zibId);
  return source && mergeLearnPdfState(zibId, source);
}

/** Runs while no other window changes anything of the source. Nothing when there is no such source. */
export async function changeLearningSource<T>(
  zibId: string,
  change: (draft: LearningContentDraft, state: LearnPdfState | undefined, source: ZibObject) => T,
): Promise<T | undefined> {
  const source = await findLearningSource(zibId);
  return source?.changeLearningContent((draft) => change(draft, mergeLearnPdfState(zibId, source), source));
}

export async function changeLearnPdfUserState(zibId: string, patch: Partial<LearnPdfUserState>): Promise<void> {
  await changeLearningSource(zibId, (draft, state, source) => writeUserState(draft, source, state, patch));
}

export const learnPdfPageSetContentFamiliarity = (zibId: string, contentFamiliarity: string) =>
  changeLearnPdfUserState(zibId, { contentFamiliarity });

export const learnPdfPageSetSharedLearningOutlineToClass = (zibId: string, isShared: true, classId: string) =>
  changeLearnPdfUserState(zibId, { sharedLearningOutlineToClass: isShared, sharedLearningOutlineClassId: classId });

/** `sourceRevision` is the state of the text before it was asked about. */
export async function learnPdfPageSetClassification(
  zibId: string,
  classification: LearnPdfSourceClassification,
  sourceRevision: string,
): Promise<void> {
  await changeLearningSource(zibId, ({ fields }) => {
    fields[LEARN_PDF_CLASSIFICATION] = { classification, classificationSourceRevision: sourceRevision };
  });
}

export interface GeneratedPlan {
  sections: readonly LearnPdfSection[];
  plan: Omit<LearnPdfGeneration, "sectionOrder" | "updatedAt">;
  /** It takes the place of the old one, whose quizzes go too. Else its sections come after those that are there. */
  replacesOld: boolean;
}

/** All of it at once: whoever is interrupted has the old plan or the new one. */
export async function learnPdfPageSetGeneratedContent(zibId: string, made: GeneratedPlan): Promise<void> {
  await changeLearningSource(zibId, (draft, state, source) => {
    const carried = made.replacesOld ? carryMastery(draft, state) : (state?.carriedBulletMastery ?? []);
    const isOld = new Set(made.replacesOld ? [] : state?.sectionOrder);
    if (made.replacesOld) draft.exams.clear();
    for (const id of draft.sections.keys()) if (!isOld.has(id)) draft.sections.delete(id);
    for (const section of made.sections) draft.sections.set(section.sectionId, withCarriedMastery(section, carried));
    // A later chapter may have come first.
    const chapterOf = (id: string) => draft.sections.get(id)?.chapterIndex ?? 0;
    const ids = [...isOld, ...made.sections.map(({ sectionId }) => sectionId)];
    writeGeneration(draft, made.replacesOld ? undefined : state, {
      ...made.plan,
      sectionOrder: ids.sort((one, other) => chapterOf(one) - chapterOf(other)),
    });
    writeUserState(draft, source, state, carried.length > 0 ? { carriedBulletMastery: carried } : {});
  });
}

/** What it says of itself. Sections and quizzes stay as they are. */
export async function changeLearnPdfGeneration(
  zibId: string,
  patch: Partial<Omit<LearnPdfGeneration, "sectionOrder" | "updatedAt">>,
): Promise<void> {
  await changeLearningSource(zibId, (draft, state) => writeGeneration(draft, state, patch));
}

/** Its sections count no more, and it gets no new ones. */
export async function leaveOutChapter(zibId: string, chapterIndex: number, isLeftOut: boolean): Promise<void> {
  await changeLearningSource(zibId, (draft, state) =>
    writeGeneration(draft, state, { chapters: chaptersWith(state, chapterIndex, isLeftOut) }),
  );
}

/** One that is wanted again in a chapter that is left out comes back alone. */
export async function leaveOutSection(zibId: string, sectionId: string, isLeftOut: boolean): Promise<void> {
  await changeLearningSource(zibId, (draft, state) => {
    const section = draft.sections.get(sectionId);
    if (!section) return;
    const { chapterIndex } = section;
    const chapter = state?.chapters?.find((each) => each.chapterIndex === chapterIndex);
    if (chapter?.dontWantToLearn && !isLeftOut) {
      for (const [id, other] of [...draft.sections]) {
        if (other.chapterIndex === chapterIndex) draft.sections.set(id, { ...other, dontWantToLearn: true });
      }
      writeGeneration(draft, state, { chapters: chaptersWith(state, chapter.chapterIndex, false) });
    }
    draft.sections.set(sectionId, { ...section, dontWantToLearn: isLeftOut });
  });
}

/** Whether a source, or a section of it, is left out once the wishes are written. */
export function isLeftOutWith(
  wishes: readonly ContentWish[],
  isNow: boolean,
  sourceId: string,
  sectionId?: string,
): boolean {
  const wish = wishes.findLast((each) => each.sourceId === sourceId && each.sectionId === sectionId);
  return wish ? wish.isLeftOut : isNow;
}

/** What was chosen while an exam was set up. */
export async function writeContentWishes(wishes: readonly ContentWish[]): Promise<void> {
  for (const { isLeftOut, sectionId, sourceId } of wishes) {
    if (sectionId) await leaveOutSection(sourceId, sectionId, isLeftOut);
    else {
      const source = await findLearningSource(sourceId);
      await source?.update({ [ZibFieldKeys.LEARN_PDF_SKIP_LEARNING]: isLeftOut }, { dontAddToUndoRedo: true });
    }
  }
}

const chaptersWith = (state: LearnPdfState | undefined, chapterIndex: number, dontWantToLearn: boolean) =>
  state?.chapters?.map((chapter) =>
    chapter.chapterIndex === chapterIndex ? { ...chapter, dontWantToLearn } : chapter,
  );

/** Takes the plan away with all its sections and quizzes. What was mastered is kept for the next one. */
export async function learnPdfPageResetGeneratedContent(
  zibId: string,
  options: Pick<LearnPdfGeneration, "bypassAiCacheAfterRegeneration" | "skipImportanceFilter"> = {},
): Promise<void> {
  await changeLearningSource(zibId, (draft, state, source) => {
    const carried = carryMastery(draft, state);
    if (carried.length > 0) writeUserState(draft, source, state, { carriedBulletMastery: carried });
    const kept = pick(state, [
      "sourceDocumentLastGenerationState",
      "bypassAiCacheAfterRegeneration",
      "skipImportanceFilter",
    ]);
    writeGeneration(draft, undefined, { ...kept, ...options, sectionOrder: [] });
    draft.sections.clear();
    draft.exams.clear();
  });
}

function carryMastery(draft: LearningContentDraft, state: LearnPdfState | undefined): CarriedBulletMastery[] {
  const own = getLearnPdfSectionsInDocumentOrder(state, draft.sections)
    .filter((section) => section.topicProgressTree)
    .flatMap(getBulletMastery);
  const keys = new Set(own.map(({ key }) => key));
  return [...own, ...(state?.carriedBulletMastery ?? []).filter(({ key }) => !keys.has(key))];
}

function writeUserState(
  draft: LearningContentDraft,
  source: ZibObject,
  state: LearnPdfState | undefined,
  patch: Partial<LearnPdfUserState>,
): void {
  draft.fields[LEARN_PDF_STATE] = withoutUndefined({
    ...pick(state, userFields),
    ...patch,
    zibId: source._id,
    sectionOrder: state?.sectionOrder ?? [],
    updatedAt: currentTimeMs(),
  });
  // Older records held the plan too, and would lose it here. One with its own record stays as it is: written again, it would
  // seem newer than the plan that another device has made meanwhile.
  const hasOwnRecord = !!source[LEARN_PDF_GENERATION] || !!draft.fields[LEARN_PDF_GENERATION];
  if (hasGeneratedLearnPdfContent(state) && !hasOwnRecord) writeGeneration(draft, state, {});
}

function writeGeneration(
  draft: LearningContentDraft,
  state: LearnPdfState | undefined,
  patch: Partial<LearnPdfGeneration>,
): void {
  draft.fields[LEARN_PDF_GENERATION] = withoutUndefined({
    ...pick(state, generationFields),
    sectionOrder: state?.sectionOrder ?? [],
    ...patch,
    updatedAt: currentTimeMs(),
  });
}

function pick<T extends object, K extends keyof T>(
  record: T | null | undefined,
  names: readonly K[],
): Partial<Pick<T, K>> {
  const entries = names.filter((name) => record?.[name] !== undefined).map((name) => [name, record![name]]);
  return Object.fromEntries(entries);
}
