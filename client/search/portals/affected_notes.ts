import type { SearchQuery } from "#client/records/search_query.ts";
import { ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { descendantsInOrder } from "#client/storage/tinygraph/queries/tree.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { conditionsIn } from "../query/matching/matches.ts";

/** What a query can see of other notes than the one that it tests. */
export interface Interests {
  /** References and places reach down to what stands below. */
  inherits: boolean;
  /** Names that texts show. */
  readsNames: boolean;
  /** What portals show where. */
  readsPortals: boolean;
  readsCards: boolean;
  /** What is true today or now. */
  readsClock: boolean;
}

export function interestsOf(query: SearchQuery): Interests {
  const types = new Set(conditionsIn(query).map(({ refType }) => refType));
  const has = (...wanted: string[]) => wanted.some((type) => (types as Set<string>).has(type));
  const readsCards = JSON.stringify(query).includes('"GetCardInfo"');
  return {
    inherits: has("Reference", "Connection", "IsDescendantOf", "InDocument"),
    readsNames: has("Text", "Reference", "Connection", "Number"),
    readsPortals: has("Portal", "Connection", "InDocument"),
    readsCards,
    readsClock: readsCards || has("Date"),
  };
}

export const joinInterests = (all: readonly Interests[]): Interests => ({
  inherits: all.some(({ inherits }) => inherits),
  readsNames: all.some(({ readsNames }) => readsNames),
  readsPortals: all.some(({ readsPortals }) => readsPortals),
  readsCards: all.some(({ readsCards }) => readsCards),
  readsClock: all.some(({ readsClock }) => readsClock),
});

/** Fields that no query reads, such as the rows of portals themselves, are not in here. */
const readFields: ReadonlySet<string> = new Set([
  Z.KEY,
  Z.VALUE,
  Z.PARENT,
  Z.TYPE,
  Z.TYPE_PARENT_DICT,
  Z.APPLIED_POWERUPS,
  Z.POWERUP_SLOTS,
  Z.REPRESENTS_POWERUP,
  Z.ALIASES,
  Z.FIELD_TYPE,
  Z.IS_NOT_SHOWN_IN_EDITOR,
  Z.FORGET,
  Z.ENABLE_BACK_SR,
  Z.DISABLE_FORWARD_CARD,
  Z.DISABLED_CLOZE_IDS,
]);
export const isReadByQueries = (field: string): boolean => readFields.has(field);

/** More are not worth testing one by one. */
export const MANY_NOTES = 5000;
/** A line in a cell, the cell, and the row. */
const LEVELS_OF_TABLE = 3;

/** The note, and what it is part of where it stands in a table. */
export const withRow = ({ graph }: TinyGraph, zib: number): number[] => graph.forest.path(zib).slice(-LEVELS_OF_TABLE);

/**
 * Adds the notes whose answers may be others now that these fields of a note have changed. Without fields anything may have
 * changed. False when there are too many.
 */
export function addAffected(
  affected: Set<number>,
  index: TinyGraph,
  zib: number,
  fields: ReadonlySet<string> | undefined,
  interests: Interests,
): boolean {
  const { graph } = index;
  const has = (...wanted: string[]) => !fields || wanted.some((field) => fields.has(field));
  const add = (zibs: Iterable<number>) => {
    for (const each of zibs) {
      for (const part of withRow(index, each)) affected.add(part);
      if (affected.size > MANY_NOTES) return false;
    }
    return true;
  };
  if (!add([zib])) return false;
  // It may have come with all that stands below it.
  if (interests.inherits && has(Z.PARENT, Z.KEY, Z.VALUE) && !add(descendantsInOrder(graph, zib))) return false;
  if (has(Z.TYPE_PARENT_DICT, Z.REPRESENTS_POWERUP) && !add(reached(graph, zib, LinkType.TAGGED_WITH_THIS)))
    return false;
  if (!interests.readsNames || !has(Z.KEY, Z.ALIASES)) return true;
  // Names show what they refer to in their turn.
  const named = reached(graph, zib, LinkType.BACK_KEY_REFERENCE);
  return add(named) && [zib, ...named].every((each) => add(graph.linkedZibs(each, LinkType.BACK_VALUE_REFERENCE)));
}

function reached(graph: TinyGraph["graph"], zib: number, linkType: number): Set<number> {
  const found = new Set(graph.linkedZibs(zib, linkType));
  for (const each of found) {
    if (found.size > MANY_NOTES) break;
    for (const next of graph.linkedZibs(each, linkType)) found.add(next);
  }
  return found;
}
