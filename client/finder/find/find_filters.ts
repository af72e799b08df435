import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { LineBelow } from "#client/search/lines_below.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/** A tag or a reference by which the lines of a document can be told apart. */
export interface FindFilter {
  kind: "tag" | "reference";
  zibId: string;
  name: string;
  /** How many lines have it. */
  count: number;
}

/** More would be a list to search in. */
const MOST_OFFERED = 50;

/** What the lines have, the most frequent first. */
export async function readFilters(lines: readonly LineBelow[]): Promise<FindFilter[]> {
  const tags = countEach(lines.flatMap(({ tagIds }) => tagIds)).map(([zibId, count]) => ({
    kind: "tag",
    zibId,
    count,
  }));
  const references = countEach(lines.flatMap(({ referenceIds }) => referenceIds)).map(([zibId, count]) => {
    return { kind: "reference", zibId, count };
  });
  const found = [...tags, ...references] as Omit<FindFilter, "name">[];
  const ids = new Set(found.map(({ zibId }) => zibId));
  const zibs = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findManyAsync([...ids]);
  const names = new Map(zibs.map((zib) => [zib._id, zib.isPowerupHiddenInEditor() ? "" : zib.getKeyAsString().trim()]));
  return found.map((filter) => ({ ...filter, name: names.get(filter.zibId) ?? "" })).filter(({ name }) => name !== "");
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

function countEach(ids: readonly string[]): [id: string, count: number][] {
  const counts = new Map<string, number>();
  for (const id of ids) counts.set(id, (counts.get(id) ?? 0) + 1);
  return [...counts].sort(([, one], [, other]) => other - one).slice(0, MOST_OFFERED);
}
