import type { PracticeExam } from "#client/records/practice_exam.ts";
import { service } from "#libs/shared/service.ts";

/** Where exams lie: with the document that they are about. */
export interface ExamRecords {
  read(sourceId: string, examId: string): Promise<PracticeExam | undefined>;
  readAll(sourceId: string): Promise<Record<string, PracticeExam>>;
  /** Without an exam, the record goes. */
  write(sourceId: string, examId: string, exam: PracticeExam | undefined): Promise<void>;
}

export const examRecords = service<ExamRecords>("examRecords", examsInMemory());

/** The bullets of a section's outline that lie on topics which the user skips, by their numbers. */
export const skippedBullets = service<{ ofSection(sourceId: string, sectionId: string): Promise<ReadonlySet<number>> }>(
  "skippedBullets",
  { ofSection: async () => new Set() },
);

/** For tests, and for as long as no document can hold them. */
export function examsInMemory(): ExamRecords {
  const bySource = new Map<string, Record<string, PracticeExam>>();
  return {
    read: async (sourceId, examId) => structuredClone(bySource.get(sourceId)?.[examId]),
    readAll: async (sourceId) => structuredClone(bySource.get(sourceId) ?? {}),
    async write(sourceId, examId, exam) {
      const { [examId]: _, ...others } = bySource.get(sourceId) ?? {};
      bySource.set(sourceId, exam ? { ...others, [examId]: structuredClone(exam) } : others);
    },
  };
}
