import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { coursesOfSources } from "../../needs.ts";
import { changeLearnPdfUserState, mergeLearnPdfState } from "../state/source_state.ts";

const refusals = new ReactiveMap<string, string>("refusedPlans");

/** Reactive. Why the class didn't get the plan that it was promised, until the user has answered. */
export const refusalOfPlan = (sourceId: string): string | undefined => refusals.get(sourceId);
export const forgetRefusal = (sourceId: string): void => void refusals.delete(sourceId);

/** A panel that opens meanwhile sends them no second time. */
const onTheirWay = new Set<string>();

/** Sends a finished plan to the class that was promised it, whatever is on screen by then. */
export async function sendPromisedPlan(source: ZibObject): Promise<void> {
  const state = mergeLearnPdfState(source._id, source);
  const classId = state?.sharedLearningOutlineClassId ? undefined : state?.pendingSharedLearningOutlineClassId;
  if (!classId || state?.sectionOrder.length === 0 || onTheirWay.has(source._id)) return;
  onTheirWay.add(source._id);
  try {
    const refusal = await coursesOfSources()
      .sharePlan?.(source, classId)
      .catch((error) => {
        captureException(error, { extra: { what: "PDF course share attachment failed" } });
        return messageOf(error);
      });
    await changeLearnPdfUserState(source._id, { pendingSharedLearningOutlineClassId: undefined });
    if (refusal) refusals.set(source._id, refusal);
  } finally {
    onTheirWay.delete(source._id);
  }
}
