/*
 * Draws the row of controls that narrows a table of cards: a text search, chips for documents and
 * tags, a chip for a built query, and quick filters with their counts. The bar keeps no filter of
 * its own; it reads the one it is given and sends changes back through setFilter, each control
 * passing only its own field. Local state covers what isn't settled yet: the text being typed, the
 * query draft and whether a popup is open. The card list flows the other way, feeding the counts
 * and the tags on offer.
 */
import { type ReactElement, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { NoteSearch } from "#client/editor/query_builder/note_search.tsx";
import { withoutBlanks } from "#client/editor/query_builder/query_edits.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { queryIsEmpty } from "#client/search/query/query_trees.ts";
import type { CardTableFilter } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { ScrolledRow } from "#client/ui/controls/scrolled_row.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, CloseIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { type QuickFilter, quickFilters } from "./card_filter.ts";
import type { CardList } from "./card_list.ts";

/**
 * The dynamic import keeps the query builder out of the static imports of this module, and the
 * spinner stands in until it has loaded.
 */
const QueryBuilder = lazyComponent(
  async () => (await import("#client/editor/query_builder/query_builder.tsx")).QueryBuilder,
  <CenteredSpinner />,
);

/**
 * How long the typing has to rest before the text becomes the filter. Each keystroke starts the
 * wait anew, so four letters typed 100 ms apart change the filter once, 200 ms after the last.
 */
const SEARCH_AFTER_MS = 200;

interface FilterBarProps {
  filter: CardTableFilter;
  /**
   * Receives only the fields that change, so whoever implements it has to merge them into the
   * current filter; replacing the filter would drop the other choices.
   */
  setFilter(change: Partial<CardTableFilter>): void;
  /**
   * While this is undefined, quick filters that aren't chosen stay hidden and the tag popup offers
   * no tags below its search.
   */
  list: CardList | undefined;
  searchField: RefObject<HTMLInputElement | null>;
}

export function FilterBar({ filter, setFilter, list, searchField }: FilterBarProps): ReactElement {
  return (
    <ScrolledRow className="flex min-w-0 flex-[1_1_320px] items-center gap-1.5 py-1 ps-1 -ms-1">
      <SearchField search={filter.search} onChange={(search) => setFilter({ search })} field={searchField} />
      <NoteChip
        name={translate("Document")}
        data-test="Document Filter"
        ids={filter.documents}
        onChange={(documents) => setFilter({ documents })}
      />
      <NoteChip name={translate("Tag")} ids={filter.tags} onChange={(tags) => setFilter({ tags })}>
        {(choose) => <TagsOfCards cards={list?.cards} onChoose={choose} />}
      </NoteChip>
      <QueryChip query={filter.query} onChange={(query) => setFilter({ query })} />
      <span className="mx-1 h-4 shrink-0 border-s" />
      <QuickFilterChips filter={filter} list={list} onChoose={(quickFilter) => setFilter({ quickFilter })} />
    </ScrolledRow>
  );
}

interface QuickFilterChipsProps {
  filter: CardTableFilter;
  list: CardList | undefined;
  onChoose(filter: QuickFilter | null): void;
  /** All when not given. */
  offered?: readonly QuickFilter[];
}

/** Sorts of cards, with the number of each. A second press takes the choice back. */
export function QuickFilterChips({ filter, list, offered = quickFilters, onChoose }: QuickFilterChipsProps): ReactNode {
  return offered.map((key) => {
    const isChosen = filter.quickFilter === key;
    // Struggling is never looked up in the counts, so its chip shows no number and needs a test of
    // its own below.
    const count = key === "struggling" ? undefined : list?.counts[key];
    // A chosen chip stays whatever its count, or there would be nothing left to press to take the
    // choice back. The others go when they would find nothing: with a count of 0 for due, Due
    // disappears unless it is the current choice. Struggling goes when no card is enabled.
    if (!isChosen && (count === 0 || !list || (key === "struggling" && list.enabled === 0))) return null;
    return (
      <Chip key={key} isChosen={isChosen} onClick={() => onChoose(isChosen ? null : key)}>
        {nameOf(key)}
        {isChosen ? <CloseIcon size={12} /> : count !== undefined && <Count count={count} />}
      </Chip>
    );
  });
}

/**
 * The names are looked up during rendering, not once when the module loads, so translate is asked
 * each time.
 */
function nameOf(filter: QuickFilter): string {
  return {
    due: translate("Due"),
    new: translate("New"),
    stale: translate("Stale"),
    struggling: translate("Struggling"),
    notYetLearned: translate("Not yet learned"),
    disabled: translate("Disabled"),
  }[filter];
}

function Count({ count }: { count: number }): ReactElement {
  return <span className="tabular-nums zq-clr-content-tertiary">{translate("{{count, number}}", { count })}</span>;
}

interface ChipProps {
  "data-test"?: string;
  isChosen: boolean;
  onClick(): void;
  children: ReactNode;
}

/**
 * What is left in rest, such as data-test, lands on the button itself. aria-pressed tells
 * assistive technology what sighted users see from the colours.
 */
function Chip({ isChosen, onClick, children, ...rest }: ChipProps): ReactElement {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      className={`flex h-[26px] max-w-52 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-sm px-2 text-sm transition-colors ${isChosen ? "zq-clr-background-accent zq-clr-content-accent" : "zq-clr-background-secondary zq-clr-content-secondary hover:zq-clr-background-tertiary"}`}
      onClick={onClick}
      {...rest}
    >
      {children}
    </button>
  );
}

