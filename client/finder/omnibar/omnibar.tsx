import { type KeyboardEvent, type ReactElement, useEffect, useId, useMemo, useRef, useState } from "react";
import { IndexProgress } from "#client/editor/menus/index_progress.tsx";
import { whenRecentWritingCanBeFound } from "#client/editor/menus/recent_writing.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { LookupSession, type LookupState } from "#client/search/search_session.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { moveActiveIndex, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { suggestionOf } from "./entry_suggestion.tsx";
import { choose, type OpeningOptions } from "./omnibar_choices.ts";
import { findEntries, type OmnibarEntry } from "./omnibar_entries.ts";
import { OmnibarFooter } from "./omnibar_footer.tsx";
import { emptyTexts, type OmnibarRequest, promptOf } from "./omnibar_kinds.ts";
import { OmnibarZibList } from "./omnibar_zib_list.tsx";

export interface OmnibarProps extends OmnibarRequest {
  numResults?: number;
  initialQuery?: string;
  /** Takes the place of what the kind does with a chosen entry. */
  onSelectResult?(entry: OmnibarEntry, options: OpeningOptions): unknown;
  /** Something was chosen. Answers false when nothing may come of it. */
  onDone?(): unknown;
  className?: string;
}

/** Who has not clicked by then is reading, or typing. */
const POINTER_RESTS_MS = 500;

const MORE_RESULTS = 5;

const numNotesIn = (entries: readonly OmnibarEntry[]) => entries.filter(({ type }) => type === "zib").length;

/** A search field with its results. The list keeps its size and its rows while something newer is looked for. */
export function Omnibar({
  numResults = 20,
  initialQuery = "",
  onSelectResult,
  onDone,
  className = "",
  ...request
}: OmnibarProps): ReactElement {
  const numAsked = useRef(numResults);
  /** There may be more than the list shows. */
  const [isCut, setIsCut] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const [session] = useState(() => {
    const lookup = new LookupSession(async (text) => {
      const asked = numAsked.current;
      const found = await findEntries(text as string, request, asked);
      setIsCut(String(text).trim() !== "" && numNotesIn(found) >= asked);
      return found;
    }, whenRecentWritingCanBeFound());
    lookup.setQuery(initialQuery);
    return lookup;
  });
  const [query, setQuery] = useState(initialQuery);
  /** The row to which the user went. It stays chosen where it stands in a newer list. */
  const [chosenId, setChosenId] = useState<string>();
  /** Somebody is about to click on one of these: what is found meanwhile has to wait. */
  const [pointedAt, setPointedAt] = useState<LookupState<OmnibarEntry>>();
  const [pointerRests] = useState(
    () => new NamedTimer("pointerRests", () => setPointedAt(undefined), POINTER_RESTS_MS),
  );
  const latest = useReactive(() => session.state.get(), [session], "Omnibar");
  const listId = useId();
  const [scopeIds] = useState(() => (request.parentContextId ? [request.parentContextId] : undefined));
  /** Enter waits for the results: they must be those of the text as it was, and are chosen from once. */
  const isTaking = useRef(false);
  /** The keys that are held during a click. */
  const clickKeys = useRef(noKeys);

  const { isSearching, hasFailed } = latest;
  const { hits: entries, query: answered } = pointedAt ?? latest;
  const rows = useMemo(() => entries.map((entry) => suggestionOf(entry, answered as string)), [entries, answered]);
  const activeIndex = indexOfRow(rows, chosenId);

  useEffect(
    () => () => {
      session.dispose();
      pointerRests.cancel();
    },
    [session, pointerRests],
  );

  const take = async (entry: OmnibarEntry | undefined, event: OpeningKeys) => {
    if (!entry) return;
    const options = { openInNewPane: event.shiftKey, openInNewTab: event.ctrlKey || event.metaKey };
    if ((await onDone?.()) === false) return;
    await (onSelectResult ? onSelectResult(entry, options) : choose(entry, request, options));
  };
  const takeWhenFound = async (event: OpeningKeys) => {
    if (isTaking.current) return;
    isTaking.current = true;
    const found = await session.settled();
    isTaking.current = false;
    const index = indexOfRow(
      found.map((entry) => suggestionOf(entry, "")),
      chosenId,
    );
    await take(found[index], event);
  };
  const takeByEnter = (event: OpeningKeys) => {
    const takeChosen = () => (isSearching && !pointedAt ? takeWhenFound(event) : take(entries[activeIndex], event));
    // The keys behind Enter are meant for where the choice leads. Merging asks first, and needs them.
    void (request.kind === "merge" ? takeChosen() : holdingKeys(takeChosen));
  };
  const showMore = () => {
    numAsked.current *= MORE_RESULTS;
    session.setQuery(query);
    field.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and arrows belong to an open composition first.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, entries.length);
    if (next !== undefined) setChosenId(rows[next].id);
    else if (event.key !== "Enter") return;
    else takeByEnter(event);
    event.preventDefault();
  };

  return (
    <div className={`flex min-h-0 flex-col ${className}`}>
      <TextField
        ref={field}
        autoFocus
        size="large"
        icon={SidebarSearchIcon}
        aria-label={promptOf(request)}
        placeholder={promptOf(request)}
        aria-controls={listId}
        aria-activedescendant={entries.length > 0 ? `${listId}-${activeIndex}` : undefined}
        data-test="Omnibar Input"
        value={query}
        onChange={(next) => {
          if (isTaking.current) return;
          setQuery(next);
          setChosenId(undefined);
          setPointedAt(undefined);
          numAsked.current = numResults;
          session.setQuery(next);
        }}
        onKeyDown={onKeyDown}
      />
      <OmnibarZibList zibIds={request.zibIds ?? scopeIds} className="mt-2 px-1" />
      <IndexProgress className="mt-3 px-1" />
      <div
        className="zq__search_omnibar--results -mx-1.5 mt-2 min-h-0 flex-1 overflow-y-auto text-ui"
        data-answered={answered}
        onClickCapture={({ shiftKey, ctrlKey, metaKey }) => {
          clickKeys.current = { shiftKey, ctrlKey, metaKey };
        }}
        onPointerMove={() => {
          if (!pointedAt && !(isSearching && entries.length > 0)) return;
          setPointedAt((before) => before ?? latest);
          pointerRests.startOrRestart();
        }}
      >
        {entries.length > 0 ? (
          <SuggestionList
            id={listId}
            aria-label={translate("Results")}
            suggestions={rows}
            activeIndex={activeIndex}
            onActivate={(index) => setChosenId(rows[index].id)}
            onChoose={(index) => take(entries[index], clickKeys.current)}
          />
        ) : (
          <NoResults request={request} hasQuery={query.trim() !== ""} {...{ isSearching, hasFailed }} />
        )}
      </div>
      <OmnibarFooter
        resultCount={numNotesIn(entries)}
        onShowMore={isCut ? showMore : undefined}
        hints={hintsOf(request)}
      />
    </div>
  );
}

