/*
 * Starts a fresh quiz from stored ids. If the section is no longer found, the quiz covers the
 * whole document with the sections it has now, and if the source is gone, nothing happens.
 */
import { learnPdfPageGetSectionById, learnPdfPageGetSectionsInOrder } from "../../state/sections.ts";
import { findSource } from "../exam/exam_store.ts";
import { runLearnPdfPracticeQuiz, runLearnPdfSectionQuiz } from "./quiz_runner.ts";

/** Another quiz on the same, after one that was finished. */
export async function startNewQuiz(sourceId: string, sectionId: string): Promise<void> {
  const zib = await findSource(sourceId);
  if (!zib) return;
  const section = await learnPdfPageGetSectionById(sourceId, sectionId);
  // Both kinds of quiz get the same options.
  const options = { cacheBust: true };
  if (section) return runLearnPdfSectionQuiz({ zib, section, options });
  const sections = (await learnPdfPageGetSectionsInOrder(sourceId)) ?? [];
  await runLearnPdfPracticeQuiz({ zib, sections, options });
}
