import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { type LineAiFeature, lineAi } from "./needs.ts";

/** Whether something of this line may be given to AI. Never of a private one, nor of one about which nothing is known yet. */
export function mayAskAi(feature: LineAiFeature, zibId: string | undefined): boolean {
  if (!zibId || !lineAi().enableAIFeatures(feature)) return false;
  return Tracker.nonreactive(() => {
    const zib = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId);
    return zib !== undefined && !zib.getHasAncestorWithPrivatePowerup();
  });
}
