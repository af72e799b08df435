/*
 * Makes an editable query from the document and the filters chosen so far, runs it, and hands the
 * ids it finds to the outline, which shows only those. A change in the builder starts a new
 * search, and so does the refresh button. All searches share one counter, taken before they wait,
 * so that a slow one cannot overwrite the result of a later one. Unmounting raises the counter too
 * and lifts the restriction on the outline. Saving turns the same query, without its blanks, into
 * text for a search portal.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { withoutBlanks } from "#client/editor/query_builder/query_edits.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { findMatches } from "#client/search/query/matching/matches.ts";
import { searchQueryToText } from "#client/search/query/query_text.ts";
import { EMPTY_FILTER_EXPRESSION } from "#client/search/query/query_trees.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { CustomizeIcon, PortalOneIcon, RefreshIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { DocumentFind } from "./document_find.ts";
import type { FindFilter } from "./find_filters.ts";

const QueryBuilder = lazyComponent(
  async () => (await import("#client/editor/query_builder/query_builder.tsx")).QueryBuilder,
  <CenteredSpinner />,
);

/**
 * The root is an "And" throughout, so its `exps` can be read without a check. Helpers that take
 * and return a general query need a cast back to this type.
 */
type DocumentQuery = Extract<SearchQuery, { exp: "And" }>;

/** In this document, with what its lines are filtered by already, and what the user adds. */
function queryWithin(documentId: string, filters: readonly FindFilter[]): DocumentQuery {
  const conditions = filters.map(
    ({ kind, zibId }): SearchQuery => ({
      exp: "Expression",
      refType: kind === "tag" ? "Tag" : "Reference",
      zibId,
    }),
  );
  // `conditions` has the order and length of `filters`, so the same index leads to the filter that
  // a condition was made from.
  const tags = conditions.filter((_, index) => filters[index]!.kind === "tag");
  // Compares by identity, which works because `tags` holds the very objects of `conditions`.
  const references = conditions.filter((each) => !tags.includes(each));
  // Tags A and B with reference C give document, (A or B), C and a blank to fill in. A single tag
  // stands there without an "Or", and with no filters only the document and the blank remain.
  return {
    exp: "And",
    cannotRemove: true,
    exps: [
      { exp: "Expression", refType: "InDocument", zibId: documentId, cannotRemove: true },
      // As `passesFilters` has it.
      ...(tags.length > 1 ? [{ exp: "Or", exps: tags } as const] : tags),
      ...references,
      EMPTY_FILTER_EXPRESSION,
    ],
  };
}

/** Nothing is asked but that lines stand in the document. */
const isUnfilled = (query: DocumentQuery) => (withoutBlanks(query) as DocumentQuery).exps.length < 2;

/** The user's own condition comes before that on the document. Alone, the latter stays where it is. */
function queryOfSavedFilter({ exps: [first, second, ...others] }: DocumentQuery): SearchQuery {
  // [document, A, B] becomes [A, document, B]. If the document is the only condition, `second` is
  // undefined and is filtered out.
  return { exp: "And", exps: [second, first, ...others].filter((each) => each !== undefined) };
}

interface QueryFilterProps {
  outline: HierarchyEditorTreeController;
  focusId: FocusId;
  find: DocumentFind;
  close(): void;
}

