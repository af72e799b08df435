import type { ComponentType, ReactNode } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** What other features do for courses. */
export const courseTools = service<{
  /** Asks for the date of an exam, and makes its plan. */
  addExam(course: ZibObject): void;
  /** Shows a note, a file or an exam in its own view. */
  open(zib: ZibObject): void;
  openCourse(course: ZibObject): void;
  /** The texts of its first pages. */
  readPdfPages(file: Blob, mostPages: number): Promise<string[]>;
  /** What needs attention in the exams. */
  ExamWarnings?: ComponentType;
  /** What has a day, in one course. */
  Calendar?: ComponentType<{ course: ZibObject; date?: string; eventId?: string; children?: ReactNode }>;
}>("courseTools", { addExam() {}, open() {}, openCourse() {}, readPdfPages: async () => [] });
