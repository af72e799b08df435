import { learnPdfPageGetSectionsInOrder } from "../../state/sections.ts";
import { findSource } from "../exam/exam_store.ts";
import { openQuizSetup } from "./exam_style_setup.tsx";

/** Another quiz on the same source, as the user wants it now. */
export async function startNewQuiz(sourceId: string, sectionId?: string): Promise<void> {
  const source = await findSource(sourceId);
  const sections = (await learnPdfPageGetSectionsInOrder(sourceId)) ?? [];
  if (source && sections.length > 0) await openQuizSetup(source, sections, sectionId);
}
