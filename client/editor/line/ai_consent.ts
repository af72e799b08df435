import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/**
 * Whether something of this line may be given to AI: to `lineAi`, `imageReading` or `selectionTalks`. Never of a private one, nor of
 * one about which nothing is known yet.
 */
export function mayAskAi(ai: { enableAIFeatures(): boolean }, zibId: string | undefined): boolean {
  if (!zibId || !ai.enableAIFeatures()) return false;
  const zib = Tracker.nonreactive(() => getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId));
  return zib !== undefined && !isAnyPrivate([zib]);
}
