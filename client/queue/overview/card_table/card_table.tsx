/*
 * Shows the cards that the stored filter leaves as a table with sorting, a choice of columns and a
 * selection. The filter lives in `FastSession`: controls write it there, and the change comes back
 * through the hook and `useCardList` as a new list of card numbers. Sort, selection and the
 * one-line mode are state of the component and are lost with it. `MeasuredRows` asks for rows by
 * index, and each row reads its own card. The selection holds card numbers, not positions, so it
 * outlasts a change of order.
 */
import { type ReactElement, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { RecordedWrite } from "#client/model/undo/undo_history.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { type CardTableFilter, FastSession } from "#client/settings/fast_session.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { MeasuredRows } from "#client/ui/display/measured_rows.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import {
  AlignJustifyIcon,
  ChevronDownIcon,
  ChevronUpIcon,
  DisableFlashcardIcon,
  LayersIcon,
  TwoColumnsIcon,
} from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { usePageUndo } from "#client/ui/registries/page_undo.ts";
import {
  type CardTableColumn,
  cardTableColumns,
  cardTableSelectedColumns,
  gridOf,
  isColumnShown,
} from "./card_columns.tsx";
import { getDefaultCardTableFilter, isFiltered } from "./card_filter.ts";
import type { CardTableSort } from "./card_list.ts";
import { CardRow } from "./card_row.tsx";
import { FilterBar } from "./filter_bar.tsx";
import { SelectionBar } from "./selection_bar.tsx";
import { useCardList } from "./use_card_list.ts";
import { useTableKeys } from "./use_table_keys.ts";

/**
 * A row with one line of text: 11 px of padding above and below, a line of 20 px and a border of 1
 * px make 43. Rows that wrap are taller, so this is only the usual height. `LoadingRows` repeats
 * the number in its class.
 */
const ROW_HEIGHT = 43;
/** Below this width a pane shows fewer columns. */
const NARROW = 820;

const { DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET, KEY, VALUE } = ZibFieldKeys;
const switches = [DISABLE_FORWARD_CARD, DISABLED_CLOZE_IDS, ENABLE_BACK_SR, FORGET];
/**
 * Asks whether the field was written, not what it holds: `in` also finds a field that was set to
 * undefined. A write without `after` changes no words.
 */
const changesWords = ({ after = {} }: RecordedWrite) => KEY in after || VALUE in after;
/**
 * The keys for undo take that back: nobody remembers which of a thousand selected cards were on before. Whoever writes into a table
 * switches cards as well, and would lose their words unseen.
 */
const switchesCards = ({ after = {}, isWhole }: RecordedWrite, ofStep: readonly RecordedWrite[]) =>
  !isWhole && switches.some((field) => field in after) && !ofStep.some(changesWords);

/**
 * There are three cases. Left out, the table draws its own heading with the numbers in it. With
 * `null` it draws neither, which suits a place that isn't mounted yet. With an element the numbers
 * go there through a portal.
 */
interface CardTableProps {
  /** Where the numbers of cards stand, if another screen has a place for them. */
  figuresPlace?: HTMLElement | null;
}