/** Shows only the lines of the document that a query finds. The query can be kept as a search portal. */
export function QueryFilter({ outline, focusId, find, close }: QueryFilterProps): ReactElement {
  const { rootId } = outline.tree;
  // The initializer runs for the first render only, and reads without subscribing. On entering
  // this mode the bar clears the chosen filters with `find.choose([], "")`, and the query must not
  // follow that.
  const [query, setQuery] = useState<DocumentQuery>(() =>
    queryWithin(rootId, find.state.getNonReactive().chosenFilters),
  );
  const [isEditing, setEditing] = useState(true);
  // Undefined while there is no result to count, which leaves the status empty. A search that
  // found nothing gives 0 and is shown as such.
  const [count, setCount] = useState<number>();
  const editButton = useRef<HTMLButtonElement>(null);
  const isBlank = isUnfilled(query);
  /** Only the newest search may show what it has found. */
  const searches = useRef(0);

  const runFilterSearch = async (next: DocumentQuery) => {
    const search = ++searches.current;
    // An unfilled query gives undefined, which lifts the restriction, as the cleanup below does.
    // An empty array is different: it means that the search ran and no line matched.
    const found = isUnfilled(next) ? undefined : await findLines(outline, withoutBlanks(next));
    // If search 1 is still waiting when search 2 starts, the counter stands at 2. Search 1 then
    // sees that 1 is not 2 and leaves the outline and the count alone.
    if (search !== searches.current) return;
    outline.showOnly(found);
    setCount(found?.length);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: later queries are run when they change
  useEffect(() => {
    const start = async () => {
      // Takes a number of its own before it waits, so that an edit or an unmount in the meantime
      // cancels the start. `runFilterSearch` takes the next number once it is called.
      const search = ++searches.current;
      // The bar ends its own search when it hands over to this one.
      await null;
      await find.whenDone();
      // The user may have gone on to the next mode.
      if (search === searches.current) await runFilterSearch(query);
    };
    if (!isBlank) start().catch(captureException);
    // Raising the counter makes running searches stale. Without it, one that ends after this
    // cleanup would restrict the outline again, with no bar left to undo it.
    return () => {
      searches.current++;
      outline.showOnly(undefined);
    };
  }, [outline]);
  const save = async () => {
    // Closing comes before the import, so the bar does not wait for the module to load. The query
    // and the outline are still held by this closure afterwards.
    close();
    const { addSearchPortalFromCtrlF } = await import("#client/editor/query_builder/new_search_portal.ts");
    await addSearchPortalFromCtrlF(
      outline,
      searchQueryToText(queryOfSavedFilter(withoutBlanks(query) as DocumentQuery)),
    );
  };
  return (
    <>
      <Button
        ref={editButton}
        startEnhancer={CustomizeIcon}
        onClick={() => setEditing(!isEditing)}
        data-test="Ctrl F Edit Query Button"
      >
        {translate("Edit Query")}
      </Button>
      <span role="status" className="min-w-0 flex-1 truncate px-1 text-sm tabular-nums zq-clr-content-tertiary">
        {count === 1 ? translate("1 line") : count !== undefined && translate("{{count, number}} lines", { count })}
      </span>
      <IconButton
        size="small"
        icon={RefreshIcon}
        label={translate("Re-run search")}
        data-test="Ctrl F Rerun Search Button"
        onClick={() => void runFilterSearch(query).catch(captureException)}
      />
      <IconButton
        size="small"
        icon={PortalOneIcon}
        label={translate("Save Query to Search Portal")}
        data-test="Ctrl F Save Query To Search Portal Button"
        disabled={isBlank || outline.readOnly}
        onClick={() => void save().catch(captureException)}
      />
      {isEditing && (
        <Popup
          anchor={editButton.current}
          onClose={() => setEditing(false)}
          aria-label={translate("Edit Query")}
          className="max-h-[60vh]"
        >
          <div className="w-[min(640px,calc(100vw-32px))]">
            <QueryBuilder
              query={query}
              setQuery={(next) => {
                // Its root is fixed.
                const within = next as DocumentQuery;
                setQuery(within);
                // Passes the new query on directly, since `query` in this closure keeps the old
                // value until the next render.
                void runFilterSearch(within).catch(captureException);
              }}
              focusId={focusId}
              queryContext={{ rootQuery: query }}
              allowSecondaryFilter
            />
          </div>
        </Popup>
      )}
    </>
  );
}

async function findLines({ notes, tree }: HierarchyEditorTreeController, query: SearchQuery): Promise<string[]> {
  const { zibIdToNumberIdMapper } = await getTinyGraphAsync(notes.knowledgeBaseId);
  const numbers = await findMatches(notes.knowledgeBaseId, query);
  const ids = await zibIdToNumberIdMapper.getPresentStringIdsAsync(numbers, "query filter");
  // Numbers without a string id come back as undefined and are dropped. The root goes too, so that
  // the document itself is not counted among its lines.
  const lines = ids.filter((id) => id !== undefined && id !== tree.rootId) as string[];
  // What they stand in has to be there too for them to show.
  const zibs = await getZibCollection(notes.knowledgeBaseId).findManyAsync(lines);
  // The ancestors themselves are not used, but the wait matters: the caller passes the lines to
  // `showOnly` only after this function returns.
  await Promise.all(zibs.map((zib) => zib.getAncestorsAsync()));
  return lines;
}
