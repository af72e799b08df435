import {
  type KeyboardEvent,
  type ReactElement,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { CaretLine } from "#client/editor/outline/editing/outline_focus.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { MatchSteps } from "#client/ui/controls/match_steps.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { DocumentFind, type FindState, type FoundText } from "./document_find.ts";
import { FilterChips } from "./filter_chips.tsx";
import { withoutTypedFilter } from "./find_filters.ts";
import { CtrlFSearchMode, type FindBarProps, openFindBars } from "./open_find_bars.ts";
import { paintMatches } from "./paint_matches.ts";
import { QueryFilter } from "./query_filter.tsx";
import { useTypedFilter } from "./typed_filter.tsx";

const { FIND, FILTER, FILTER_REPLACE, QUERY_FILTER } = CtrlFSearchMode;
const modesInOrder: readonly CtrlFSearchMode[] = [FIND, FILTER, FILTER_REPLACE, QUERY_FILTER];
/** After a change of the notes, how long the bar waits for more. */
const REFRESH_MS = 300;

/** Finds a text in an open document, and replaces it. Everything can be done by keyboard. */
export function CtrlFSearchBar({ outline, request }: FindBarProps): ReactElement {
  const [find] = useState(() => new DocumentFind(outline));
  const [query, setQuery] = useState("");
  const [replacement, setReplacement] = useState("");
  const bar = useRef<HTMLDivElement>(null);
  const findField = useRef<HTMLInputElement>(null);
  const replaceField = useRef<HTMLInputElement>(null);
  const cameFrom = useRef<CaretLine>(undefined);
  const { mode } = request;
  const state = useReactive(() => find.state.get(), [find], "CtrlFSearchBar");
  useFoundText(outline, find, bar);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks for the caret
  useLayoutEffect(() => {
    const { caretLine } = outline.focus;
    if (caretLine) cameFrom.current = caretLine;
    findField.current?.focus();
    findField.current?.select();
  }, [request]);

  const isQuery = mode === QUERY_FILTER;
  useEffect(() => {
    // The query shows and hides the lines then.
    if (isQuery) find.choose([], "");
    find.filter(mode !== FIND && !isQuery);
  }, [find, mode, isQuery]);
  const typedFilter = useTypedFilter(query, state, (filter, rest) => {
    setQuery(rest);
    find.choose([...state.chosenFilters, filter], rest);
  });

  const setMode = (next: CtrlFSearchMode) => {
    openFindBars.set(outline, { ...request, mode: next });
    // The next key is meant for that mode.
    flushSync(() => Tracker.flush());
  };
  /** To where something was found, else back to where it was. */
  const giveCaretBack = (found: FoundText | undefined) => {
    const { node, start, end } = cameFrom.current ?? {};
    if (found) outline.focusOnChild(found.node.portalId, found.zibId);
    else if (node) outline.focus.focusOnZib(node.portalId, node.zibId, start, end);
  };
  /** Else the line that the application thinks is in use would take the caret back. */
  const noteFocus = (type: FocusContext) =>
    FocusManager.setFocusedElementId([...outline.focus.focusId, { type: FocusContext.CtrlF }, { type }]);
  const close = () => {
    const found = find.current;
    openFindBars.delete(outline);
    // The next key belongs to the line, which a filter may have hidden until now.
    flushSync(() => Tracker.flush());
    // The filter may have opened the lines above it.
    giveCaretBack(found && isInClosedLine(found.node, outline) ? undefined : found);
  };
  const canReplace = state.numMatches > 0 && find.query.trim() !== "" && !outline.readOnly;
  const replaceAll = async () => {
    const count = await find.replaceAll(replacement);
    // The button has nothing left to do, and would take the focus with it.
    findField.current?.focus();
    if (count === undefined) toast.error(translate("The text could not be replaced."));
    else if (count === 0) toast.info(translate("Nothing was replaced: references and portals belong to other notes."));
    else if (count === 1) toast.success(translate("Replaced in 1 place"));
    else toast.success(translate("Replaced in {{count, number}} places", { count }));
  };
  /** Answers whether the key was the bar's. */
  const takeKey = (event: KeyboardEvent): boolean => {
    const { key, target } = event;
    const hasMod = event.ctrlKey || event.metaKey;
    const isInFind = target === findField.current;
    if (isInFind && typedFilter.takeKey(event)) return true;
    const step = key === "F3" || target instanceof HTMLInputElement ? stepOf(event) : undefined;
    if (key === "Enter" && hasMod && mode === FILTER_REPLACE) {
      if (canReplace) void replaceAll();
    } else if (step) find.step(step);
    else if (key === "Escape") close();
    else if (key === "Tab" && mode === FILTER_REPLACE) (isInFind ? replaceField : findField).current?.focus();
    else if (key === "Tab" && isInFind) giveCaretBack(find.current);
    else if (key === "Backspace" && isInFind && query === "") find.choose(state.chosenFilters.slice(0, -1));
    else if (hasMod && letterOfKey(event) === "f")
      setMode(modesInOrder[(modesInOrder.indexOf(mode) + 1) % modesInOrder.length]);
    else return false;
    return true;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and arrows belong to an open composition first, and the keys of the menu to that.
    const isOwn = !event.nativeEvent.isComposing && event.currentTarget.contains(event.target as Node);
    if (!isOwn || !takeKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    // In a narrow pane it would cover the first lines for good: there it takes room of its own.
    <div className="pointer-events-none sticky -top-5 z-10 -mt-8 mb-8 flex h-0 items-start justify-end @max-[640px]:mb-3 @max-[640px]:h-auto">
      {/* biome-ignore lint/a11y/useSemanticElements: there is no form to send */}
      <div
        ref={bar}
        id="hierarchy-editor__ctrl-f"
        role="search"
        aria-label={translate("Find in this document")}
        onKeyDown={onKeyDown}
        className="pointer-events-auto flex w-[340px] max-w-full animate-appear flex-col gap-2 rounded-md border zq-clr-background-elevated p-2 shadow-10"
      >
        <div className="flex items-center gap-1">
          {isQuery ? (
            <QueryFilter
              outline={outline}
              focusId={[...outline.focus.focusId, { type: FocusContext.CtrlF }]}
              find={find}
              close={close}
            />
          ) : (
            <>
              <TextField
                ref={findField}
                className="min-w-0 flex-1"
                aria-label={translate("Find")}
                placeholder={mode === FIND ? translate("Find") : translate("Filter")}
                data-test="Ctrl F Input"
                onFocus={() => noteFocus(FocusContext.CtrlFFind)}
                value={query}
                onChange={(next) => {
                  setQuery(next);
                  find.find(withoutTypedFilter(next, state.allFilters));
                }}
                endContent={(query || state.chosenFilters.length > 0) && <CtrlFMatchCounter state={state} />}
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
            onClick={close}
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
              onFocus={() => noteFocus(FocusContext.CtrlFReplace)}
              value={replacement}
              onChange={setReplacement}
            />
            <Button data-test="Ctrl F Replace Button" shortcut="Mod+Enter" disabled={!canReplace} onClick={replaceAll}>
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
          <ModeMenu mode={mode} choose={setMode} />
          {mode === FIND && state.numHiddenLines > 0 && (
            <button
              type="button"
              data-test="Ctrl F Collapsed Descendants Link"
              className="hover:zq-clr-content-accent hover:underline"
              onClick={() => setMode(FILTER)}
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

function isInClosedLine({ parentNode }: EditorTreeNode, { notes, tree }: HierarchyEditorTreeController): boolean {
  for (let above = parentNode; above && above !== tree.root; above = above.parentNode) {
    if (notes.look(above.zibId, above.portalId).isCollapsed) return true;
  }
  return false;
}

function ModeMenu({ mode, choose }: { mode: CtrlFSearchMode; choose(mode: CtrlFSearchMode): void }): ReactElement {
  const modes = [
    { value: FIND, label: translate("Find"), dataTest: "ctrl-f-find-option" },
    { value: FILTER, label: translate("Filter"), dataTest: "ctrl-f-filter-option" },
    { value: FILTER_REPLACE, label: translate("Replace"), dataTest: "ctrl-f-replace-option" },
    { value: QUERY_FILTER, label: translate("Query Filter"), dataTest: "ctrl-f-query-filter-option" },
  ];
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
  return (
    <span data-num-matches={numMatches} className="shrink-0 text-sm tabular-nums zq-clr-content-tertiary">
      {currentMatch > 0
        ? translate("{{current, number}} of {{total, number}}", { current: currentMatch, total: numMatches })
        : translate("{{numMatches, number}} matches", { numMatches })}
    </span>
  );
}

/** Marks the matches on the page, and looks again when notes change while the bar is open. */
function useFoundText(
  outline: HierarchyEditorTreeController,
  find: DocumentFind,
  bar: RefObject<HTMLElement | null>,
): void {
  useEffect(() => {
    const { display } = outline;
    if (!display) return;
    const marks = paintMatches(display, find, bar.current!);
    // The collapsed lines are known by the time of the first key.
    find.find(find.query);
    const changedIds = new Set<string>();
    const refresh = () => {
      find.refresh(changedIds);
      changedIds.clear();
    };
    const timer = new NamedTimer("findInDocument", refresh, REFRESH_MS);
    const stopListening = getZibCollection(outline.notes.knowledgeBaseId).ReactiveStore.changes.addListener(
      ({ _id }) => {
        changedIds.add(_id);
        timer.startIfNotRunning();
      },
    );
    const painting = Tracker.autorun(() => {
      find.state.get();
      marks.paint();
    }, "paintMatches");
    return () => {
      painting.stop();
      timer.cancel();
      stopListening();
      marks.stop();
      find.dispose();
    };
  }, [outline, find, bar]);
}

function stepOf({ key, shiftKey }: KeyboardEvent): 1 | -1 | undefined {
  if (key === "ArrowDown") return 1;
  if (key === "ArrowUp") return -1;
  return key === "Enter" || key === "F3" ? (shiftKey ? -1 : 1) : undefined;
}
