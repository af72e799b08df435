import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** The screens that plan exams. A folder offers only the ways that are there. */
// Filled in client/start/feature_places/exam_screens.ts
export const examScreens = service<{
  openExam?(exam: ZibObject): void;
  openCreateChildExamDeckPopup?(folder: ZibObject): void;
  /** On some documents of a folder that has exams. */
  addExam?(folder: ZibObject): void;
}>("examScreens", {});
