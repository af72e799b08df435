/*
 * Checks how runs of pipelines are filtered, ordered and judged, and how their caches are read.
 * Most cases draw on one small list of runs, whose creation times are all different. A test can
 * therefore name a run by its time alone.
 */
import { expect, test } from "vitest";
import {
  allKnownRuns,
  articlesOfRun,
  lessonRuns,
  newestRuns,
  pipelineRuns,
  shortDiff,
  whyNotVerified,
} from "./pipeline_runs.ts";

const [cards, quiz, outline] = ["get_cards_for_lesson", "get_quiz_for_lesson", "get_outline_for_lesson"];
/**
 * Holds a resource that is no lesson and a pipeline that is not known, to show which function
 * leaves out which.
 */
const runs = pipelineRuns.parse(
  [
    ["lesson_1", cards, 10],
    ["lesson_1", quiz, 5],
    ["lesson_2", cards, 7],
    ["lesson_1", cards, 30],
    ["chapter_1", cards, 40],
    ["lesson_1", "get_songs_for_lesson", 50],
  ].map(([resource, pipeline, createdAt]) => ({
    resourceAndPipelineId: `${resource}:${pipeline}`,
    createdAt,
    pipelineCacheId: `at ${createdAt}`,
  })),
);
const times = (shown: typeof runs) => shown.map(({ createdAt }) => createdAt);

test("runs come by time for the whole curriculum, and by pipeline for one lesson", () => {
  // The chapter's run at 40 is left out, while the unknown pipeline's at 50 stays.
  expect(times(lessonRuns(runs, false))).toEqual([50, 30, 10, 7, 5]);
  const ofOne = lessonRuns(runs.slice(0, 2), true);
  expect(times(ofOne)).toEqual([5, 10]);
  // Here it is the other way round: 50 is gone and 40 stays. The two runs of one lesson and
  // pipeline stand together, newest first.
  expect(times(allKnownRuns(runs))).toEqual([7, 5, 30, 10, 40]);
});

test("only the newest run of each pipeline is verified, and not every pipeline is", () => {
  // Newest counts for each resource and pipeline together: 30 displaces 10, while 7 stays because
  // it belongs to another lesson.
  expect([...newestRuns(runs.slice(0, 4))]).toEqual(["at 30", "at 5", "at 7"]);
  const failed = (pipeline: string) =>
    whyNotVerified({ ...runs[0], resourceAndPipelineId: `x:${pipeline}`, status: "failure" });
  // The outline run has failed too, yet needing no check takes precedence. Undefined means that
  // nothing stands against verifying.
  expect([failed(outline), failed(cards), whyNotVerified(runs[0])]).toEqual([
    "Don't need to verify",
    "Failed - cannot verify",
    undefined,
  ]);
});

test("what a run has published, and how a change begins", () => {
  const cache = { articleId: "a", adminInfoAutoPruned: { fullDebugArticleId: "b" } };
  expect(articlesOfRun({ ...runs[0], cache }).map(({ articleId }) => articleId)).toEqual(["a", "b"]);
  // A cache that cannot be read still gives an entry with its label, and does not throw.
  expect(articlesOfRun({ ...runs[1], cache: "nonsense" })).toEqual([{ label: "Quiz Article", articleId: undefined }]);
  // Thirty characters stay thirty; one more and the result is marked as shortened, 34 long.
  expect([shortDiff("x".repeat(30)), shortDiff("x".repeat(31))].map(({ length }) => length)).toEqual([30, 34]);
});
