/*
 * Shows filters as two strips of toggle buttons: those that are applied, and those that could
 * still be added. It keeps no state of its own. A click works out the whole next list of filters
 * and hands it to the caller, and the strips change once a new state comes in from above. One
 * component draws both strips, and a strip without filters vanishes together with its title.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import type { FindState } from "./document_find.ts";
import { type FindFilter, isSameFilter, labelOfFilter } from "./find_filters.ts";

interface FilterChipsProps {
  state: FindState;
  /** Not only those that are applied. */
  offersMore: boolean;
  /**
   * Takes the complete list that applies from then on, not just the filter clicked. With A and B
   * applied, a click on A passes [B], and a click on an offered C passes [A, B, C].
   */
  choose(filters: readonly FindFilter[]): void;
}

/** More would be a list to search in. */
const MOST_OFFERED = 100;

/** The tags and references in a document: a click shows only the lines that have one, another click all again. */
export function FilterChips({ state: { filters, chosenFilters }, offersMore, choose }: FilterChipsProps): ReactElement {
  // Compares kind and id, since counts differ between copies: a tag chosen at 12 lines is still
  // the same tag at 3.
  const isChosen = (filter: FindFilter) => chosenFilters.some((chosen) => isSameFilter(chosen, filter));
  return (
    <>
      <ChipStrip
        title={translate("Filters Applied")}
        filters={chosenFilters}
        isChosen
        onClick={(filter) => choose(chosenFilters.filter((chosen) => !isSameFilter(chosen, filter)))}
      />
      <ChipStrip
        title={translate("Filters Available")}
        filters={offersMore ? filters.filter((filter) => !isChosen(filter)).slice(0, MOST_OFFERED) : []}
        onClick={(filter) => choose([...chosenFilters, filter])}
      />
    </>
  );
}

interface ChipStripProps {
  title: string;
  filters: readonly FindFilter[];
  isChosen?: boolean;
  onClick(filter: FindFilter): void;
}

function ChipStrip({ title, filters, isChosen, onClick }: ChipStripProps): ReactElement | null {
  // Passing an empty list is also how the offered strip is hidden while offersMore is false.
  if (filters.length === 0) return null;
  // The key needs the kind as well as the id, because one id can be in a strip twice, as a tag and
  // as a reference.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div role="group" aria-label={title}>
      <div className="mb-1 text-xs zq-clr-content-tertiary">{title}</div>
      <div className="flex max-h-[70px] flex-wrap gap-1 overflow-y-auto">
        {filters.map((filter, index) => (
          <button
            key={filter.kind + filter.zibId}
            type="button"
            aria-pressed={isChosen ?? false}
            data-test={isChosen ? `ctrl-f-filter-${filter.kind}-${index}` : undefined}
            className={`flex max-w-full items-center gap-1 rounded-sm px-1.5 py-0.5 text-sm ${
              isChosen
                ? "zq-clr-background-accent zq-clr-content-accent"
                : "zq-clr-background-secondary zq-clr-content-secondary hover:zq-clr-content-primary"
            }`}
            // The field keeps the caret.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onClick(filter)}
          >
            <span className="truncate">{labelOfFilter(filter)}</span>
            {isChosen ? <CloseIcon size={12} /> : <span className="zq-clr-content-tertiary">{filter.count}</span>}
          </button>
        ))}
      </div>
    </div>
  );
}
