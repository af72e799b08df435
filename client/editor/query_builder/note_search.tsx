/*
 * Searches for a note while the user types and hands the chosen hit to the caller. Each text that
 * isn't blank goes through `ask` into one LookupSession, whose reactive state supplies the hits
 * for the popup, while `query` holds what the field shows. Enter and Tab await the session's
 * settled hits and don't take those on the screen. A hit of type "zib" then goes to onChoose,
 * another one to onCreate with its text.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useId, useRef, useState } from "react";
import {
  withNamedNoteFirst,
  withNotesBeforeTheirFolders,
  withOfferBeforePartialHits,
} from "#client/editor/menus/offer_to_create.ts";
import { whenRecentWritingCanBeFound } from "#client/editor/menus/recent_writing.ts";
import { suggestionOfHit } from "#client/editor/references/note_hits.tsx";
import { translate } from "#client/runtime/translate.ts";
import type { SearchOptions } from "#client/search/search.ts";
import type { SearchHit, ZibHit } from "#client/search/search_hits.ts";
import { LookupSession, searchWhileTyping } from "#client/search/search_session.ts";
import { searchTagsWhileTyping } from "#client/search/tag_search.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { moveActiveIndex, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";

export interface NoteSearchProps {
  label: string;
  icon?: Icon;
  autoFocus?: boolean;
  options?: SearchOptions;
  /** Notes that are tags already come first. */
  wantsTag?: boolean;
  /** What the user has begun with. */
  typed?: string;
  /** The keys that follow wait for what it answers. */
  onChoose(hit: ZibHit): unknown;
  /** Offers to make a note with the name that was typed, where none has it. */
  onCreate?(name: string): unknown;
  /** Tab chooses like Enter, and leads on. */
  onTab?(direction: 1 | -1): void;
  /** The field has lost the caret, or Escape was pressed. */
  onLeave?(): void;
  className?: string;
  "data-test"?: string;
}

const NUM_RESULTS = 8;

/** A field in which a note is searched for. The notes found stand below it. */
export function NoteSearch({
  label,
  options,
  wantsTag,
  typed = "",
  onChoose,
  onCreate,
  onTab,
  onLeave,
  className,
  ...field
}: NoteSearchProps): ReactElement {
  const [query, setQuery] = useState(typed);
  const [activeIndex, setActiveIndex] = useState(0);
  // Created once per mount: the search function keeps the wantsTag, onCreate and options of the
  // first render, and later values of them do not reach it.
  const [session] = useState(
    () =>
      new LookupSession(async (text) => {
        const find = wantsTag ? searchTagsWhileTyping : searchWhileTyping;
        const mayBeNew = !!onCreate;
        const asked = { numResults: NUM_RESULTS, addNewZibPlaceholder: mayBeNew, wantsNamed: mayBeNew, ...options };
        const hits = await find(text, asked);
        // Without onCreate nobody would take a hit that is not a note, so only notes are listed.
        if (!onCreate) return hits.filter(({ type }) => type === "zib");
        if (wantsTag) return withOfferBeforePartialHits(hits, "tag");
        // As behind "[[".
        const ordered = withNamedNoteFirst(withNotesBeforeTheirFolders(hits), String(text));
        return withOfferBeforePartialHits(ordered, "reference");
      }, whenRecentWritingCanBeFound(options?.knowledgeBaseId)),
  );
  useEffect(() => {
    // Text that was there from the start raises no change event, so it is searched for here.
    if (typed.trim() !== "") session.setQuery(typed);
    return () => session.dispose();
  }, [session, typed]);
  const { hits, isSearching, query: answered } = useReactive(() => session.state.get(), [session], "NoteSearch");
  const box = useRef<HTMLDivElement>(null);
  const listId = useId();

  const ask = (text: string) => {
    setQuery(text);
    setActiveIndex(0);
    // Blank text is not sent, so the session may still hold hits for earlier text. The popup and
    // chooseWhenFound therefore test `query` themselves.
    if (text.trim() !== "") session.setQuery(text);
  };
  const choose = async (hit: SearchHit | undefined) => {
    if (!hit) return;
    setQuery("");
    await (hit.type === "zib" ? onChoose(hit) : onCreate?.(hit.text));
  };
  const chooseWhenFound = async () => {
    // The index is the one at the time of the key press. If the settled list is too short for it,
    // `choose` gets undefined and leaves the text as it is.
    if (query.trim() !== "") await choose((await session.settled())[activeIndex]);
  };
  const goOn = async (direction: 1 | -1) => {
    // onTab comes last, so that the choice has been dealt with before anything leads on. With a
    // blank field Tab just leads on.
    await chooseWhenFound();
    onTab?.(direction);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, hits.length);
    if (next !== undefined) setActiveIndex(next);
    // Who has begun with a letter in a cell gives up all of it at once, as beside other values.
    else if (event.key === "Escape" && ((query !== "" && !typed) || onLeave)) {
      // Without onLeave, Escape in an empty field is not taken and bubbles to what surrounds it.
      event.stopPropagation();
      setQuery("");
      onLeave?.();
    } else if (event.key !== "Enter" && !(event.key === "Tab" && onTab)) return;
    event.preventDefault();
    // The next keys would ask for something else.
    if (event.key === "Enter") void holdingKeys(chooseWhenFound);
    else if (event.key === "Tab") void holdingKeys(() => goOn(event.shiftKey ? -1 : 1));
  };

  // Hits stay visible while a newer search runs, but "No results" waits until the search is over.
  const isAnswered = answered !== "" && (hits.length > 0 || !isSearching);
  return (
    <div ref={box} className={className}>
      <TextField
        {...field}
        aria-label={label}
        placeholder={label}
        role="combobox"
        aria-expanded={query !== ""}
        aria-controls={listId}
        value={query}
        onChange={ask}
        onKeyDown={onKeyDown}
        onBlur={onLeave}
      />
      {query.trim() !== "" && isAnswered && (
        <Popup anchor={box.current} dontTakeFocus matchesAnchorWidth role="listbox" className="max-h-80 max-w-[440px]">
          {hits.length > 0 ? (
            <SuggestionList
              id={listId}
              aria-label={translate("Results")}
              suggestions={hits.map(suggestionOfHit)}
              activeIndex={activeIndex}
              onActivate={setActiveIndex}
              onChoose={(index) => void choose(hits[index])}
            />
          ) : (
            <div className="px-3.5 py-2.5 zq-clr-content-tertiary">{translate("No results")}</div>
          )}
        </Popup>
      )}
    </div>
  );
}
