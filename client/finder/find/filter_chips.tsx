import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import type { FindState } from "./document_find.ts";
import type { FindFilter } from "./find_filters.ts";

interface FilterChipsProps {
  state: FindState;
  choose(filters: readonly FindFilter[]): void;
}

/** The tags and references in a document: a click shows only the lines that have one, another click all again. */
export function FilterChips({ state: { filters, chosenFilters }, choose }: FilterChipsProps): ReactElement {
  const isChosen = (filter: FindFilter) => chosenFilters.some((chosen) => isSame(chosen, filter));
  return (
    <>
      <ChipStrip
        title={translate("Filters Applied")}
        filters={chosenFilters}
        isChosen
        onClick={(filter) => choose(chosenFilters.filter((chosen) => !isSame(chosen, filter)))}
      />
      <ChipStrip
        title={translate("Filters Available")}
        filters={filters.filter((filter) => !isChosen(filter))}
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
  if (filters.length === 0) return null;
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
            <span className="truncate">
              {filter.kind === "tag" && "#"}
              {filter.name}
            </span>
            {isChosen ? <CloseIcon size={12} /> : <span className="zq-clr-content-tertiary">{filter.count}</span>}
          </button>
        ))}
      </div>
    </div>
  );
}

function isSame(one: FindFilter, other: FindFilter): boolean {
  return one.kind === other.kind && one.zibId === other.zibId;
}
