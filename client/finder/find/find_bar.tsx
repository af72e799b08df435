/*
 * Draws the find bar over an outline and connects its controls to useFindBar, which supplies the
 * query, the replacement, the find state and the handlers. Typing, stepping and choosing filters
 * go out through these, and the results come back as state for the counter, the chips and the
 * buttons. The mode decides which rows are there: a query filter takes the place of the text field
 * and the chips, and the replace row belongs to one mode alone. The menu in the last row stays in
 * every mode, so there is a way back from each.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { MatchSteps } from "#client/ui/controls/match_steps.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { ChevronDownIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import type { FindState } from "./document_find.ts";
import { FilterChips } from "./filter_chips.tsx";
import { CtrlFSearchMode, type FindBarProps } from "./open_find_bars.ts";
import { QueryFilter } from "./query_filter.tsx";
import { useFindBar } from "./use_find_bar.ts";

/**
 * FIND is 0 and therefore falsy, so a mode has to be compared with ===, not tested for truth.
 */
const { FIND, FILTER, FILTER_REPLACE, QUERY_FILTER } = CtrlFSearchMode;

/** Finds a text in an open document, and replaces it. Everything can be done by keyboard. */
export function CtrlFSearchBar({ outline, request }: FindBarProps): ReactElement {
  // Read from the request at each render and not copied into local state, so a bar that is already
  // open follows when a new request for its outline arrives.
  const { mode } = request;
  const isQuery = mode === QUERY_FILTER;
  // The refs are filled only while their elements are drawn: findField has none in query mode, and
  // replaceField has one only in FILTER_REPLACE.
  const { bar, find, findField, replaceField, state, typedFilter, ...use } = useFindBar({ outline, request });

  // With a height of zero and opposite margins the bar floats over the document without pushing
  // its lines down. The outer element lets the pointer through to the text beside the bar, and the
  // inner one takes it again. The counter also shows for an empty query once a filter is chosen,
  // as that alone narrows the lines. While the list for a typed filter is open, the offered chips
  // give way to it, but the applied ones stay and can still be removed.
  return (
    // In a narrow pane it would cover the first lines for good: there it takes room of its own.
    <div className="pointer-events-none sticky -top-5 z-10 -mt-8 mb-8 flex h-0 items-start justify-end @max-[640px]:mb-3 @max-[640px]:h-auto">
      {/* biome-ignore lint/a11y/useSemanticElements: there is no form to send */}
      <div
        ref={bar}
        id="hierarchy-editor__ctrl-f"
        role="search"
        aria-label={translate("Find in this document")}
        onKeyDown={use.onKeyDown}
        className="pointer-events-auto flex w-[340px] max-w-full animate-appear flex-col gap-2 rounded-md border zq-clr-background-elevated p-2 shadow-10"
      >
        <div className="flex items-center gap-1">
          {isQuery ? (
            <QueryFilter
              outline={outline}
              focusId={[...outline.focus.focusId, { type: FocusContext.CtrlF }]}
              find={find}
              close={use.close}
            />
          ) : (
            <>
              <TextField
                ref={findField}
                className="min-w-0 flex-1"
                aria-label={translate("Find")}
                placeholder={mode === FIND ? translate("Find") : translate("Filter")}
                data-test="Ctrl F Input"
                onFocus={() => use.noteFocus(FocusContext.CtrlFFind)}
                value={use.query}
                onChange={use.search}
                endContent={(use.query || state.chosenFilters.length > 0) && <CtrlFMatchCounter state={state} />}
              />
              <MatchSteps disabled={state.numMatches === 0} onStep={(by) => find.step(by)} />
            </>
          )}
          <IconButton
            size="small"
            icon={CloseIcon}
            label={translate("Done")}
            shortcut="Escape"
            data-test="Ctrl F Done Button"
            onClick={use.close}
          />
        </div>
        {typedFilter.list}
        {mode === FILTER_REPLACE && (
          <div className="flex items-center gap-2">
            <TextField
              ref={replaceField}
              className="min-w-0 flex-1"
              aria-label={translate("Replace")}
              placeholder={translate("Replace")}
              onFocus={() => use.noteFocus(FocusContext.CtrlFReplace)}
              value={use.replacement}
              onChange={use.setReplacement}
            />
            <Button
              data-test="Ctrl F Replace Button"
              shortcut="Mod+Enter"
              disabled={!use.canReplace}
              onClick={use.replaceAll}
            >
              {translate("Replace")}
            </Button>
          </div>
        )}
        {!isQuery && (
          <FilterChips
            state={state}
            offersMore={mode !== FIND && !typedFilter.list}
            choose={(filters) => find.choose(filters)}
          />
        )}
        <div className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          <ModeMenu mode={mode} choose={use.setMode} />
          {mode === FIND && state.numHiddenLines > 0 && (
            <button
              type="button"
              data-test="Ctrl F Collapsed Descendants Link"
              className="hover:zq-clr-content-accent hover:underline"
              onClick={() => use.setMode(FILTER)}
            >
              {state.numHiddenLines === 1
                ? translate("1 result in a collapsed bullet.")
                : translate("{{count, number}} results in collapsed bullets.", { count: state.numHiddenLines })}{" "}
              {translate("View in Filter Mode")}
            </button>
          )}
        </div>
      </div>
    </div>
  );
}

function ModeMenu({ mode, choose }: { mode: CtrlFSearchMode; choose(mode: CtrlFSearchMode): void }): ReactElement {
  // The order here is the order in the menu and has nothing to do with the numbers of the modes,
  // which run 0, 3, 2, 1. Each mode needs an entry: the button takes its text from the one that
  // matches, and would stand empty without it. The labels are made within the component so that
  // translate runs at each render, not once on loading.
  const modes = [
    { value: FIND, label: translate("Find"), dataTest: "ctrl-f-find-option" },
    { value: FILTER, label: translate("Filter"), dataTest: "ctrl-f-filter-option" },
    { value: FILTER_REPLACE, label: translate("Replace"), dataTest: "ctrl-f-replace-option" },
    { value: QUERY_FILTER, label: translate("Query Filter"), dataTest: "ctrl-f-query-filter-option" },
  ];
  // The value is held back from the option and serves only to mark the current mode and to be
  // passed on when picked.
  return (
    <Menu
      options={modes.map(({ value, ...texts }) => ({
        ...texts,
        isSelected: value === mode,
        action: () => choose(value),
      }))}
    >
      <Tooltip label={translate("Switch mode")} shortcut="Mod+Alt+F">
        <Button kind="quiet" size="small" endEnhancer={ChevronDownIcon} className="-ml-1">
          {modes.find(({ value }) => value === mode)?.label}
        </Button>
      </Tooltip>
    </Menu>
  );
}

function CtrlFMatchCounter({ state: { numMatches, currentMatch } }: { state: FindState }): ReactElement {
  // currentMatch counts from 1, and 0 means that no match is the current one. With 12 matches, 3
  // gives "3 of 12" and 0 gives "12 matches". The attribute carries the bare total, whatever the
  // language or wording. Digits of equal width keep the text from jittering while stepping.
  return (
    <span data-num-matches={numMatches} className="shrink-0 text-sm tabular-nums zq-clr-content-tertiary">
      {currentMatch > 0
        ? translate("{{current, number}} of {{total, number}}", { current: currentMatch, total: numMatches })
        : translate("{{numMatches, number}} matches", { numMatches })}
    </span>
  );
}
