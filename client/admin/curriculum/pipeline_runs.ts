import { z } from "zod";
import { optionalText, tolerantList } from "../answer_forms.ts";

/** What is made for each lesson, in the order in which it is made. */
export const knownPipelines: Readonly<Record<string, string>> = {
  get_outline_for_lesson: "Outline",
  get_cards_for_lesson: "Cards",
  get_quiz_for_lesson: "Quiz",
  get_tutor_for_lesson: "Tutor",
  get_table_for_lesson: "Table",
  get_repeat_for_lesson: "Repeat",
  get_qbank_for_lesson: "Question bank",
};

/** Made by a pipeline, or written by a moderator in its place. */
const pipelineRun = z.object({
  /** "lesson_12:get_cards_for_lesson" */
  resourceAndPipelineId: z.string(),
  /** "success", "mod_edited", "failure", "removed", or one that needs no word. */
  status: z.string().catch(""),
  modEditedUserId: optionalText,
  verifiedBy: optionalText,
  pipelineCacheId: z.string(),
  aiDebugInfoStoreId: optionalText,
  latestError: optionalText,
  /** What it has made. */
  cache: z.unknown().optional(),
  createdAt: z.number(),
  /** Against the run before. */
  diff: optionalText,
});
export type PipelineRun = z.output<typeof pipelineRun>;
export const pipelineRuns = tolerantList(pipelineRun);

export function idsOfRun({ resourceAndPipelineId }: PipelineRun): { resourceId: string; pipelineId: string } {
  const [resourceId, pipelineId = ""] = resourceAndPipelineId.split(":");
  return { resourceId, pipelineId };
}

const RESOURCE_PREFIX = "lesson_";
export const resourceIdOfLesson = (lessonId: string): string => RESOURCE_PREFIX + lessonId;
export const lessonIdFromResourceId = (resourceId: string): string => resourceId.slice(RESOURCE_PREFIX.length);

const descendingBy = (textOf: (run: PipelineRun) => string) => (a: PipelineRun, b: PipelineRun) =>
  textOf(a) < textOf(b) ? 1 : textOf(a) > textOf(b) ? -1 : 0;

/** Of one resource by their names, of all by their time: the newest first. */
export function lessonRuns(runs: readonly PipelineRun[], isOfOneResource: boolean): PipelineRun[] {
  const ofLessons = runs.filter(
    ({ resourceAndPipelineId: id }) => id.startsWith(RESOURCE_PREFIX) && id.endsWith("for_lesson"),
  );
  return ofLessons.sort(
    isOfOneResource ? descendingBy((run) => run.resourceAndPipelineId) : (a, b) => b.createdAt - a.createdAt,
  );
}

/** Every run that there ever was, each pipeline together. */
export function allKnownRuns(runs: readonly PipelineRun[]): PipelineRun[] {
  const known = runs.filter((run) => Object.hasOwn(knownPipelines, idsOfRun(run).pipelineId));
  return known.sort(descendingBy(({ resourceAndPipelineId, createdAt }) => `${resourceAndPipelineId}_${createdAt}`));
}

/** Only the newest run of a pipeline can be verified: by the id of what it has made. */
export function newestRuns(runs: readonly PipelineRun[]): ReadonlySet<string> {
  const newest = new Map<string, PipelineRun>();
  for (const run of runs) {
    const before = newest.get(run.resourceAndPipelineId);
    if (!before || run.createdAt > before.createdAt) newest.set(run.resourceAndPipelineId, run);
  }
  return new Set([...newest.values()].map(({ pipelineCacheId }) => pipelineCacheId));
}

/** Why nobody verifies it, if so. */
export function whyNotVerified(run: PipelineRun): string | undefined {
  if (idsOfRun(run).pipelineId === "get_outline_for_lesson") return "Don't need to verify";
  return run.status === "failure" ? "Failed - cannot verify" : undefined;
}

const articlesForm = z
  .object({
    articleId: optionalText,
    adminInfoAutoPruned: z.object({ fullDebugArticleId: optionalText }).optional().catch(undefined),
  })
  .catch({ articleId: undefined, adminInfoAutoPruned: undefined });

/** What a run has published. */
export function articlesOfRun(run: PipelineRun): { label: string; articleId: string | undefined }[] {
  const { articleId, adminInfoAutoPruned } = articlesForm.parse(run.cache);
  const { pipelineId } = idsOfRun(run);
  if (pipelineId === "get_quiz_for_lesson") return [{ label: "Quiz Article", articleId }];
  if (pipelineId !== "get_cards_for_lesson") return [];
  return [
    { label: "Main Article", articleId },
    { label: "Debug Article", articleId: adminInfoAutoPruned?.fullDebugArticleId },
  ];
}

const DIFF_LENGTH = 30;
export const shortDiff = (diff: string): string =>
  diff.length > DIFF_LENGTH ? `${diff.slice(0, DIFF_LENGTH)} ...` : diff;
