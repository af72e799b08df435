import { Cards } from "#client/cards/card/card_collection.ts";
import { overrideSetRepetitionHistory } from "#client/cards/card/card_history.ts";
import { withAnswersOf } from "#client/cards/card/unheard_answers.ts";
import { withUnheardLearning } from "#client/model/payloads/learned_elsewhere.ts";
import { recordIn } from "#client/model/payloads/learning_content.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { LearnPdfGeneration } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import type { ImportedCard } from "../writing/import_writer.ts";

/* A backup may come from another computer on which the same notes were practised and learnt from. Nothing that is here is taken away. */

const {
  INTERACTIVE_LEARN_LESSON_PROGRESS: PROGRESS,
  LEARN_PDF_CLASSIFICATION: CLASSIFICATION,
  LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY: EXAMS,
  LEARN_PDF_GENERATION: PLAN,
  LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY: SECTIONS,
  LEARN_PDF_STATE: STATE,
} = ZibFieldKeys;

/** `notes`: as the backup has them, with the ids of here. */
export async function addUnheardLearning(knowledgeBaseId: string, notes: readonly ZibDocument[]): Promise<void> {
  const fields = [PROGRESS, PLAN, STATE, SECTIONS, EXAMS];
  const learnt = new Map(notes.flatMap((note) => (fields.some((field) => note[field]) ? [[note._id, note]] : [])));
  for (const zib of await getZibCollection(knowledgeBaseId).findManyAsync([...learnt.keys()])) {
    const changes = unheardLearning(zib, learnt.get(zib._id)!);
    // The one door for such changes waits for the window, which waits for the import.
    if (Object.keys(changes).length > 0) await zib.update(changes, { dontAddToUndoRedo: true });
  }
}

type LearntField =
  typeof PROGRESS | typeof PLAN | typeof STATE | typeof CLASSIFICATION | typeof SECTIONS | typeof EXAMS;
type Learnt = Partial<Pick<ZibDocument, LearntField>>;
type Plan = Pick<LearnPdfGeneration, "sectionOrder" | "updatedAt">;

/** What a note here lacks. Of two records the later one counts, with what it doesn't know of the other. */
function unheardLearning(own: Learnt, other: Learnt): ChangeSet {
  const added: ChangeSet = {};
  const [earlier, later]: [ChangeSet, ChangeSet] = [{}, {}];
  for (const field of [SECTIONS, EXAMS] as const) {
    const [before, after]: [ChangeSet, ChangeSet] = [{}, {}];
    for (const [key, entry] of Object.entries(other[field] ?? {})) {
      const [record, ownEntry] = [recordIn(entry), own[field]?.[key]];
      const ownRecord = recordIn(ownEntry);
      const isNewer = timeOf(record) > timeOf(ownRecord) && !goesFurther(ownRecord, record);
      // One that was deleted here has left an empty entry.
      if (record && (ownEntry === undefined || (ownRecord && isNewer))) added[fieldPath(field, key)] = record;
      if (record && ownRecord) [before[key], after[key]] = isNewer ? [ownRecord, record] : [record, ownRecord];
    }
    [earlier[field], later[field]] = [before, after];
  }
  for (const [key, entry] of Object.entries(other[PROGRESS] ?? {})) {
    if (own[PROGRESS]?.[key] === undefined) added[fieldPath(PROGRESS, key)] = recordIn(entry);
  }
  const [plan, ownPlan] = [planOf(other), planOf(own)];
  const isNewer = timeOf(plan) > timeOf(ownPlan);
  if (plan?.sectionOrder.some((id) => ownPlan?.sectionOrder.includes(id))) {
    if (isNewer) added[PLAN] = plan;
    [earlier[PLAN], later[PLAN]] = isNewer ? [ownPlan, plan] : [plan, ownPlan];
  } else if (plan?.sectionOrder.length && !ownPlan?.sectionOrder.length && (isNewer || !ownPlan)) {
    added[PLAN] = plan;
    for (const field of [STATE, CLASSIFICATION]) if (!own[field] && other[field]) added[field] = other[field];
  }
  return { ...added, ...withUnheardLearning(earlier as StoredDocument, later) };
}

const timeOf = (record: { updatedAt?: unknown } | undefined): number => Number(record?.updatedAt ?? 0);

/** Whether a quiz was taken again, or got more questions: its answers stand nowhere else, however late somebody has opened the other. */
function goesFurther(exam: Partial<PracticeExam> = {}, other: Partial<PracticeExam> = {}): boolean {
  const [attempt, otherAttempt] = [exam, other].map((each) => each.attempt?.number ?? 1) as [number, number];
  if (attempt !== otherAttempt) return attempt > otherAttempt;
  return (exam.questions?.length ?? 0) > (other.questions?.length ?? 0);
}

/** Older versions kept it with what the person has done. */
const planOf = (source: Learnt): Plan | undefined => {
  const plan = (source[PLAN] ?? source[STATE]) as Partial<Plan> | null | undefined;
  return plan ? { ...plan, sectionOrder: plan.sectionOrder ?? [] } : undefined;
};

/**
 * Cards of notes that are here get the answers that they lack. Answers how many. Not within the import's transaction: a plugin that
 * schedules may fail.
 */
export async function addUnheardAnswers(knowledgeBaseId: string, cards: readonly ImportedCard[]): Promise<number> {
  const others = new Map(cards.map((card) => [card._id, card]));
  let count = 0;
  for (const card of await Cards(knowledgeBaseId).findManyAsync([...others.keys()])) {
    const { h: answers = [], zibId } = others.get(card._id)!;
    // A merge of notes may have given it to another one.
    const history = card.zibId === zibId && withAnswersOf(card, answers);
    if (!history) continue;
    try {
      await overrideSetRepetitionHistory(card, history);
      count++;
    } catch (error) {
      console.error("Answers of a backup were not added to a card", error);
    }
  }
  return count;
}
