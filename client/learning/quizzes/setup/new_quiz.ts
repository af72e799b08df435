import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { areSectionsEnough } from "../../panel/analyze_rest.tsx";
import { learnPdfPageGetSectionsInOrder } from "../../state/sections.ts";
import { findSource } from "../exam/exam_store.ts";
import { openOralExam } from "../open_quiz.ts";
import { openQuizSetup } from "./exam_style_setup.tsx";

/** Another quiz on the same source, as the user wants it now. */
export async function startNewQuiz(sourceId: string, sectionId?: string): Promise<void> {
  const source = await findSource(sourceId);
  const sections = (await learnPdfPageGetSectionsInOrder(sourceId)) ?? [];
  if (!source || sections.length === 0) return;
  if (sectionId || (await areSectionsEnough(source))) await openQuizSetup(source, sections, sectionId);
}

export async function startOralExam(source: ZibObject): Promise<void> {
  if (await areSectionsEnough(source)) openOralExam([source._id]);
}
