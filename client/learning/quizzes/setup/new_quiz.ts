import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { openPracticeMaterialPicker } from "../../lessons/tutor/home/material_picker.tsx";
import { areSectionsEnough } from "../../plan/pipeline/analyze_rest.tsx";
import { learnPdfPageGetSectionsInOrder, wantedSections } from "../../plan/state/plan_sections.ts";
import { findSource } from "../exam/exam_store.ts";
import { openOralExam } from "../open_quiz.ts";
import { openQuizSetup } from "./exam_style_setup.tsx";

/** Another quiz on the same source, as the user wants it now. Answers whether they are asked how it is to be. */
export async function startNewQuiz(sourceId: string, sectionId?: string): Promise<boolean> {
  const source = await findSource(sourceId);
  const sections = (await learnPdfPageGetSectionsInOrder(sourceId)) ?? [];
  if (!source || sections.length === 0 || !(sectionId || (await areSectionsEnough(source)))) return false;
  const wanted = wantedSections(sections);
  const offered = sections.filter((section) => wanted.includes(section) || section.sectionId === sectionId);
  await openQuizSetup(source, offered, sectionId);
  return true;
}

export async function startOralExam(source: ZibObject): Promise<void> {
  if (await areSectionsEnough(source)) openOralExam([source._id]);
}

/** One that nobody has analyzed yet is asked about as a whole. */
export async function startQuizOn(source: ZibObject): Promise<void> {
  if ((await learnPdfPageGetSectionsInOrder(source._id))?.length) {
    await startNewQuiz(source._id);
    return;
  }
  const { generateQuizForEntireSource } = await import("../writing/source_quiz.ts");
  await generateQuizForEntireSource(source);
}

/** Where no source is open. */
export function askForQuizSource(): void {
  openPracticeMaterialPicker({
    title: translate("What do you want a quiz on?"),
    single: true,
    initialPicked: [],
    async onPick([source]) {
      if (source) await startQuizOn(source);
    },
  });
}
