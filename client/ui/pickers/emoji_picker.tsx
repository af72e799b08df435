/*
 * Shows emojis in a grid of nine columns and reports the one that is clicked or taken with Enter.
 * The search text, from its own field or from `query`, yields `hits`; the marked cell, the drawn
 * cells and the line with the name below are all read from that list by index. Arrow keys and
 * scrolling both go through `place`, which holds the mark and how many cells are drawn.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useId, useMemo, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "../controls/text_field.tsx";
import { SidebarSearchIcon } from "../icons/icons.ts";
import { allEmojis, findEmojis } from "./emojis.ts";
import { stepInGrid } from "./grid_keys.ts";

export interface EmojiPickerProps {
  onSelectEmoji(emoji: { native: string; name: string }): void;
  /** Without a field of its own it looks for `query`, which is typed elsewhere. */
  hideSearchInput?: boolean;
  query?: string;
}

const COLUMNS = 9;
/** More come when the end is in sight: drawing all of them takes a noticeable time. */
const AT_ONCE = COLUMNS * 20;

/** The keyboard focus stays in the search field while the arrow keys go through the signs. */
export function EmojiPicker({ onSelectEmoji, hideSearchInput, query = "" }: EmojiPickerProps): ReactElement {
  // `query` is only the starting text here; later changes to it count only while the own field is
  // hidden.
  const [typed, setTyped] = useState(query);
  const sought = (hideSearchInput ? query : typed).trim();
  // Infinity lifts the default limit of 8 hits in `findEmojis`.
  const hits = useMemo(() => (sought ? findEmojis(sought, Number.POSITIVE_INFINITY) : allEmojis), [sought]);
  const [place, setPlace] = useState({ sought, index: 0, count: AT_ONCE });
  // A place belongs to the text it was set for. Once the text differs, the mark is back at 0 in
  // the same render, so no old index is ever applied to new hits.
  const { index, count } = place.sought === sought ? place : { index: 0, count: AT_ONCE };
  const id = useId();
  const active = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the sign that is marked now must be in view
  useEffect(() => {
    const list = active.current?.parentElement;
    // The first cell resets the list alone, whereas `scrollIntoView` can also move what scrolls
    // around it.
    if (list && index === 0) list.scrollTop = 0;
    else active.current?.scrollIntoView({ block: "nearest" });
  }, [index, sought]);

  const choose = (at: number) => hits[at] && onSelectEmoji({ native: hits[at].text, name: hits[at].name });
  const onKeyDown = (event: KeyboardEvent) => {
    const step = stepInGrid(event.key, COLUMNS);
    // Keys that are not handled keep their effect in the field: letters, Shift with an arrow to
    // select, Enter while an input method composes.
    if (event.nativeEvent.isComposing || event.shiftKey || (!step && event.key !== "Enter")) return;
    event.preventDefault();
    // A step beyond either end finds no hit and leaves the mark. The count grows along, so the
    // marked cell is always drawn: from 175, down leads to 184 and raises 180 to 355.
    if (!step) choose(index);
    else if (hits[index + step]) setPlace({ sought, index: index + step, count: Math.max(count, index + AT_ONCE) });
  };

  return (
    <div className="flex w-[308px] flex-col gap-2">
      {!hideSearchInput && (
        <TextField
          role="combobox"
          aria-expanded
          aria-controls={id}
          aria-activedescendant={hits[index] && `${id}-${index}`}
          aria-label={translate("Search")}
          placeholder={translate("Search")}
          icon={SidebarSearchIcon}
          autoFocus
          value={typed}
          onChange={setTyped}
          onKeyDown={onKeyDown}
        />
      )}
      <div
        id={id}
        role="listbox"
        tabIndex={-1}
        aria-label={translate("Emojis")}
        className="grid h-56 content-start overflow-y-scroll"
        style={{ gridTemplateColumns: `repeat(${COLUMNS}, 1fr)` }}
        onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
          // True when less than one visible height remains below. With 640 px of cells in a 224 px
          // list, that is past 192 px.
          const isNearEnd = scrollTop + 2 * clientHeight > scrollHeight;
          if (isNearEnd && count < hits.length) setPlace({ sought, index, count: count + AT_ONCE });
        }}
      >
        {hits.slice(0, count).map(({ text, name }, at) => (
          <button
            key={text}
            ref={at === index ? active : undefined}
            id={`${id}-${at}`}
            type="button"
            role="option"
            tabIndex={-1}
            aria-label={name}
            aria-selected={at === index}
            title={name}
            // The text would lose its caret.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(at)}
            className="h-8 min-w-0 overflow-hidden rounded-sm text-xl hover:zq-clr-background-tertiary aria-selected:zq-clr-background-accent"
          >
            {text}
          </button>
        ))}
      </div>
      <div className="truncate text-sm zq-clr-content-tertiary first-letter:uppercase">
        {hits[index]?.name ?? translate("No results")}
      </div>
    </div>
  );
}
