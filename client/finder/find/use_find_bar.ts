import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { CaretLine } from "#client/editor/outline/editing/outline_focus.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DocumentFind, type FoundText, type Replaced } from "./document_find.ts";
import { type FindFilter, withoutTypedFilter } from "./find_filters.ts";
import { CtrlFSearchMode, type FindBarProps, openFindBars } from "./open_find_bars.ts";
import { paintMatches } from "./paint_matches.ts";
import { useTypedFilter } from "./typed_filter.tsx";

const { FIND, FILTER, FILTER_REPLACE, QUERY_FILTER } = CtrlFSearchMode;
const modesInOrder: readonly CtrlFSearchMode[] = [FIND, FILTER, FILTER_REPLACE, QUERY_FILTER];
/** After a change of the notes, how long the bar waits for more. */
const REFRESH_MS = 300;

/** What is looked for in a document, what each key does there, and where the caret goes afterwards. */
export function useFindBar({ outline, request }: FindBarProps) {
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
  const filtersBeforeQuery = useRef<readonly FindFilter[]>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is typed is looked for with each key
  useEffect(() => {
    const { allFilters, chosenFilters } = find.state.getNonReactive();
    const before = filtersBeforeQuery.current;
    filtersBeforeQuery.current = isQuery ? (before ?? chosenFilters) : undefined;
    // The query shows and hides the lines then.
    if (isQuery) find.choose([], "");
    else if (before) find.choose(before, withoutTypedFilter(query, allFilters));
    find.filter(mode !== FIND && !isQuery, mode === FILTER_REPLACE);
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
  /** Behind what was found, else back to where it was. */
  const giveCaretBack = (found: FoundText | undefined, offset?: number) => {
    const { node, start, end } = cameFrom.current ?? {};
    if (found) outline.focusOnChild(found.node.portalId, found.zibId, offset);
    else if (node) outline.focus.focusOnZib(node.portalId, node.zibId, start, end);
  };
  /** Else the line that the application thinks is in use would take the caret back. */
  const noteFocus = (type: FocusContext) =>
    FocusManager.setFocusedElementId([...outline.focus.focusId, { type: FocusContext.CtrlF }, { type }]);
  const close = () => {
    const [found, offset] = [find.current, find.endOfCurrent];
    openFindBars.delete(outline);
    // The next key belongs to the line, which a filter may have hidden until now.
    flushSync(() => Tracker.flush());
    // The filter may have opened the lines above it, and above the one that had the caret.
    const isSeen = found && !closedLineAbove(found.node, outline);
    const closed = !isSeen && cameFrom.current && closedLineAbove(cameFrom.current.node, outline);
    if (closed) outline.focus.focusOn(closed);
    else giveCaretBack(isSeen ? found : undefined, offset);
  };
  const canReplace = state.numMatches > 0 && find.query.trim() !== "" && !outline.readOnly;
  const replaceAll = async () => {
    const replaced = await find.replaceAll(replacement);
    // The button has nothing left to do, and would take the focus with it.
    findField.current?.focus();
    if (replaced) tellReplaced(replaced);
    else toast.error(translate("The text could not be replaced."));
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
    else if (key === "Tab" && isInFind) giveCaretBack(find.current, find.endOfCurrent);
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

  return {
    ...{ bar, findField, replaceField },
    ...{ find, state, typedFilter, query, replacement, setReplacement, canReplace, replaceAll },
    ...{ setMode, noteFocus, close, onKeyDown },
    search(next: string): void {
      setQuery(next);
      find.find(withoutTypedFilter(next, state.allFilters));
    },
  };
}

function tellReplaced({ places: count, placesElsewhere: left }: Replaced): void {
  const others =
    left === 1
      ? translate("1 place belongs to another document.")
      : translate("{{left, number}} places belong to other documents.", { left });
  if (count === 0) {
    const reason = left > 0 ? others : translate("references and portals belong to other notes.");
    toast.info(translate("Nothing was replaced: {{reason}}", { reason }));
    return;
  }
  const done =
    count === 1 ? translate("Replaced in 1 place") : translate("Replaced in {{count, number}} places", { count });
  toast.success(left > 0 ? `${done}. ${others}` : done);
}

/** The outermost one: those within it are out of sight. */
function closedLineAbove(
  { parentNode }: EditorTreeNode,
  { notes, tree }: HierarchyEditorTreeController,
): EditorTreeNode | undefined {
  let closed: EditorTreeNode | undefined;
  for (let above = parentNode; above && above !== tree.root; above = above.parentNode) {
    if (notes.look(above.zibId, above.portalId).isCollapsed) closed = above;
  }
  return closed;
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

function stepOf({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): 1 | -1 | undefined {
  // They lead into another pane.
  if (altKey && (ctrlKey || metaKey) && key.startsWith("Arrow")) return undefined;
  if (key === "ArrowDown") return 1;
  if (key === "ArrowUp") return -1;
  return key === "Enter" || key === "F3" ? (shiftKey ? -1 : 1) : undefined;
}
