/*
 * Runs the making of study plans and the rewriting of study guides, and publishes in one reactive
 * map, keyed by source id, how far each run is. The exported starters go through `runAlone`, which
 * sets a first state, takes a browser lock named after the source, does the work, and then clears
 * the state or turns it into an error. Meanwhile `makePart` overwrites the state with each step,
 * and `planRunOf` hands it to whoever shows it. No entry means that nothing is known to run, and
 * an `error` entry leaves the way free for a new start.
 */
import { getStandardAiErrorMessage } from "#client/ai_calls/calls/ai_call_error.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sendsToSignUp } from "../../reopen_after_sign_up.ts";
import { learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { isAiCallError } from "./learning_prompt.ts";
import { sendPromisedPlan } from "./promised_plan.ts";
import { type RegeneratedGuides, regenerateLearnPdfStudyGuides } from "./study_guide.ts";
import { EmptySourceError, makeStudyPlan, type PlanRequest, type PlanStep } from "./study_plan.ts";

/**
 * In `asking_language` the run stands still, with its lock held, until somebody calls `choose`.
 * `failedStep` is missing when a run broke outside the steps of a plan, such as while guides were
 * rewritten.
 */
export type PlanRunState =
  | { type: PlanStep }
  | { type: "asking_language"; detected: string; choose(iso: string): void }
  | { type: "elsewhere" }
  | { type: "regenerating" }
  | { type: "error"; message: string; isSourceEmpty: boolean; failedStep?: PlanStep; tryAgain(): Promise<void> };

/** A run takes minutes. It belongs to the window, whatever is on screen there, and ends with it. */
const statesBySource = new ReactiveMap<string, PlanRunState>("learnPdfPlanRuns");

/** Reactive. Nothing while nobody works on a plan for the source. */
export const planRunOf = (zibId: string): PlanRunState | undefined => statesBySource.get(zibId);

const lockName = (zibId: string) => `learnPdf.${zibId}`;
/**
 * "elsewhere" counts as work too, so a start is refused here while another window is known to be
 * busy. An error doesn't count, or `tryAgain` could never begin.
 */
const isAtWork = (zibId: string) => {
  const state = statesBySource.getNonReactive(zibId);
  return state !== undefined && state.type !== "error";
};

export async function startStudyPlan(
  source: ZibObject,
  options: Pick<PlanRequest, "chapterIndex" | "replacesOld" | "skipImportanceFilter"> = {},
): Promise<void> {
  if (mustSignIn(source)) return;
  await runAlone(source, { type: "loading" }, async () => void (await makePart(source, options)));
}

/** All that has no sections yet, one part after another. Each is there as soon as it is made. */
export async function analyzeRest(source: ZibObject): Promise<void> {
  if (mustSignIn(source)) return;
  await runAlone(source, { type: "loading" }, async () => {
    // Goes on as long as a part resolves to true, under one lock for all parts. A rejection leaves
    // the loop and becomes the error state in `runAlone`; trying again starts the loop anew.
    while (await makePart(source));
  });
}

function mustSignIn(source: ZibObject): boolean {
  if (!sendsToSignUp(source, "StudyPlan")) return false;
  toast.info(translate("Please sign in to use AI."));
  return true;
}

/**
 * The order of the spread matters: `options` may replace `askLanguage`, as `ensureStudyPlan` does,
 * but neither `source` nor `onStep`.
 */
const makePart = (source: ZibObject, options: Partial<PlanRequest> = {}): Promise<boolean> =>
  makeStudyPlan({
    askLanguage: (detected) => askLanguage(source._id, detected),
    ...options,
    source,
    onStep: (type) => statesBySource.set(source._id, { type }),
  });

/** For what needs a plan and can't show how one is made. It is written in the language of the settings. Rejects with a text for people. */
export async function ensureStudyPlan(source: ZibObject): Promise<void> {
  if ((await learnPdfPageGetSectionsInOrder(source._id))?.length) return;
  // Resolves without setting `asking_language`, since the run would otherwise wait for an answer
  // that nobody is shown a question for.
  const askLanguage = () => Promise.resolve();
  await runAlone(source, { type: "loading" }, async () => void (await makePart(source, { askLanguage })));
  // `runAlone` doesn't reject when the work fails but keeps the error in the map, so the outcome
  // has to be read there. A state other than an error means that a run was already going in this
  // window and `runAlone` returned at once.
  const state = statesBySource.getNonReactive(source._id);
  if (state?.type === "error") throw new Error(state.message);
  if (state) throw new Error(translate("A study plan is being made of it. Try again when it is done."));
}

/** Writes key topics and summaries anew. The plan stays as it is. */
export async function startStudyGuides(source: ZibObject): Promise<void> {
  if (mustSignIn(source)) return;
  await runAlone(source, { type: "regenerating" }, async () =>
    tellOfGuides(await regenerateLearnPdfStudyGuides(source)),
  );
}

/**
 * Skipped sections are not part of the total: 5 regenerated, 2 failed and 3 skipped give "2 of 7".
 */
function tellOfGuides({ regenerated, skipped, failedSectionTitles }: RegeneratedGuides): void {
  const failed = failedSectionTitles.length;
  if (failed > 0) {
    const text =
      "{{failed, number}} of {{total, number}} sections failed to regenerate ({{names}}). The rest were updated successfully.";
    const names = failedSectionTitles.join(", ");
    toast.error(translate(text, { failed, total: regenerated + failed, names }), { autoClose: false });
  } else if (regenerated === 0 && skipped > 0) {
    toast.success(translate("No sections to refresh yet — they will regenerate the next time you open them."));
  } else {
    toast.success(translate("Regenerated the study guide for {{count, number}} section(s).", { count: regenerated }));
  }
}

/** One run for each source, in all windows. */
async function runAlone(source: ZibObject, first: PlanRunState, run: () => Promise<void>): Promise<void> {
  const zibId = source._id;
  if (isAtWork(zibId)) return;
  // Set before the first await, so that a second call in this window already stops at `isAtWork`.
  statesBySource.set(zibId, first);
  await navigator.locks.request(lockName(zibId), { ifAvailable: true }, async (lock) => {
    // With `ifAvailable` the callback gets null instead of queueing when the lock is taken.
    // `first` then stays in the map, which the check at the end relies on.
    if (!lock) return;
    try {
      await run();
      statesBySource.delete(zibId);
      // Not awaited, so the lock doesn't wait for the sending, and a failure there doesn't turn a
      // finished run into an error.
      inBackground(sendPromisedPlan(source));
    } catch (error) {
      // The old state is read before the new one replaces it, which is how the error learns the
      // step that broke.
      statesBySource.set(zibId, {
        ...toWorkflowErrorState(error, statesBySource.getNonReactive(zibId)),
        tryAgain: () => runAlone(source, first, run),
      });
    }
  });
  // Compares by identity: a run that had the lock has deleted `first` or put an error in its
  // place, so finding that very object means that another window holds the lock.
  if (statesBySource.getNonReactive(zibId) === first) await waitForOtherWindow(zibId);
}

/** Shows that another window works on the plan, until it has ended. */
export async function noticeOtherWindow(zibId: string): Promise<void> {
  if (isAtWork(zibId)) return;
  const { held = [] } = await navigator.locks.query();
  // Looks at `isAtWork` again because a run may have begun here during the query, and its state
  // must not be overwritten with "elsewhere".
  if (held.some(({ name }) => name === lockName(zibId)) && !isAtWork(zibId)) await waitForOtherWindow(zibId);
}

async function waitForOtherWindow(zibId: string): Promise<void> {
  statesBySource.set(zibId, { type: "elsewhere" });
  // Without `ifAvailable` this request queues until the other holder lets go, also when its window
  // is closed. The callback only clears the state, and so gives the lock back at once.
  await navigator.locks.request(lockName(zibId), () => statesBySource.delete(zibId));
}

export const forgetFailedRun = (zibId: string): void => {
  if (!isAtWork(zibId)) statesBySource.delete(zibId);
};

async function askLanguage(zibId: string, detected: string): Promise<void> {
  const chosen = await new Promise<string>((choose) => {
    statesBySource.set(zibId, { type: "asking_language", detected, choose });
  });
  // The answer is not returned but stored as a setting, and awaited, so that the run goes on only
  // after it has been set.
  await UserDataStore.overrideAiGenerationLanguage.set(chosen, NOT_FOR_UNDO);
}

function toWorkflowErrorState(error: unknown, failed: PlanRunState | undefined) {
  const failedStep = failed && isStep(failed) ? failed.type : undefined;
  reportErrorToSentry("PDF study plan workflow failed", { extra: { failedStateType: failedStep } }, error);
  const ownMessage = error instanceof Error ? error.message : translate("Failed to generate outline");
  const message = isAiCallError(error) ? getStandardAiErrorMessage(error) : ownMessage;
  return { type: "error" as const, message, isSourceEmpty: error instanceof EmptySourceError, failedStep };
}

/**
 * Lists what is not a step. A new state that is no step has to be added here too, as the compiler
 * doesn't check it and `failedStep` would carry it.
 */
const isStep = (state: PlanRunState): state is { type: PlanStep } =>
  !["asking_language", "elsewhere", "error", "regenerating"].includes(state.type);
