import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { type AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

/** Whether a feature may be offered for these notes. Reactive in the switches. */
export function mayUseAi(zibs: readonly ZibObject[], feature?: AiFeature): boolean {
  return enableAIFeatures(feature) && !isAnyPrivate(zibs);
}

/** What stands below a private note is given to no model. */
export function isAnyPrivate(zibs: readonly ZibObject[]): boolean {
  return Tracker.nonreactive(() => zibs.some((zib) => zib.getHasAncestorWithPrivatePowerup()));
}
