import { outlineTextOf } from "#client/ai/cards/outline_text.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { getFileTextForSourceFile } from "../../plan/source_text/source_text.ts";
import { findSource } from "../exam/exam_store.ts";

/** The texts of former exams, as an example for new questions. What is private or gone adds nothing. */
export async function loadClassExampleQuestions(
  zibIds: readonly string[] = [],
  extraText = "",
): Promise<string | undefined> {
  const texts = await Promise.all(zibIds.map(readExample));
  const filled = [...texts, extraText].map((text) => text.trim()).filter((text) => text);
  return filled.length > 0 ? filled.join("\n\n") : undefined;
}

async function readExample(zibId: string): Promise<string> {
  const zib = await findSource(zibId);
  await zib?.getTinyGraphAsync();
  if (!zib || isAnyPrivate([zib])) return "";
  if (!zib.isLearningSourceFile()) return outlineTextOf([zib]);
  // The quiz is written without it.
  return getFileTextForSourceFile(zib, { htmlMode: "readable", includePageNumbers: false }).catch(() => "");
}
