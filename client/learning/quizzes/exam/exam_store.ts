import { getLearningContentReactive, type LearningContentDraft } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { findLearningSource } from "../../plan/state/source_state.ts";

/** The one door to stored exams. Several windows and a writer of questions may be at the same exam at once. */
export interface ExamStore {
  read(examId: string, sourceId: string): Promise<PracticeExam | undefined>;
  /** For views. Nothing while it loads, too. */
  readReactive(examId: string, sourceId: string): PracticeExam | undefined;
  readAll(sourceId: string): Promise<Record<string, PracticeExam>>;
  /**
   * One change after another, in all windows. `change` gets the exam as it stands by then, and answers another one; it has to
   * be quick. Nothing happens for an exam that is gone.
   */
  change(examId: string, sourceId: string, change: ExamChange): Promise<void>;
  add(examId: string, exam: PracticeExam): Promise<void>;
  remove(examId: string, sourceId: string): Promise<void>;
}

/** `draft` has what is written in the same step: the sections of the source. */
export type ExamChange = (exam: PracticeExam, draft: LearningContentDraft) => PracticeExam;

export const examStore: ExamStore = {
  read: async (examId, sourceId) => (await examStore.readAll(sourceId))[examId],
  readReactive(examId, sourceId) {
    const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(sourceId);
    return source && getLearningContentReactive(source).exams.get(examId);
  },
  async readAll(sourceId) {
    const content = await (await findSource(sourceId))?.getLearningContent();
    return Object.fromEntries(content?.exams ?? []);
  },
  async change(examId, sourceId, change) {
    await (await findSource(sourceId))?.changeLearningContent((draft) => {
      const exam = draft.exams.get(examId);
      if (exam) draft.exams.set(examId, change(exam, draft));
    });
  },
  async add(examId, exam) {
    const source = await findSource(exam.learnPdfZibId);
    if (!source) throw new Error("Missing Learn PDF Zib");
    await source.changeLearningContent(({ exams }) => void exams.set(examId, exam));
  },
  async remove(examId, sourceId) {
    await (await findSource(sourceId))?.changeLearningContent(({ exams }) => void exams.delete(examId));
  },
};

export const findSource = findLearningSource;
