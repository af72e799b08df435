import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { applySetChanges } from "#client/storage/documents/nested_fields.ts";
import { getTinyGraphAsync } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

const { MERGE_HISTORY } = ZibFieldKeys;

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
      return Object.keys(this[MERGE_HISTORY] ?? {});
    },
  },
);

/** The Zibs that a document, or a change of one, says were merged into it. Merges that were taken back leave empty entries. */
export function mergedIdsIn(changes: ChangeSet): string[] {
  if (!Object.keys(changes).some((path) => path.startsWith(MERGE_HISTORY))) return [];
  const { [MERGE_HISTORY]: history } = applySetChanges({} as Pick<ZibDocument, typeof MERGE_HISTORY>, changes);
  return Object.entries(history ?? {}).flatMap(([zibId, entry]) => (entry?.m ? zibId : []));
}

/** The Zib that a removed one was merged into. */
export async function findZibThisWasMergedInto(zibId: string, knowledgeBaseId: string): Promise<string | undefined> {
  return (await getTinyGraphAsync(knowledgeBaseId)).findZibThisWasMergedInto(zibId);
}

/** `keepsCard`: lines were joined, and the survivor goes on asking what it has asked before. */
type MergeStep = (survivor: ZibObject, merged: readonly ZibObject[], keepsCard: boolean) => Promise<void>;
export const mergeSteps = new Set<MergeStep>();

/** What features keep about Zibs elsewhere, such as cards, passes to the survivor, in the same write. */
export function whenZibsMerge(step: MergeStep): () => void {
  mergeSteps.add(step);
  return () => mergeSteps.delete(step);
}
