import type { ComponentType, ReactNode } from "react";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";
import type { Deadline } from "./record/course_items.ts";

/** What other features do for courses. */
// Filled in client/start/feature_places/course_tools.ts
export const courseTools = service<{
  /** Asks for the date of an exam, and makes its plan. */
  addExam(course: ZibObject): void;
  /** Shows a note, a file or an exam in its own view. */
  open(zib: ZibObject): void;
  /** The page that a course or a quiz has in place of its notes. Those, where it has none. */
  openPage(zib: ZibObject): void;
  /** The texts of its first pages. */
  readPdfPages(file: Blob, mostPages: number): Promise<string[]>;
  /** Its cards, one after the other. */
  practise(zib: ZibObject, cards: "all" | "due"): void;
  /** The lesson that was left in the middle, of one course or of them all. */
  findBegunLesson?(course?: ZibObject): Promise<{ title: string; open(): void } | undefined>;
  /** How much of a file's study plan is learned. Its children take its place where there is none. */
  FileProgress?: ComponentType<{ file: ZibObject; children: ReactNode }>;
  /** What needs attention in the exams. */
  ExamWarnings?: ComponentType;
  /** What has a day, in one course. */
  Calendar?: ComponentType<{ course: ZibObject; date?: string; eventId?: string; children?: ReactNode }>;
}>("courseTools", { addExam() {}, open() {}, openPage() {}, practise() {}, readPdfPages: async () => [] });

/** An exam has its page also where it is on a whole course, whose notes would open otherwise. */
export function openDeadline({ kind, zib }: Pick<Deadline, "kind" | "zib">): void {
  if (kind === "exam") pages().open("LearningExamPage", { examId: zib._id });
  else courseTools().open(zib);
}

export interface ExamPlan {
  examZib: ZibObject;
  lectures: readonly ZibObject[];
  coverageLabel: string;
  /** Files and documents in these lectures, or chosen for the exam. */
  materialIds: readonly string[];
  /** The share of its cards that has been practised, from 0 to 1. */
  readiness: number;
}

/** Other ways to practise an exam than by its cards. They need a model that writes questions. */
// Filled in client/start/feature_places/course_tools.ts
export const examPractice = service<{
  /** Reactive. */
  isOffered(): boolean;
  /** Questions like those of the exam, about what it covers. */
  openPracticeExamPopup(plan: ExamPlan): void;
  /** Questions about what was answered wrong the last time. */
  startMissedCardsQuiz(examZib: ZibObject, missed: readonly ZibObject[]): void;
}>("examPractice", { isOffered: () => false, openPracticeExamPopup() {}, startMissedCardsQuiz() {} });

/** How notes and sources reach other people. Without it nothing is offered for sharing. */
// Filled in client/start/feature_places/course_tools.ts
export const contentSharing = service<{
  /** A text that says why others may not see the document. */
  reasonAgainstPublishing?(document: ZibObject): Promise<string | undefined>;
  /** Answers the id of the article. The same document keeps its own. */
  publishArticle?(document: ZibObject, institutionId: string): Promise<string>;
  /** Shows what somebody has shared with the class before it is taken. */
  preview?(item: { type: string; id: string; title: string }, course: ZibObject): Promise<void>;
  /** Takes it into the notes, and shows it. */
  open?(item: { type: string; id: string }, course: ZibObject): Promise<void>;
  /** What others learn from a file, without the file itself. Where nobody has planned that yet, it is done first, which takes a while. */
  learningOutlineOf?(file: ZibObject): Promise<Record<string, unknown> & { title: string }>;
  /** So that a class gets no file twice. */
  rememberShared?(file: ZibObject, classId: string): Promise<void>;
  /** So that nobody is asked a second time about the same file. */
  rememberDeclined?(file: ZibObject): Promise<void>;
}>("contentSharing", {});

/** Whether this build can share such a note. */
export function canShare(zib: ZibObject): boolean {
  const { learningOutlineOf, publishArticle } = contentSharing();
  return !!(zib.isLearningSourceFile() ? learningOutlineOf : publishArticle);
}
