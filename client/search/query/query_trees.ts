import type { RichText } from "#client/records/rich_text.ts";
import { type SearchQuery, TextMatcherType } from "#client/records/search_query.ts";
import { parseQueryTextToSearchQuery, searchQueryToText } from "./query_text.ts";

/** A condition that its author hasn't filled in yet. Holds for every note. */
export const EMPTY_FILTER_EXPRESSION: SearchQuery = {
  exp: "Expression",
  refType: "Text",
  matcherType: TextMatcherType.Contains,
  text: "",
};

/** Whether a tree narrows nothing down. As a filter it is then cleared instead of stored. */
export function queryIsEmpty(query: SearchQuery): boolean {
  switch (query.exp) {
    case "And":
    case "Or":
      return query.exps.every(queryIsEmpty);
    case "Not":
      return queryIsEmpty(query.exp1);
    // A column that was chosen stays in the filter, also before its condition is filled in.
    case "GetSlot":
    case "GetCardInfo":
      return false;
    default: {
      if (query.refType !== "Text") return false;
      const asksForEmpty = query.matcherType === "isEmpty" || query.matcherType === "isNotEmpty";
      return !asksForEmpty && !query.text?.trim();
    }
  }
}

/** What a row of chips can show, the conditions right under the root, and the groups that need the query builder. */
export function splitSearchQuery(query: SearchQuery): { simpleQuery?: SearchQuery; advancedQuery?: SearchQuery } {
  const members = query.exp === "And" ? query.exps : [query];
  const simple = members.filter(isSimple);
  const advanced = members.filter((member) => !isSimple(member));
  return {
    ...(simple.length > 0 && { simpleQuery: { exp: "And", exps: simple } }),
    ...(advanced.length > 0 && {
      advancedQuery: advanced.length === 1 ? advanced[0]! : { exp: "And", exps: advanced },
    }),
  };
}

function isSimple(query: SearchQuery): boolean {
  if (query.exp === "GetSlot") return isSimple(query.exps);
  if (query.exp === "GetCardInfo") return isSimple(query.exp1);
  return query.exp === "Expression";
}

/** The same text for the same conditions in another order. What can't be read stays as it is. */
export function canonicalSearchQueryText(text: RichText): RichText {
  try {
    const query = parseQueryTextToSearchQuery(text);
    const canonical = query && canonicalTree(query);
    return canonical ? searchQueryToText(canonical) : text;
  } catch {
    return text;
  }
}

function canonicalTree(query: SearchQuery): SearchQuery | undefined {
  if (query.exp !== "And" && query.exp !== "Or") return query;
  if (query.exps.length < 2) return query.exps[0];
  // A group in one of its own kind says nothing more.
  const members = query.exps.flatMap((each) => {
    const member = canonicalTree(each);
    return member?.exp === query.exp && "exps" in member ? (member.exps as SearchQuery[]) : (member ?? []);
  });
  const textByMember = new Map(members.map((member) => [member, JSON.stringify(member)]));
  const inOrder = (a: SearchQuery, b: SearchQuery) => (textByMember.get(a)! < textByMember.get(b)! ? -1 : 1);
  return { exp: query.exp, exps: members.sort(inOrder) };
}
