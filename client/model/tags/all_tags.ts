import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { toSearchable } from "#client/runtime/values/remove_diacritics.ts";
import { inSmallLetters } from "#client/runtime/values/texts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "../zib/zib_by_key.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { UsedAsTag } = BuiltInPowerupCode;
const { Pinned } = PowerupSlotCodes.UsedAsTag;

export type TagOrder = "MOST_INSTANCES" | "NAME" | "NEWEST";

/** The tags among these notes. Those of simple tables, and of tables without a name, are none of the user's. Reactive. */
export function sortedTags(
  numberIds: readonly number[],
  search = "",
  knowledgeBaseId = currentKnowledgeBaseId(),
  order: TagOrder = "MOST_INSTANCES",
): ZibObject[] {
  const wanted = toSearchable(search.trim());
  const tags = getZibCollection(knowledgeBaseId).findManyFromNumberIdsAsyncReactive([...numberIds]);
  return tags
    .filter((tag) => !tag.isSimpleTableTag() && !tag.isTextEmpty())
    .map((tag) => ({ tag, name: toSearchable(tag.getTagNameAsString()), rank: rankOf(tag, order) }))
    .filter(({ name }) => name.includes(wanted))
    .sort((a, b) => b.rank - a.rank || a.name.localeCompare(b.name))
    .map(({ tag }) => tag);
}

function rankOf(tag: ZibObject, order: TagOrder): number {
  if (order === "MOST_INSTANCES") return tag.numTypeChildrenZib();
  return order === "NEWEST" ? (tag[ZibFieldKeys.CREATED_AT] ?? 0) : 0;
}

/** It is a check box in tables, and those store "Yes" and "No". */
export const isTagPinned = (tag: ZibObject): boolean => tag.getPowerupProperty(UsedAsTag, Pinned) === "Yes";

export const setIsTagPinned = (tag: ZibObject, isPinned: boolean): Promise<void> =>
  tag.setPowerupPropertyAsEnum(UsedAsTag, Pinned, isPinned ? "Yes" : "No");

/** "project" is the tag "Project", if there is none that is written so. Of several with one name the oldest counts. */
class TagsByName {
  private readonly exact = new Map<string, ZibObject>();
  private readonly inSmallLetters = new Map<string, ZibObject>();

  constructor(tags: readonly ZibObject[]) {
    for (const tag of oldestFirst(tags.filter((each) => !each.isSimpleTableTag()))) this.add(tag);
  }

  add(tag: ZibObject): void {
    const name = tag.getKeyAsString().trim();
    if (!this.exact.has(name)) this.exact.set(name, tag);
    if (!this.inSmallLetters.has(inSmallLetters(name))) this.inSmallLetters.set(inSmallLetters(name), tag);
  }

  find(name: string): ZibObject | undefined {
    return this.exact.get(name.trim()) ?? this.inSmallLetters.get(inSmallLetters(name.trim()));
  }
}

/** In one pass, for who has many names to look up. */
export async function readTagsByName(knowledgeBaseId = currentKnowledgeBaseId()): Promise<TagsByName> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  return new TagsByName(await getZibCollection(knowledgeBaseId).findManyFromNumberIdsAsync(graph.getTagNumberIds()));
}

/** The tag of that name, wherever it stands, else a note of the top level. */
export const findTagNamed = async (
  name: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> =>
  (await readTagsByName(knowledgeBaseId)).find(name) ?? findZibWithKey([name.trim()], undefined, knowledgeBaseId);

export const getOrCreateTagNamed = async (
  name: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject> =>
  (await findTagNamed(name, knowledgeBaseId)) ?? asyncGetOrCreateZibWithKey([name.trim()], undefined, knowledgeBaseId);

/** The note of that name becomes the tag, if there is one. Nothing for an empty name. */
export async function createTag(
  name: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  if (!name.trim()) return undefined;
  return writeGuarantee("createTag", async () => {
    const tag = await getOrCreateTagNamed(name, knowledgeBaseId);
    await tag.addPowerupByCode(UsedAsTag);
    void recordUsage(Trackables.createTag);
    return tag;
  });
}