/** The cards that `FastSession.cardTableFilter` leaves. */
export function CardTable({ figuresPlace }: CardTableProps): ReactElement {
  const knowledgeBaseId = useReactive(currentKnowledgeBaseId, [], "owner");
  const filter = FastSession.cardTableFilter.useHook();
  // Merges into the filter as it is stored now, not as it was last rendered. So two changes in a
  // row don't undo each other, and the callback can stay the same for good.
  const setFilter = useCallback((change: Partial<CardTableFilter>) => {
    FastSession.cardTableFilter.set({ ...FastSession.cardTableFilter.getNonReactive(), ...change });
  }, []);
  usePageUndo(switchesCards);
  const [sort, setSort] = useState<CardTableSort>();
  const [isOneLine, setOneLine] = useState(false);
  const { list, isLoading } = useCardList(knowledgeBaseId, filter, sort);

  const chosen = cardTableSelectedColumns.useHook();
  const all = useMemo(cardTableColumns, []);
  const pane = useRef<HTMLDivElement>(null);
  const [isNarrow, setNarrow] = useState(false);
  // Called once before the first paint, so that a narrow pane doesn't flash all its columns, and
  // then at each change of size. 819 px is narrow, 820 is not. As only the boolean is kept, most
  // steps of a resize render nothing anew.
  const measure = useCallback(() => setNarrow(pane.current!.clientWidth < NARROW), []);
  useLayoutEffect(measure, [measure]);
  useResizeObserver(pane, measure);
  // Has to stay the same array between renders: each `CardRow` is memoized and reads its cells
  // anew when `columns` changes.
  const columns = useMemo(
    () => all.filter((column) => isColumnShown(column, chosen, isNarrow)),
    [all, chosen, isNarrow],
  );

  const grid = useMemo(() => gridOf(columns), [columns]);

  // May still hold cards that have left the list. `meant` below is the part that is listed, and
  // the selection bar gets that one.
  const [selected, setSelected] = useState<ReadonlySet<number>>(new Set());
  const lastSelected = useRef<number>(undefined);
  // Read through a ref so that `select` needn't change with the list. A new `select` would render
  // every visible row again.
  const cards = useLatestRef(list?.cards);
  // A plain click toggles one card; a range only adds. With 7, 3, 9, 4 listed and 3 clicked last,
  // shift and a click on 4 give the positions 1 and 3, so 3, 9 and 4 are added. It works upwards
  // too, as the smaller position comes first. Where no card was clicked before, or that one is no
  // longer listed, `from` is -1 and shift toggles like a plain click.
  const select = useCallback(
    (card: number, toRange: boolean) => {
      const listed = cards.current ?? new Uint32Array();
      const from = lastSelected.current === undefined ? -1 : listed.indexOf(lastSelected.current);
      // Set only after `from` was read from it. The function given to `setSelected` may run later,
      // when the ref already names this card, so it must not read the ref itself.
      lastSelected.current = card;
      setSelected((before) => {
        const after = new Set(before);
        if (toRange && from >= 0) {
          const to = listed.indexOf(card);
          for (const each of listed.subarray(Math.min(from, to), Math.max(from, to) + 1)) after.add(each);
        } else if (!after.delete(card)) after.add(card);
        return after;
      });
    },
    [cards],
  );
  const clearSelection = useCallback(() => setSelected(new Set()), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each other filter
  useEffect(clearSelection, [filter, knowledgeBaseId]);
  // While a filter looks for its cards, "all" are still those from before. Later the list loads as often as cards change.
  const [listedFilter, setListedFilter] = useState<CardTableFilter>();
  // Remembers the last filter whose list is complete. Filters are compared as objects, and each
  // change makes a new one, so the selection bar disappears until its list is there. When the same
  // filter merely loads again, the bar stays.
  useEffect(() => {
    if (!isLoading) setListedFilter(filter);
  }, [filter, isLoading]);
  // What is no longer listed can't be meant.
  const meant = useMemo(() => new Set(list?.cards.filter((card) => selected.has(card))), [list, selected]);

  const searchField = useRef<HTMLInputElement>(null);
  useTableKeys(searchField, {
    selectAll: () => setSelected(new Set(cards.current)),
    clearSelection,
    hasSelection: selected.size > 0,
  });

  const toggleColumn = (column: CardTableColumn) => {
    // The comparison flips the pressed column and leaves the others: with A and B shown, pressing
    // B gives true for A (true against false) and false for B (true against true), so only A is
    // saved. The start is what this pane shows now, so in a narrow pane the narrower set is what
    // gets stored.
    const isOn = (each: CardTableColumn) => isColumnShown(each, chosen, isNarrow) !== (each === column);
    void cardTableSelectedColumns.set(all.filter(isOn).map(({ key }) => key)).catch(captureException);
    void recordUsage("ConfiguredColumns");
  };
  const sortBy = ({ key, sortsBy }: CardTableColumn) => {
    // Another column starts ascending, and each further press on the same one turns the order
    // round. Once a column was chosen, no press leads back to the unsorted list. A column without
    // `sortsBy` does nothing.
    if (sortsBy) setSort({ column: key, by: sortsBy, isDescending: sort?.column === key && !sort.isDescending });
  };

  const figures = (
    <>
      <Figure label={translate("Enabled Cards")} count={list?.enabled} />
      <Figure label={translate("Disabled Cards")} count={list?.disabled} />
    </>
  );
  return (
    <div ref={pane} className="relative h-full">
      {figuresPlace && createPortal(figures, figuresPlace)}
      <div className="h-full overflow-auto px-6 [container-type:inline-size] [scrollbar-gutter:stable]">
        <div
          className="max-w-[1240px] pb-24"
          // It begins where all pages do, such as the other tabs of flashcards, unless its columns need that room.
          style={{
            minWidth: grid.minWidth,
            marginInlineStart: `max(0px, min((100% - 720px) / 2, 100% - ${grid.minWidth}px))`,
          }}
        >
          {figuresPlace === undefined && (
            <header className="sticky start-0 flex max-w-[100cqw] items-end gap-6 pt-8">
              <h1 className="flex-1 font-[650] text-2xl">{translate("Cards")}</h1>
              {figures}
            </header>
          )}
          <div className="sticky start-0 flex max-w-[100cqw] flex-wrap items-center justify-end gap-1 pt-6 pb-2">
            <FilterBar filter={filter} setFilter={setFilter} list={list} searchField={searchField} />
            <div className="flex items-center gap-1">
              {isLoading && <Spinner size={16} className="zq-clr-content-tertiary" />}
              <IconButton
                icon={DisableFlashcardIcon}
                label={translate("Disabled cards too")}
                isActive={filter.showDisabledCards}
                onClick={() => setFilter({ showDisabledCards: !filter.showDisabledCards })}
              />
              <IconButton
                icon={AlignJustifyIcon}
                label={translate("One line a row")}
                isActive={isOneLine}
                onClick={() => setOneLine(!isOneLine)}
              />
              <Menu
                placement="bottom-end"
                dontCloseOnClick
                options={() =>
                  all.map((column) => ({
                    label: column.heading,
                    isSelected: isColumnShown(column, chosen, isNarrow),
                    isSwitch: true,
                    disabled: column.isRequired,
                    action: () => toggleColumn(column),
                  }))
                }
              >
                <IconButton icon={TwoColumnsIcon} label={translate("Columns")} />
              </Menu>
            </div>
          </div>
          {list && list.cards.length === 0 && !isLoading ? (
            <NoCards filter={filter} total={list.total} />
          ) : (
            <table
              className="block"
              aria-busy={isLoading}
              aria-rowcount={list?.cards.length}
              style={{ "--card-columns": grid.columns } as object}
            >
              <thead className="sticky top-0 z-10 block">
                <tr className="grid border-b py-2 text-sm zq-clr-border-strong zq-clr-background-primary [grid-template-columns:var(--card-columns)]">
                  <th />
                  {columns.map((column) => (
                    <Heading key={column.key} column={column} sort={sort} onClick={() => sortBy(column)} />
                  ))}
                  <th />
                </tr>
              </thead>
              {list ? (
                <MeasuredRows
                  isTable
                  key={String(isOneLine)}
                  count={list.cards.length}
                  usualHeight={ROW_HEIGHT}
                  renderRow={(index) => {
                    // The list holds numbers alone. As the key is the card and not the index, a
                    // row keeps its state when the order changes.
                    const card = list.cards[index]!;
                    return (
                      <CardRow
                        key={card}
                        cardNumber={card}
                        isSelected={selected.has(card)}
                        onSelect={select}
                        {...{ columns, isOneLine, knowledgeBaseId }}
                      />
                    );
                  }}
                />
              ) : (
                <LoadingRows />
              )}
            </table>
          )}
        </div>
      </div>
      {listedFilter === filter && meant.size > 0 && (
        <SelectionBar {...{ knowledgeBaseId, selected: meant, filter, clearSelection }} />
      )}
    </div>
  );
}

/**
 * A dash means that no list is there yet; a count of 0 is shown as a number.
 */
function Figure({ label, count }: { label: string; count: number | undefined }): ReactElement {
  return (
    <div className="min-w-20">
      <div className="font-semibold text-md">
        {count === undefined ? "–" : translate("{{count, number}}", { count })}
      </div>
      <div className="text-xs zq-clr-content-tertiary">{label}</div>
    </div>
  );
}

interface HeadingProps {
  column: CardTableColumn;
  sort: CardTableSort | undefined;
  onClick(): void;
}

function Heading({ column, sort, onClick }: HeadingProps): ReactElement {
  // Before the first sort no column matches, so neither the arrow nor `aria-sort` is set, whatever
  // `Arrow` was chosen as.
  const isSorted = sort?.column === column.key;
  const Arrow = sort?.isDescending ? ChevronDownIcon : ChevronUpIcon;
  return (
    <th
      scope="col"
      aria-sort={isSorted ? (sort.isDescending ? "descending" : "ascending") : undefined}
      className={`flex min-w-0 pe-4 ${column.isNumber ? "justify-end" : ""}`}
    >
      <button
        type="button"
        disabled={!column.sortsBy}
        data-test={`Sort by ${column.key}`}
        className={`flex min-w-0 items-center gap-1 rounded-xs font-medium enabled:hover:zq-clr-content-primary ${isSorted ? "zq-clr-content-primary" : "zq-clr-content-secondary"}`}
        onClick={onClick}
      >
        <span className="truncate">{column.heading}</span>
        {isSorted && <Arrow size={14} />}
      </button>
    </th>
  );
}

/**
 * Five bars that fade downwards, drawn only while there is no list at all; a later load keeps the
 * old rows. The opacities serve as keys, so they have to differ from each other.
 */
function LoadingRows(): ReactElement {
  return (
    <tbody aria-label={translate("Loading card table...")} className="block">
      {[1, 0.82, 0.64, 0.46, 0.28].map((opacity) => (
        <tr key={opacity} className="flex h-[43px] items-center border-b" style={{ opacity }}>
          <td className="h-3.5 w-full rounded-xs zq-clr-background-tertiary" />
        </tr>
      ))}
    </tbody>
  );
}

function NoCards({ filter, total }: { filter: CardTableFilter; total: number }): ReactElement {
  // `total` counts the cards of the chosen documents before filtering. Above 0, something has held
  // them back, be it a filter or that they are disabled. At 0, the choice of documents doesn't
  // count as a filter: an empty document alone leads to the hint on writing cards, while an empty
  // document with a search gets "No cards match". The button keeps the documents and sets all else
  // to its default, the switch for disabled cards included.
  if (total > 0 || isFiltered({ ...filter, documents: [] })) {
    return (
      <EmptyState
        title={translate("No cards match")}
        action={
          <Button
            onClick={() =>
              FastSession.cardTableFilter.set({ ...getDefaultCardTableFilter(), documents: filter.documents })
            }
          >
            {translate("Clear filters")}
          </Button>
        }
      />
    );
  }
  return (
    <EmptyState icon={LayersIcon} title={translate("No cards yet")}>
      {translate("Write a question, then >> and its answer: the line is a card.")}
    </EmptyState>
  );
}
