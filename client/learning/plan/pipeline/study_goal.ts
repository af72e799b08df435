/*
 * Turns the beginning of a source's text into one sentence that says what it is learnt for. A
 * sample of the text goes to a model, and the first line of its answer becomes the name of the
 * class in the goal. Samples and goals are kept in memory by source id, each with the revision it
 * was made from, so a changed source is read and asked about again.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getFileTextForSourceFile } from "../source_text/source_text.ts";
import { sourceRevisionOf } from "../state/source_revision.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

const WORDS_OF_SAMPLE = 1000;
const MOST_SIGNS_OF_SAMPLE = 8000;
const GENERAL = "General Study";

interface Found<T> {
  revision: string;
  value: T;
}
const samplesBySource = new Map<string, Found<string>>();
const goalsBySource = new Map<string, Found<string>>();

export function clearLearnPdfGeneratedContentCaches(zibId: string): void {
  samplesBySource.delete(zibId);
  goalsBySource.delete(zibId);
}

/** The beginning of the source's text, without the marks of its pages. */
async function getLearnPdfTextSample(source: ZibObject, sourceText?: string): Promise<string> {
  const revision = sourceRevisionOf(source);
  const known = samplesBySource.get(source._id);
  if (known?.revision === revision) return known.value;
  // The old goal goes too, since it was inferred from the old sample.
  clearLearnPdfGeneratedContentCaches(source._id);
  const text =
    sourceText ??
    (await getFileTextForSourceFile(source, { htmlMode: "raw", includePageNumbers: false }).catch(() => ""));
  const words = text.replace(/^PAGE \d+:\s*$/gm, "").match(/\S+/g) ?? [];
  // Both limits hold: 1000 words of ten letters make 10,999 characters with their spaces, and are
  // cut to 8000.
  const value = words.slice(0, WORDS_OF_SAMPLE).join(" ").slice(0, MOST_SIGNS_OF_SAMPLE);
  // An empty sample isn't kept, so the next call reads the text again, and drops a goal that was
  // inferred without any.
  if (value) samplesBySource.set(source._id, { revision, value });
  return value;
}

/** What the source is learnt for, so that a model can tell what matters. A failure is forgotten: the next one asks again. */
export async function getLearnPdfStudyGoalFromInferredClass(source: ZibObject, sourceText?: string): Promise<string> {
  const sample = await getLearnPdfTextSample(source, sourceText);
  const revision = sourceRevisionOf(source);
  const known = goalsBySource.get(source._id);
  if (known?.revision === revision) return known.value;
  try {
    const { output } = await runLearningPrompt(source, {
      promptName: "learn_pdf_infer_class_name_from_text_sample",
      promptVersion: 1,
      args: { text_sample: sample },
    });
    const [className = ""] = output.trim().split("\n");
    const value = className ? `Pass the exams of a class on ${className}` : GENERAL;
    // An empty answer is stored as the general goal, whereas a failed call stores nothing.
    goalsBySource.set(source._id, { revision, value });
    return value;
  } catch (error) {
    reportErrorToSentry("PDF study goal inference failed", { extra: { zibId: source._id } }, error);
    return GENERAL;
  }
}
