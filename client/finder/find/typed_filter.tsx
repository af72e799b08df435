/*
 * Looks in the query for a filter that is being typed, and offers the document's filters of that
 * kind which are not chosen yet, matched by name. The hook keeps only the active row; the query
 * belongs to the caller, who gets the chosen filter and the remaining text through `choose`. The
 * caller should pass keys to `takeKey` before handling them itself, since the list uses Enter and
 * Tab too.
 */
import { type KeyboardEvent, type ReactElement, useMemo, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useFuzzySearch } from "#client/ui/hooks/use_fuzzy_search.ts";
import { moveActiveIndex, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import type { FindState } from "./document_find.ts";
import { type FindFilter, filterBeingTyped, isSameFilter, labelOfFilter } from "./find_filters.ts";

const MOST_SUGGESTED = 6;
const byName = { textOf: ({ name }: FindFilter) => name };

interface TypedFilter {
  list: ReactElement | null;
  /** Answers whether the key was the list's. */
  takeKey(event: KeyboardEvent): boolean;
}

/** Offers the document's tags and references while one is typed into the query. `choose` gets the query without it. */
export function useTypedFilter(
  query: string,
  { allFilters, chosenFilters }: FindState,
  choose: (filter: FindFilter, rest: string) => void,
): TypedFilter {
  const typed = filterBeingTyped(query);
  const kind = typed?.kind;
  const data = useMemo(
    () => allFilters.filter((each) => each.kind === kind && !chosenFilters.some((other) => isSameFilter(each, other))),
    [allFilters, chosenFilters, kind],
  );
  const offered = useFuzzySearch({ data, query: typed?.name, options: byName }).result.slice(0, MOST_SUGGESTED);
  const [active, setActive] = useState({ query, index: 0 });
  // Returns only after all hooks have run, as their order must not change between renders.
  if (!typed || offered.length === 0) return { list: null, takeKey: () => false };

  // An index counts only for the query it was set with. If row 2 was active for "x", typing "xy"
  // makes the first row active without a reset. The length check covers a list that shrinks under
  // the same query.
  const activeIndex = active.query === query && active.index < offered.length ? active.index : 0;
  const activate = (index: number) => setActive({ query, index });
  const take = (index: number) => choose(offered[index], typed.rest);
  return {
    list: (
      <div className="-mx-1.5 -my-1 text-ui">
        <SuggestionList
          aria-label={translate("Filters Available")}
          suggestions={offered.map((filter) => ({ id: filter.zibId, label: labelOfFilter(filter) }))}
          activeIndex={activeIndex}
          onActivate={activate}
          onChoose={take}
        />
      </div>
    ),
    takeKey({ key }) {
      const next = moveActiveIndex(key, activeIndex, offered.length);
      // Compared with undefined because 0 is a valid row.
      if (next !== undefined) activate(next);
      else if (key === "Enter" || key === "Tab") take(activeIndex);
      else return false;
      return true;
    },
  };
}
