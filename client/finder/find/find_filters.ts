import { readTriggers } from "#client/editor/line/input/lookup_triggers.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { LineBelow } from "#client/search/lines_below.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";

/** A tag or a reference by which the lines of a document can be told apart. */
export interface FindFilter {
  kind: "tag" | "reference";
  zibId: string;
  name: string;
  /** How many lines have it. */
  count: number;
}

/** Of each kind. Every one has to be loaded for its name. */
const MOST_KNOWN = 500;

/** What the lines have, the most frequent first. */
export async function readFilters(
  lines: readonly LineBelow[],
  knowledgeBaseId: KnowledgeBaseId,
): Promise<FindFilter[]> {
  const found = (["tag", "reference"] as const).flatMap((kind) =>
    [...countEach(lines, kind)]
      .sort(([, one], [, other]) => other - one)
      .slice(0, MOST_KNOWN)
      .map(([zibId, count]) => ({ kind, zibId, count })),
  );
  const ids = new Set(found.map(({ zibId }) => zibId));
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...ids]);
  const names = new Map(zibs.map((zib) => [zib._id, zib.isPowerupHiddenInEditor() ? "" : zib.getKeyAsString().trim()]));
  return found.map((filter) => ({ ...filter, name: names.get(filter.zibId) ?? "" })).filter(({ name }) => name !== "");
}

/** Those that leave at least one of the lines, each with how many. */
export function filtersAmong(lines: readonly LineBelow[], filters: readonly FindFilter[]): FindFilter[] {
  const counts = { tag: countEach(lines, "tag"), reference: countEach(lines, "reference") };
  return filters
    .map((filter) => ({ ...filter, count: counts[filter.kind].get(filter.zibId) ?? 0 }))
    .filter(({ count }) => count > 0);
}

/** One of the tags, and all of the references. */
export function passesFilters({ tagIds, referenceIds }: LineBelow, filters: readonly FindFilter[]): boolean {
  const tags = filters.filter(({ kind }) => kind === "tag");
  const references = filters.filter(({ kind }) => kind === "reference");
  return (
    (tags.length === 0 || tags.some(({ zibId }) => tagIds.includes(zibId))) &&
    references.every(({ zibId }) => referenceIds.includes(zibId))
  );
}

export function isSameFilter(one: FindFilter, other: FindFilter): boolean {
  return one.kind === other.kind && one.zibId === other.zibId;
}

export function labelOfFilter({ kind, name }: FindFilter): string {
  return kind === "tag" ? `#${name}` : name;
}

/** The end of a query from the signs on with which a tag or a reference begins in a line. */
export function filterBeingTyped(query: string): { kind: FindFilter["kind"]; name: string; rest: string } | undefined {
  const triggers = readTriggers();
  const [tag, reference] = [triggers.tag, triggers.reference].map((sign) => query.lastIndexOf(sign + sign));
  const start = Math.max(tag, reference);
  if (start < 0) return undefined;
  return { kind: start === tag ? "tag" : "reference", name: query.slice(start + 2), rest: query.slice(0, start) };
}

/** What to look for meanwhile: signs and the beginning of a name stand in no line, and a filter would hide them all. */
export function withoutTypedFilter(query: string, filters: readonly FindFilter[]): string {
  const typed = filterBeingTyped(query);
  const begun = typed?.name.toLowerCase() ?? "";
  const isOffered = filters.some(({ kind, name }) => kind === typed?.kind && name.toLowerCase().includes(begun));
  return typed && isOffered ? typed.rest : query;
}

function countEach(lines: readonly LineBelow[], kind: FindFilter["kind"]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { tagIds, referenceIds } of lines) {
    for (const id of kind === "tag" ? tagIds : referenceIds) counts.set(id, (counts.get(id) ?? 0) + 1);
  }
  return counts;
}
