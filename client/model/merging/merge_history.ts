import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getTinyGraphAsync } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface MergeHistory {
  zibIdsMergedIntoThis(): string[];
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends MergeHistory {}
}

defineZibMethods<MergeHistory>(
  {},
  {
    zibIdsMergedIntoThis() {
      return Object.keys(this[ZibFieldKeys.MERGE_HISTORY] ?? {});
    },
  },
);

/** The Zib that a removed one was merged into. */
export async function findZibThisWasMergedInto(zibId: string, knowledgeBaseId: string): Promise<string | undefined> {
  return (await getTinyGraphAsync(knowledgeBaseId)).findZibThisWasMergedInto(zibId);
}

type MergeStep = (survivor: ZibObject, merged: readonly ZibObject[]) => Promise<void>;
export const mergeSteps = new Set<MergeStep>();

/** What features keep about Zibs elsewhere, such as cards, passes to the survivor, in the same write. */
export function whenZibsMerge(step: MergeStep): () => void {
  mergeSteps.add(step);
  return () => mergeSteps.delete(step);
}
