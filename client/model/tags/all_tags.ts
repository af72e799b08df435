import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createZib } from "../zib/new_zib.ts";
import { getTinyGraph } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { UsedAsTag } = BuiltInPowerupCode;
const { Pinned } = PowerupSlotCodes.UsedAsTag;

/** The user's tags, those with the most instances first. The tags of simple tables are none of them. Reactive. */
export function allTags(
  { search = "", onlyPinned = false } = {},
  knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
): ZibObject[] {
  const wanted = search.trim().toLowerCase();
  const tags: ZibObject[] = getTinyGraph(knowledgeBaseId).getZibTaggedWithPowerupAsyncReactive(UsedAsTag);
  return tags
    .filter((tag) => !tag.isSimpleTableTag() && (!onlyPinned || isTagPinned(tag)))
    .map((tag) => ({ tag, name: tag.getTagNameAsString().toLowerCase(), count: tag.numTypeChildrenZib() }))
    .filter(({ name }) => name.includes(wanted))
    .sort((a, b) => b.count - a.count || a.name.localeCompare(b.name))
    .map(({ tag }) => tag);
}

/** It is a check box in tables, and those store "Yes" and "No". */
export const isTagPinned = (tag: ZibObject): boolean => tag.getPowerupProperty(UsedAsTag, Pinned) === "Yes";

export const setIsTagPinned = (tag: ZibObject, isPinned: boolean): Promise<void> =>
  tag.setPowerupPropertyAsEnum(UsedAsTag, Pinned, isPinned ? "Yes" : "No");

/** Nothing for an empty name. */
export async function createTag(
  name: string,
  knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
): Promise<ZibObject | undefined> {
  if (!name.trim()) return undefined;
  return writeGuarantee("createTag", async () => {
    const tag = await createZib(knowledgeBaseId, { [ZibFieldKeys.KEY]: [name.trim()] });
    await tag.addPowerupByCode(UsedAsTag);
    void recordUsage(Trackables.createTag);
    return tag;
  });
}
