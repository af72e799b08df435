import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { isInteractiveLearnOn } from "#client/settings/experiments/feature_switches.ts";

/** Why the days in these notes must not be looked for. They are asked again after everything slow: switches and folders change. */
export function reasonAgainstReading(zibs: readonly ZibObject[]): string | undefined {
  return Tracker.nonreactive(() => {
    if (!isAiTutorEnabled()) return translate("Enable AI Tutor in Settings to analyze your course schedule.");
    if (!isInteractiveLearnOn()) return translate("Course schedule import is unavailable outside Interactive Learn.");
    if (isAnyPrivate(zibs)) return translate("Private materials cannot be analyzed. Choose a non-private schedule.");
    return undefined;
  });
}

export const mayReadSchedules = (zibs: readonly ZibObject[]): boolean => reasonAgainstReading(zibs) === undefined;
