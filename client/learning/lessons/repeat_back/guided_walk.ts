import { openAIChatWithPrompt } from "#client/ai_agent/opening.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { callForLesson, RepeatBackEdits, RepeatBackGrades, RepeatBackPlan } from "../run/lesson_calls.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import {
  addTurn,
  applyGrades,
  applyOutlineEdits,
  type FeynmanOutline,
  isVisibleBullet,
  routeFeynmanUtterance,
  takeUnwrittenSpeech,
} from "./outline.ts";

/** So much the writer takes at once. */
const BUDGET = 4000;

export interface WorkspaceParts {
  source: LessonSource;
  lessonKey: string;
  /** What is to be said, where the lesson has it already. */
  points: readonly string[];
  read(): FeynmanOutline;
  change(next: (outline: FeynmanOutline) => FeynmanOutline): void;
  signal: AbortSignal;
}

const hasBackend = () => Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF));
const languageSpec = () => Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());

/** Topics and points of the section. What somebody has begun to say keeps its topics. */
export async function prepareWorkspace({
  source,
  lessonKey,
  points,
  read,
  change,
  signal,
}: WorkspaceParts): Promise<void> {
  const { title, pageNumbers: pages = [], sectionId: section } = source.section;
  if (read().preparation && !read().preparation!.fallback) return;
  const targets = points.map((point) => ({ topic: title, point, question: point }));
  if (!read().preparation) {
    change((outline) => ({ ...outline, preparation: { topics: [{ title }], targets, fallback: true } }));
  }
  if (!hasBackend()) return;
  const args = { title, section, pages, languageSpec: languageSpec() };
  const plan = await callForLesson("repeatBackPlan", { source, lessonKey, args, result: RepeatBackPlan, signal }).catch(
    (error) => {
      if (!signal.aborted) failures().report(error, "Repeat-back plan failed");
    },
  );
  if (plan && !signal.aborted && read().turns.length === 0) change((outline) => ({ ...outline, preparation: plan }));
}

/** Takes what the student has said. A question goes to the tutor; "next" answers "goOn", and is left to the caller. */
export async function takeUtterance(parts: WorkspaceParts, text: string): Promise<"goOn" | undefined> {
  const { source, read, change } = parts;
  const route = routeFeynmanUtterance(text);
  // Before anything was said there is nothing to go on from.
  if (route === "goOn" && read().turns.length > 0) return "goOn";
  // Without a tutor that may hear of the source, all that is said belongs to the explanation.
  const mayAsk = !isAnyPrivate([source.zib]);
  if (mayAsk && (route === "question" || !(await explainsMaterial(parts, text)))) {
    const notes = read()
      .nodes.filter(isVisibleBullet)
      .map(({ text: said, mark }) => `- ${said}${mark ? ` (${mark})` : ""}`);
    const context = `I am explaining the section “${source.section.title}” in my own words. So far I have said:\n${notes.join("\n")}`;
    openAIChatWithPrompt({ prompt: `${context}\n\n${text}`, submitImmediately: true });
    return undefined;
  }
  change((outline) => addTurn(outline, text));
  await writeSpeech(parts);
}

async function explainsMaterial({ source, read, signal }: WorkspaceParts, message: string): Promise<boolean> {
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.FeynmanMode))) return true;
  const { title } = source.section;
  const topics = (read().preparation?.topics ?? []).map((topic) => topic.title).join("\n");
  try {
    const { answers } = await runAIDecisionCallAsync({
      ...{ promptName: "feynman_ask_or_explain", feature: AiFeature.FeynmanMode, about: [source.zib], signal },
      args: { title, topics, zibbyLine: "", message },
    });
    return (answers.explains_material?.noul ?? 1) >= 0.5;
  } catch (error) {
    if (!signal.aborted) failures().report(error, "Feynman ask-or-explain check failed");
    return true;
  }
}

/** Makes bullets of what was said. Without the backend's writer each turn is one. */
async function writeSpeech({ source, lessonKey, read, change, signal }: WorkspaceParts): Promise<void> {
  while (!signal.aborted) {
    const { newSpeech, previousSpeech, ...place } = takeUnwrittenSpeech(read(), BUDGET);
    if (!newSpeech) return;
    // Said meanwhile, it would be written twice.
    change((outline) => ({ ...outline, ...place }));
    const { nodes, preparation } = read();
    const args = { newSpeech, previousSpeech, nodes, topics: preparation?.topics ?? [] };
    const plain = { add: [{ topic: preparation?.topics.length === 1 ? 1 : 0, text: newSpeech }], remove: [], edit: [] };
    const edits = hasBackend()
      ? await callForLesson("repeatBackWrite", { source, lessonKey, args, result: RepeatBackEdits, signal }).catch(
          (error) => {
            if (!signal.aborted) failures().report(error, "Writing the outline failed");
            return plain;
          },
        )
      : plain;
    change((outline) => applyOutlineEdits(outline, edits, currentTimeMs()));
  }
}

/** Marks the bullets. Rejects when nobody can. */
export async function checkOutline({ source, lessonKey, read, change, signal }: WorkspaceParts): Promise<void> {
  const { nodes, preparation } = read();
  const args = {
    nodes: nodes.filter(isVisibleBullet),
    targets: preparation?.targets ?? [],
    pages: source.section.pageNumbers,
  };
  const grades = await callForLesson("repeatBackGrade", { source, lessonKey, args, result: RepeatBackGrades, signal });
  change((outline) => applyGrades(outline, grades, currentTimeMs()));
}
