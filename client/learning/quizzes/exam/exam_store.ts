import type { PracticeExam } from "#client/records/practice_exam.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { useHeavyWorker } from "#client/storage/locks/storage_mode.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { waitForWorkerWrites } from "#client/storage/worker/wait_for_worker_writes.ts";
import { examRecords } from "./needs.ts";

/** The one door to stored exams. Several windows and a writer of questions may be at the same exam at once. */
export interface ExamStore {
  read(examId: string, sourceId: string): Promise<PracticeExam | undefined>;
  readAll(sourceId: string): Promise<Record<string, PracticeExam>>;
  /**
   * One change after another, in all windows. `change` gets the exam as it stands by then. Nothing is written for an exam that
   * is gone, or when `change` answers the exam that it was given.
   */
  change(examId: string, sourceId: string, change: (exam: PracticeExam) => PracticeExam): Promise<void>;
  add(examId: string, exam: PracticeExam): Promise<void>;
  remove(examId: string, sourceId: string): Promise<void>;
}

export const examStore: ExamStore = {
  read: (examId, sourceId) => examRecords().read(sourceId, examId),
  readAll: (sourceId) => examRecords().readAll(sourceId),

  change: (examId, sourceId, change) =>
    alone(examId, async () => {
      const exam = await examRecords().read(sourceId, examId);
      const changed = exam && change(exam);
      if (changed && changed !== exam) await examRecords().write(sourceId, examId, changed);
    }),

  add: (examId, exam) => alone(examId, () => examRecords().write(exam.learnPdfZibId, examId, exam)),
  remove: (examId, sourceId) => alone(examId, () => examRecords().write(sourceId, examId, undefined)),
};

/** Nobody else, in any window, reads the exam between the reading and the writing of `run`. */
async function alone(examId: string, run: () => Promise<void>): Promise<void> {
  const name = `practiceExam:${examId}`;
  if (!useHeavyWorker) return withLock(name, run);
  await navigator.locks.request(name, async () => {
    await waitForWorkerWrites();
    await run();
    // The next window asks the worker, so it must have the change by then.
    await waitUntilFinishedAllWriteGuarantees("practiceExam");
  });
}
