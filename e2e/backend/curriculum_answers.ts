/*
 * Answers admin calls about the pipeline runs of lessons from memory, some with fixed objects and
 * some with functions of the call. Those functions share one list of runs: the reading ones filter
 * it and `change` writes into it, so a run that was verified, overridden or removed shows up that
 * way in later lists. Each `curriculumCalls()` makes its own list, so callers do not see each
 * other's changes.
 */
import { moderators } from "./admin_ai_answers.ts";
import type { Call } from "./answers.ts";

const BEGAN = Date.UTC(2026, 11, 20, 9);

/**
 * `more` is spread last, so it can replace any default, such as the status or the cache.
 */
const run = (lesson: number, pipeline: string, hour: number, more: object = {}) => ({
  resourceAndPipelineId: `lesson_${lesson}:get_${pipeline}_for_lesson`,
  status: "success",
  pipelineCacheId: `${lesson} ${pipeline} ${hour}`,
  aiDebugInfoStoreId: `debug ${lesson} ${pipeline}`,
  cache: { articleId: `${pipeline}${lesson}`, cards: [{ front: "What holds the DNA?", back: "The nucleus" }] },
  createdAt: BEGAN + hour * 3_600_000,
  ...more,
});

/** The runs of a curriculum of two lessons: path, right and answer, as `adminAnswers` takes them. */
export function curriculumCalls() {
  const runs = [
    run(1, "outline", 1, { cache: { outline: ["Cells", "Membranes"] } }),
    run(1, "cards", 2, { diff: "The card on the nucleus was added, and two were removed." }),
    run(1, "cards", 1, { verifiedBy: "grace" }),
    run(1, "quiz", 3, {
      status: "failure",
      latestError: "No answer to <PromptToDelete>lesson_slides</PromptToDelete>",
    }),
    run(2, "table", 4, { status: "mod_edited", modEditedUserId: "ada" }),
    run(2, "quiz", 2, { status: "removed" }),
  ];
  const find = ({ body }: Call) => runs.find(({ pipelineCacheId }) => pipelineCacheId === body.pipelineCacheId);
  // Without a `resourceId` the prefix fits all runs; `lesson_1` gives the four of lesson 1.
  const ofResource = ({ body: { resourceId = "lesson_" } }: Call) =>
    runs.filter(({ resourceAndPipelineId: id }) => id.startsWith(resourceId));
  // "1 cards 1" is the one run here with a newer one for the same lesson and pipeline.
  const latest = (call: Call) => ofResource(call).filter(({ pipelineCacheId }) => pipelineCacheId !== "1 cards 1");
  const live = (call: Call) => latest(call).filter(({ status }) => status === "success" || status === "mod_edited");
  // Writes into the shared run itself. A cache in the body replaces the run's own, and an unknown
  // id changes nothing and gives undefined.
  const change = (fields: object) => (call: Call) => {
    const changed = find(call);
    const { cache = changed?.cache } = call.body;
    return changed && Object.assign(changed, fields, { cache });
  };
  return [
    [
      "/mcat_moderator/done_lesson_ids",
      moderators,
      { doneMCATLessonIds: ["1", "2"], doneMCATLessonPipelinesCards: ["1"] },
    ],
    ["/mcat_moderator/get_latest_run_for_all", moderators, latest],
    ["/mcat_moderator/get_live_run_for_all", moderators, live],
    ["/mcat_moderator/get_all_for_resource", moderators, ofResource],
    ["/mcat_moderator/verify_run", moderators, change({ verifiedBy: "ada" })],
    ["/mcat_moderator/override_run", moderators, change({ status: "mod_edited", modEditedUserId: "ada" })],
    ["/mcat_super_admin/remove_run", "ADMIN_MCAT_SUPER_ADMIN", change({ status: "removed" })],
    ["/mcat_super_admin/run_pipeline_for_lesson", "ADMIN_MCAT_SUPER_ADMIN", { aiDebugInfoStoreId: "new run" }],
  ] as const;
}
