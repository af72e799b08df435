import type { SearchQuery } from "#client/records/search_query.ts";
import { queryExpressionDefinitionByType } from "#client/search/query/query_expressions.ts";
import { EMPTY_FILTER_EXPRESSION } from "#client/search/query/query_trees.ts";
import { takesValue, wordIn } from "./condition_words.ts";

/** What the builder shows without a query. */
export const STANDARD_QUERY: SearchQuery = { exp: "And", exps: [EMPTY_FILTER_EXPRESSION] };

export type QueryGroup = Extract<SearchQuery, { exp: "And" | "Or" }>;

export const isGroup = (query: SearchQuery): query is QueryGroup => query.exp === "And" || query.exp === "Or";

/** A group of conditions on one column asks the same as conditions on the column in a group, which have rows to be edited in. */
export function withColumnInside(query: SearchQuery): SearchQuery {
  if (query.exp !== "GetSlot") return query;
  const ofColumn = (exps: SearchQuery) => withColumnInside({ ...query, exps });
  const { exps: inner } = query;
  if (inner.exp === "Not") return { exp: "Not", exp1: ofColumn(inner.exp1) };
  return isGroup(inner) ? { exp: inner.exp, exps: inner.exps.map(ofColumn) } : query;
}

/** The root is a group, so that there is always a place for one more condition. */
export function toRoot(query: SearchQuery): { root: SearchQuery; wasNegated: boolean } {
  if (query.exp === "Not") return { root: { exp: "And", exps: [query.exp1] }, wasNegated: true };
  return { root: query.exp === "Expression" ? { exp: "And", exps: [query] } : query, wasNegated: false };
}

export const asGroup = (query: SearchQuery): QueryGroup =>
  query.exp === "And" ? query : { exp: "And", exps: [query] };

export function withMember(group: QueryGroup, index: number, member: SearchQuery): QueryGroup {
  return { ...group, exps: group.exps.map((each, at) => (at === index ? member : each)) };
}

export function withoutMember(group: QueryGroup, index: number): QueryGroup {
  return { ...group, exps: group.exps.filter((_, at) => at !== index) };
}

export function addMember(group: QueryGroup, member: SearchQuery): QueryGroup {
  return { ...group, exps: [...group.exps, member] };
}

/** "Is Not" on and off. */
export function toggleNot(query: SearchQuery): SearchQuery {
  return query.exp === "Not" ? query.exp1 : { exp: "Not", exp1: query };
}

/**
 * Whether a query can find anything. Some conditions only narrow down what others have found, such as "In Document", and so
 * does all that is negated.
 */
export function findsNotes(query: SearchQuery): boolean {
  switch (query.exp) {
    case "And":
      return query.exps.some(findsNotes);
    case "Or":
      return query.exps.some(findsNotes);
    case "Not":
      return false;
    case "GetSlot":
      return findsNotes(query.exps);
    case "GetCardInfo":
      return true;
    default:
      return !queryExpressionDefinitionByType.get(query.refType)?.isSecondary && !isBlank(query);
  }
}

/**
 * Without the conditions that nobody has filled in yet. They hold for every note: in "any of these", the first one would list
 * everything until it has a value.
 */
export function withoutBlanks(query: SearchQuery): SearchQuery {
  return without(query, (each) => each.exp === "Expression" && isBlank(each));
}

/** Without what it asks of a column that goes. */
export function withoutColumn(query: SearchQuery, columnId: string): SearchQuery {
  return without(query, (each) => each.exp === "GetSlot" && each.slotZibId === columnId);
}

/** Without conditions on numbers that more than one number meets. */
export function withoutBounds(query: SearchQuery): SearchQuery {
  const isNumber = (each: SearchQuery): boolean =>
    each.exp === "GetSlot" ? isNumber(each.exps) : each.exp === "Expression" && each.refType === "Number";
  return without(query, (each) =>
    each.exp === "Not" ? isNumber(each.exp1) : isNumber(each) && "refType" in each && wordIn(each) !== "is",
  );
}

type QueryTest = (query: SearchQuery) => boolean;

const without = (query: SearchQuery, isLeftOut: QueryTest): SearchQuery =>
  pruned(query, isLeftOut) ?? { exp: "And", exps: [] };

function pruned(query: SearchQuery, isLeftOut: QueryTest): SearchQuery | undefined {
  if (isLeftOut(query)) return undefined;
  switch (query.exp) {
    case "And":
    case "Or": {
      const exps = query.exps.flatMap((each) => pruned(each, isLeftOut) ?? []);
      return exps.length > 0 ? { ...query, exps } : undefined;
    }
    case "Not": {
      const exp1 = pruned(query.exp1, isLeftOut);
      return exp1 && { ...query, exp1 };
    }
    case "GetSlot":
      return pruned(query.exps, isLeftOut) && query;
    case "GetCardInfo":
      return pruned(query.exp1, isLeftOut) && query;
    default:
      return query;
  }
}

function isBlank(query: Extract<SearchQuery, { exp: "Expression" }>): boolean {
  if (!takesValue(query)) return false;
  switch (query.refType) {
    case "Text":
    case "Number":
      return !query.text?.trim();
    case "Date":
      return !query.relativeDateModifier && !query.date && !query.dateRelativeMatcher;
    case "MultiSelect":
    case "SingleSelect":
      return !query.zibIds?.some(Boolean);
    case "HasPowerup":
    case "HasPowerupSlotValue":
      return !query.powerupCode;
    default:
      return !("zibId" in query && query.zibId);
  }
}

/** The tags that all results have: what can be said of their columns can be asked. */
export function tagsIn(query: SearchQuery | undefined): string[] {
  if (query?.exp === "And") return query.exps.flatMap(tagsIn);
  const isTag = query?.exp === "Expression" && (query.refType === "Tag" || query.refType === "TagWithoutInheritance");
  return isTag && query.zibId ? [query.zibId] : [];
}

/** All notes with a tag, and nothing else is asked of them. */
export function isOneTag(query: SearchQuery): boolean {
  if (query.exp === "And") return query.exps.length === 1 && isOneTag(query.exps[0]!);
  return tagsIn(query).length === 1;
}
