/*
 * Shows a button that opens a popup with a text field and a list of options filtered by what is
 * typed. One state, `query`, carries both the text and whether the list is open, and `activeIndex`
 * marks the row that the keyboard acts on. Typing goes through the matcher to `found`, which feeds
 * the list, the key handling and `choose`, so an index means a place in `found` and not in
 * `options`. The chosen value itself stays with the caller.
 */
import { type KeyboardEvent, type ReactElement, useId, useMemo, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { FuzzyMatcher } from "../hooks/use_fuzzy_search.ts";
import { ChevronUpDownIcon } from "../icons/icons.ts";
import { Popup } from "../popups/popup.tsx";
import { moveActiveIndex, SuggestionList } from "../popups/suggestion_list.tsx";
import type { SelectProps } from "./select.tsx";
import { TextField } from "./text_field.tsx";

export interface SearchableSelectProps<V> extends SelectProps<V> {
  /** In the field of the open list. */
  searchPlaceholder: string;
  /** Below the options, whatever is typed: for who does not find theirs. */
  lastResort?: { label: string; action(): void };
}

/** One of many values, such as a language. */
export function SearchableSelect<V>({
  options,
  value,
  onChange,
  placeholder = "",
  searchPlaceholder,
  lastResort,
  className = "",
  "aria-labelledby": labelledBy,
  ...rest
}: SearchableSelectProps<V>): ReactElement {
  const id = useId();
  // Anchors the popup. The popup is rendered once a click has set `query`, so the button is
  // mounted by then and the ref is filled.
  const button = useRef<HTMLButtonElement>(null);
  // `undefined` means closed; an empty string means open with nothing typed. Test it against
  // `undefined`, since a check for truth would take a freshly opened list for a closed one.
  const [query, setQuery] = useState<string>();
  const [activeIndex, setActiveIndex] = useState(0);
  const isOpen = query !== undefined;
  // Rebuilt when `options` is another array, so a caller that makes the array anew in each render
  // also pays for a new matcher each time.
  const matcher = useMemo(
    () => new FuzzyMatcher(options, { textOf: ({ label, keywords = "" }) => `${label} ${keywords}` }),
    [options],
  );
  const found = query ? matcher.search(query) : options;
  const chosen = options.find((option) => option.value === value);

  const open = () => {
    // `indexOf` gives -1 when the value is none of the options, and `Math.max` turns that into the
    // first row. The index fits because the list opens unfiltered, with `found` being `options`
    // itself.
    setActiveIndex(Math.max(0, options.indexOf(chosen!)));
    setQuery("");
  };
  const choose = (index: number) => {
    const option = found[index];
    // The index may point at nothing, as on Enter with no matches. Then, as for a disabled option,
    // the list stays open and `onChange` isn't called.
    if (!option || option.disabled) return;
    setQuery(undefined);
    onChange(option.value);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and the arrows belong to the input method while a word is being composed.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, found.length);
    if (next !== undefined) setActiveIndex(next);
    else if (event.key === "Enter") choose(activeIndex);
    else return;
    // Reached just for the keys handled above. Others return earlier, so that letters still get
    // into the field.
    event.preventDefault();
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        id={id}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-labelledby={labelledBy && `${labelledBy} ${id}`}
        onClick={() => (isOpen ? setQuery(undefined) : open())}
        className={`inline-flex h-[30px] min-w-28 items-center justify-between gap-2 rounded-sm border zq-clr-border-strong zq-clr-background-primary pr-2 pl-2.5 text-ui transition-colors enabled:hover:zq-clr-background-secondary disabled:opacity-50 ${className}`}
        {...rest}
      >
        <span className={`truncate ${chosen ? "" : "zq-clr-content-tertiary"}`}>{chosen?.label ?? placeholder}</span>
        <ChevronUpDownIcon size={14} className="zq-clr-content-tertiary" />
      </button>
      {isOpen && (
        <Popup anchor={button.current!} matchesAnchorWidth placement="bottom-end" onClose={() => setQuery(undefined)}>
          <TextField
            autoFocus
            className="p-1.5 pb-0"
            aria-label={searchPlaceholder}
            placeholder={searchPlaceholder}
            aria-controls={`${id}-list`}
            aria-activedescendant={found.length > 0 ? `${id}-list-${activeIndex}` : undefined}
            value={query}
            onChange={(next) => {
              setQuery(next);
              // The old index counted rows of the previous result. With row 7 active and two
              // matches left, it would point past the end, so the first match becomes active.
              setActiveIndex(0);
            }}
            onKeyDown={onKeyDown}
          />
          {found.length === 0 && (
            <p className="px-3 py-2 text-ui zq-clr-content-tertiary">{translate("Nothing found")}</p>
          )}
          <div className="max-h-72 overflow-y-auto">
            <SuggestionList
              id={`${id}-list`}
              suggestions={found.map((option) => ({
                id: option.label,
                label: option.label,
                description: option.description,
                isSelected: option.value === value,
              }))}
              activeIndex={activeIndex}
              onActivate={setActiveIndex}
              onChoose={choose}
            />
          </div>
          {lastResort && (
            <button
              type="button"
              className="w-full border-t px-3 py-2 text-start text-ui zq-clr-content-secondary hover:zq-clr-background-secondary"
              onClick={() => {
                // Closes the list before the action runs, which may open something of its own.
                setQuery(undefined);
                lastResort.action();
              }}
            >
              {lastResort.label}
            </button>
          )}
        </Popup>
      )}
    </>
  );
}