interface SearchFieldProps {
  search: string;
  onChange(search: string): void;
  field: RefObject<HTMLInputElement | null>;
}

/** The table follows a moment behind the keys. */
function SearchField({ search, onChange, field }: SearchFieldProps): ReactElement {
  const [text, setText] = useState(search);
  // The last search text that this field and the filter agreed on. Both effects compare with it,
  // which tells a change from outside apart from the echo of the field's own onChange.
  const written = useRef(search);
  useEffect(() => {
    // After the field reports a text, the same text comes back as the search prop. Setting it
    // again would overwrite letters typed in the meantime.
    if (search === written.current) return;
    written.current = search;
    setText(search);
  }, [search]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what is typed counts
  useEffect(() => {
    // Nothing is to be reported on the first render, after a change from outside, or when somebody
    // types a letter and deletes it again before the wait is over.
    if (text === written.current) return;
    const timer = setTimeout(() => {
      // This has to be noted before onChange, so that the returning prop is recognised as already
      // known.
      written.current = text;
      onChange(text);
    }, SEARCH_AFTER_MS);
    // Runs before the next text takes effect and on unmount, so at most one timer is pending and
    // none fires for a field that is gone.
    return () => clearTimeout(timer);
  }, [text]);
  return (
    <TextField
      ref={field}
      value={text}
      onChange={setText}
      icon={SidebarSearchIcon}
      aria-label={translate("Search cards")}
      placeholder={translate("Search cards")}
      className="w-60 shrink-0 @max-xl:w-44"
      endContent={<KeyHint keys="Mod+F" />}
      onKeyDown={(event) => {
        // The first Escape empties the field and a second one leaves it. Neither reaches handlers
        // further up, which could otherwise act on the same key press.
        if (event.key !== "Escape") return;
        event.stopPropagation();
        if (text) setText("");
        else event.currentTarget.blur();
      }}
    />
  );
}

interface NoteChipProps {
  name: string;
  ids: readonly string[];
  onChange(ids: string[]): void;
  "data-test"?: string;
  /** Some to choose from, below the search for others. */
  children?(choose: (zibId: string) => void): ReactNode;
}

/** Names the chosen notes. A press opens them, to take some away and to search for others. */
function NoteChip({ children, name, ids, onChange, ...rest }: NoteChipProps): ReactElement {
  // Doubles as the open state: the popup shows while there is an element to attach it to, and null
  // closes it.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const box = useRef<HTMLSpanElement>(null);
  const chosen = useReactive(
    () =>
      getZibCollection(currentKnowledgeBaseId())
        .findManyAsyncReactive([...ids])
        .map((zib) => ({ id: zib._id, name: titleOrUntitledAsyncReactive(zib) })),
    [ids],
    "NoteChip",
  );
  // Choosing closes the popup, while taking a note away below leaves it open for further removals.
  // The Set keeps an id from being listed twice: with a and b chosen, choosing a again yields a
  // and b. Order is kept, and a new id goes last.
  const choose = (zibId: string) => {
    setAnchor(null);
    onChange([...new Set([...ids, zibId])]);
  };
  return (
    <span ref={box} className="shrink-0">
      <Chip {...rest} isChosen={ids.length > 0} onClick={() => setAnchor(anchor ? null : box.current)}>
        <span className="truncate">{ids.length > 0 ? chosen.map((note) => note.name).join(", ") : name}</span>
        <ChevronDownIcon size={12} className="shrink-0" />
      </Chip>
      {anchor && (
        <Popup anchor={anchor} onClose={() => setAnchor(null)} aria-label={name}>
          <div className="w-72 p-2">
            <ul className="not-empty:mb-2" aria-label={translate("Chosen")}>
              {chosen.map((note) => (
                <li key={note.id} className="flex h-8 items-center gap-2 ps-2 text-ui">
                  <span className="min-w-0 flex-1 truncate">{note.name}</span>
                  <IconButton
                    icon={CloseIcon}
                    size="small"
                    label={translate("Remove {{name}}", { name: note.name })}
                    onClick={() => onChange(ids.filter((id) => id !== note.id))}
                  />
                </li>
              ))}
            </ul>
            <NoteSearch
              label={name}
              autoFocus
              options={{ filterPowerups: true }}
              onChoose={({ zibId }) => choose(zibId)}
            />
            {children?.(choose)}
          </div>
        </Popup>
      )}
    </span>
  );
}

/**
 * Upper limit of tags offered in the popup; others can still be found through the search above
 * them.
 */
const MOST_TAGS = 20;

interface TagsOfCardsProps {
  cards: Uint32Array | undefined;
  onChoose(tagId: string): void;
}

function TagsOfCards({ cards, onChoose }: TagsOfCardsProps): ReactElement | null {
  // Gives undefined while there is no card list, which renders nothing, and an empty array when
  // the cards have no tags, which renders the hint. The two must stay distinct, or the hint would
  // show before the cards are known.
  const tags = useAsync(async () => {
    if (!cards) return undefined;
    // The cut comes before the lookup, so no more than 20 notes are fetched however many tags the
    // cards have. Which ones remain depends on the order that tagsOfCards returns.
    const numberIds = (await getTinyGraphAsync(currentKnowledgeBaseId())).tagsOfCards(cards).slice(0, MOST_TAGS);
    return getZibCollection(currentKnowledgeBaseId()).findManyFromNumberIdsAsync(numberIds);
  }, [cards]);
  if (!tags) return null;
  if (tags.length === 0) {
    return (
      <EmptyState className="py-5!" title={translate("No Tags Found!")}>
        {translate("These cards don't have any tags applied. Please apply tags to the cards and try again.")}{" "}
        <b>{translate("You can create or apply a tag using the row action menu.")}</b>
      </EmptyState>
    );
  }
  return (
    <ul className="mt-1 max-h-72 overflow-y-auto">
      {tags.map((tag) => (
        <li key={tag._id}>
          <button
            type="button"
            className="h-8 w-full truncate rounded-sm px-2 text-start text-ui hover:zq-clr-background-tertiary"
            onClick={() => onChoose(tag._id)}
          >
            {titleOrUntitled(tag)}
          </button>
        </li>
      ))}
    </ul>
  );
}

/**
 * Holds two forms of the query: the draft as the builder last gave it, and the filter's query,
 * which decides whether the chip looks chosen.
 */
function QueryChip(props: { query: SearchQuery | null; onChange(query: SearchQuery | null): void }): ReactElement {
  const { query, onChange } = props;
  const [isOpen, setOpen] = useState(false);
  const [edited, setEdited] = useState<SearchQuery | undefined>(query ?? undefined);
  const box = useRef<HTMLSpanElement>(null);
  return (
    <span ref={box} className="shrink-0">
      <Chip isChosen={!!query} onClick={() => setOpen(!isOpen)}>
        {translate("More")}
        <ChevronDownIcon size={12} />
      </Chip>
      {isOpen && (
        <Popup
          anchor={box.current}
          onClose={() => setOpen(false)}
          aria-label={translate("Edit Query")}
          className="max-h-[60vh]"
        >
          <div className="w-[min(640px,calc(100vw-32px))]">
            <QueryBuilder
              query={query ? edited : undefined}
              setQuery={(next) => {
                // The draft keeps its blank parts, so that unfinished conditions aren't stripped
                // from what the builder is given while a query is in force.
                setEdited(next);
                const asked = withoutBlanks(next);
                // A query with nothing left after the blanks are removed counts as no query. Null,
                // not an empty query, is what makes the chip look unchosen.
                onChange(queryIsEmpty(asked) ? null : asked);
              }}
              focusId={[{ type: FocusContext.CardTableSearchQuery }]}
              queryContext={{}}
              allowSecondaryFilter
            />
          </div>
        </Popup>
      )}
    </span>
  );
}
