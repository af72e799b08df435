import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getOrCreateTagNamed } from "#client/model/tags/all_tags.ts";
import { singletonKey } from "#client/model/zib/derived_fields.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import {
  asyncGetOrCreateZibWithKey,
  findTopLevelZibsWithKey,
  findZibsBySingletonKey,
  findZibWithKey,
} from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { findNotesNamed } from "#client/search/search.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import type { ImportOptions } from "./import_options.ts";
import type { NamedTag } from "./line_kind.ts";

/** Where the notes are looked for that a text names. */
export interface Naming extends Pick<ImportOptions, "ReferenceTextToZibDict" | "TagWithStub"> {
  knowledgeBaseId: string;
  /** The note whose text it is. */
  contextZib?: ZibObject;
}

/** What the names of the latest paste stand for. With nothing for those that no note has. */
let foundIdsByName = new Map<string, string | undefined>();
const tagIdsBesideColumns = new Map<string, string>();
/** More questions at once would only wait for each other. */
const NAMES_AT_ONCE = 200;

/**
 * Looks the notes up that a paste names, wherever they stand. To be called before the write, which must not wait for it.
 * `goesOn`: with a text that comes in several parts. The search doesn't know yet which notes the parts before have made.
 */
export async function findNamedNotes(
  given: readonly string[],
  knowledgeBaseId: string,
  { goesOn = false } = {},
): Promise<void> {
  const found: typeof foundIdsByName = goesOn ? foundIdsByName : new Map();
  // Who has waited long enough goes on with those that are there by then.
  foundIdsByName = found;
  const names = given.filter((name) => !found.has(compared(name)));
  if (names.length === 0) return;
  await findNotesNamed(new Set(names.map(compared)), knowledgeBaseId, (name, zibId) => found.set(name, zibId));
  // The search has not heard yet of those that were written a moment ago.
  await flushAllBackgroundJobs("findNamedNotes");
  const others = [...new Set(names)].filter((name) => !found.has(compared(name)));
  for (let i = 0; i < others.length; i += NAMES_AT_ONCE) {
    await Promise.all(
      others.slice(i, i + NAMES_AT_ONCE).map(async (name) => {
        const [zib] = await findTopLevelZibsWithKey([name], knowledgeBaseId);
        if (zib || !found.has(compared(name))) found.set(compared(name), zib?._id);
      }),
    );
  }
}

const compared = (name: string) => name.trim().toLowerCase();

/** For who has made a note of that name by another way, before the texts come that name it. */
export function keepNamedNote(name: string, zib: ZibObject): void {
  foundIdsByName.set(compared(name), zib._id);
}

/** `keyOfNew` is asked only when no note of that name is known. */
export async function getOrCreateZibByText(
  name: string,
  keyOfNew: () => Promise<RichText>,
  naming: Naming,
): Promise<ZibObject> {
  const { knowledgeBaseId, TagWithStub } = naming;
  const known = listedZib(name, naming)?._id ?? foundIdsByName.get(compared(name));
  const isNew = !known && foundIdsByName.has(compared(name));
  // It may have been found for another knowledge base, or removed since.
  const zib = known && (await getZibCollection(knowledgeBaseId).findOneAsync(known));
  if (zib) return zib;
  const key = await keyOfNew();
  const isStub = TagWithStub && (isNew || !(await findZibWithKey(key, undefined, knowledgeBaseId)));
  // To look for each of thousands once more would take half a minute.
  const named = isNew
    ? await createZib(knowledgeBaseId, { key })
    : await asyncGetOrCreateZibWithKey(key, undefined, knowledgeBaseId);
  if (isStub) await named.addTypeParent(await asyncGetOrCreateZibWithKey(["Stub"], undefined, knowledgeBaseId));
  foundIdsByName.set(compared(name), named._id);
  return named;
}

/** Which of its further names the text has used, so that the text reads as it was written. */
export function aliasNamed(name: string, zib: ZibObject): string | undefined {
  const wanted = compared(name);
  if (compared(zib.getKeyAsString()) === wanted) return undefined;
  const textOf = (alias: string | RichText) => (typeof alias === "string" ? alias : richTextToString(alias));
  return zib.getAliases().find(({ alias }) => compared(textOf(alias)) === wanted)?.aliasId;
}

/** Of several notes with one name, the one whose common ancestor with the text's own note stands highest. */
function listedZib(name: string, { ReferenceTextToZibDict, contextZib }: Naming): ZibObject | undefined {
  const listed = ReferenceTextToZibDict?.get(name) ?? [];
  if (!contextZib || listed.length < 2) return listed[0];
  const depthOfCommon = (zib: ZibObject) => {
    const common = zib.greatestCommonAncestor(contextZib, { reactive: false });
    return (common && getZibCollection(zib.owner).findOne(common, { reactive: false })?.depth()) || 0;
  };
  return listed.reduce((best, zib) => (depthOfCommon(zib) < depthOfCommon(best) ? zib : best));
}

export async function tagOf({ id, name, parentId }: NamedTag, naming: Naming): Promise<ZibObject> {
  if (parentId) return asyncGetOrCreateZibWithKey([name], parentId, naming.knowledgeBaseId);
  const tag = id ? await getZibCollection(naming.knowledgeBaseId).findOneAsync(id) : undefined;
  if (tag) return tag;
  const named = await getOrCreateZibByText(name, async () => [name], naming);
  return (await isOfTable(named)) ? tagBesideColumn(name, naming.knowledgeBaseId) : named;
}

/** A column, its options and the values in it are no tags, unless somebody has tagged notes with one. */
async function isOfTable(zib: ZibObject): Promise<boolean> {
  if (zib.numTypeChildrenZib() > 0) return false;
  const isColumnOrOption = (await zib.getAncestorsAsync()).some((each) => each.getIsSlot());
  return isColumnOrOption || (await zib.getSlotThisRepresentsAsync()) !== undefined;
}

/** What thousands of lines may have is looked for once. */
async function tagBesideColumn(name: string, knowledgeBaseId: string): Promise<ZibObject> {
  const known = tagIdsBesideColumns.get(compared(name));
  const zib = known && (await getZibCollection(knowledgeBaseId).findOneAsync(known));
  // It may have got another name since.
  if (zib && compared(zib.getKeyAsString()) === compared(name)) return zib;
  const tag = await getOrCreateTagNamed(name, knowledgeBaseId);
  tagIdsBesideColumns.set(compared(name), tag._id);
  return tag;
}

/** The one note that stands for an address, and so gathers all that links there. */
export async function getOrCreateLinkZib(address: string, knowledgeBaseId: string): Promise<ZibObject> {
  const { Link } = BuiltInPowerupCode;
  const [existing] = await findZibsBySingletonKey(knowledgeBaseId, singletonKey(Link, address));
  if (existing) return existing;
  const zib = await createZib(knowledgeBaseId, { key: [address] });
  await zib.setPowerupProperty(Link, PowerupSlotCodes.Link.URL, [address]);
  return zib;
}
