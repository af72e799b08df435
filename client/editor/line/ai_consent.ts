import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/**
 * Whether something of this line may be given to AI: to `lineAi`, `imageReading` or `selectionTalks`. Never of a private one, nor of
 * one about which nothing is known yet.
 */
export function mayAskAi(ai: { enableAIFeatures(): boolean }, zibId: string | undefined): boolean {
  if (!zibId || !ai.enableAIFeatures()) return false;
  const zib = Tracker.nonreactive(() => getZibCollection(currentKnowledgeBaseId()).findOne(zibId));
  return zib !== undefined && !isAnyPrivate([zib]);
}