type OpeningKeys = Pick<KeyboardEvent, "shiftKey" | "ctrlKey" | "metaKey">;
const noKeys: OpeningKeys = { shiftKey: false, ctrlKey: false, metaKey: false };

/** The first one when it is gone. */
function indexOfRow(rows: readonly { id: string }[], id: string | undefined): number {
  return Math.max(
    rows.findIndex((row) => row.id === id),
    0,
  );
}

interface NoResultsProps extends Pick<LookupState<OmnibarEntry>, "isSearching" | "hasFailed"> {
  request: OmnibarRequest;
  hasQuery: boolean;
}

function NoResults({ request, hasQuery, isSearching, hasFailed }: NoResultsProps): ReactElement {
  // Seen only while a long write, such as an import, holds the notes.
  if (isSearching)
    return (
      <EmptyState
        className="animate-appear [animation-delay:500ms] [animation-fill-mode:backwards]"
        title={translate("Searching…")}
      />
    );
  if (hasFailed) {
    return <EmptyState title={translate("Search did not answer")}>{translate("Keep typing to try again.")}</EmptyState>;
  }
  const { title, description } = emptyTexts(request, hasQuery);
  return (
    <EmptyState className="zq-omnibar__search-results--none search-results--none" title={title}>
      {description}
    </EmptyState>
  );
}

function hintsOf({ kind }: OmnibarRequest) {
  if (kind !== "search") return [{ keys: ["Enter"], label: translate("Choose") }];
  return [
    { keys: ["Enter"], label: translate("Open") },
    { keys: ["Shift+Enter"], label: translate("Open beside") },
    { keys: ["Mod+Enter"], label: translate("Open in a new tab") },
  ];
}
