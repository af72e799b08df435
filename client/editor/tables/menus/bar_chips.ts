/*
 * Draws the filter and the sort order of a table as a row of small buttons. Both are read from
 * what is stored, and a press writes a changed copy back through writeFilter or sortTable. Nothing
 * is patched in place: drawChips replaces the whole content of its holder.
 */
import { wordsOfCondition } from "#client/editor/query_builder/filter_words.ts";
import { asGroup, withoutMember } from "#client/editor/query_builder/query_edits.ts";
import { SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import type { TableBlock } from "../table_block.ts";
import { make } from "../view/cell_drawing.ts";
import { iconElement } from "../view/icon_element.ts";
import { sortTable } from "./sorting.ts";
import { storedFilter, writeFilter } from "./stored_filter.ts";

/** By what a table is filtered and sorted. A click changes one of them, its cross takes it away. */
export function drawChips(block: TableBlock, holder: HTMLElement, openFilter: () => void): void {
  holder.replaceChildren(...chipsOfFilter(block, openFilter), ...chipsOfSort(block));
}

function chipsOfFilter(block: TableBlock, change: () => void): HTMLElement[] {
  const stored = storedFilter(block);
  if (!stored) return [];
  const { notes } = block;
  // A condition can name columns as well as other notes, and a column has its name from the table.
  // An id without a note gives undefined.
  const nameOf = (zibId: string) => {
    const zib = notes.find(zibId);
    return zib && (notes.isColumn(zibId) ? notes.nameOf(zib) : zib.getKeyAsString());
  };
  const root = asGroup(stored);
  // The cross removes by position, so index and root have to come from the same drawing.
  return root.exps.map((condition, index) =>
    makeChip(wordsOfCondition(condition, nameOf) ?? translate("More conditions"), {
      change,
      remove: () => void writeFilter(block, withoutMember(root, index)),
    }),
  );
}

/** The one that decides first comes first. */
function chipsOfSort(block: TableBlock): HTMLElement[] {
  const { notes } = block;
  const entries = notes.table?.[ZibFieldKeys.TABLE_SORT] ?? [];
  // The entry that decides is stored last. toReversed makes a copy, so entries keeps the stored
  // order for writing back. A sort by a missing column gets no chip, but stays in what the other
  // chips write.
  return entries.toReversed().flatMap((entry) => {
    const column = notes.find(entry.zibId);
    if (!column) return [];
    const isDown = entry.order === SortDirection.DESCENDING;
    const order = isDown ? SortDirection.ASCENDING : SortDirection.DESCENDING;
    return makeChip(`${notes.nameOf(column)} ${isDown ? "↓" : "↑"}`, {
      // Entries are compared by identity, so the direction turns for this one alone and its rank
      // stays.
      change: () =>
        void sortTable(
          block,
          entries.map((each) => (each === entry ? { ...each, order } : each)),
        ),
      remove: () =>
        void sortTable(
          block,
          entries.filter((each) => each !== entry),
        ),
    });
  });
}

/**
 * Label and cross are siblings, not nested, so a click on the cross does not also set off the
 * change.
 */
function makeChip(text: string, actions: { change(): void; remove(): void }): HTMLElement {
  const label = make("button", "outline-table-chip-label", text);
  label.title = text;
  const cross = make("button", "outline-table-chip-remove", iconElement(CloseIcon, 12));
  cross.ariaLabel = translate("Remove");
  label.addEventListener("click", actions.change);
  cross.addEventListener("click", actions.remove);
  return make("span", "outline-table-chip", label, cross);
}
