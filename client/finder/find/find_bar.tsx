import { type KeyboardEvent, type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { NamedTimer } from "#client/runtime/named_timer.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronUpIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { DocumentFind, type FindState } from "./document_find.ts";
import { FilterChips } from "./filter_chips.tsx";
import { CtrlFSearchMode, type FindBarProps, openFindBars } from "./open_find_bars.ts";
import { paintMatches } from "./paint_matches.ts";

const { FIND, FILTER, FILTER_REPLACE } = CtrlFSearchMode;
const modesInOrder: readonly CtrlFSearchMode[] = [FIND, FILTER, FILTER_REPLACE];
/** After a change of the notes, how long the bar waits for more. */
const REFRESH_MS = 300;

/** Finds a text in an open document, and replaces it. Everything can be done by keyboard. */
export function CtrlFSearchBar({ outline, request }: FindBarProps): ReactElement {
  const [find] = useState(() => new DocumentFind(outline));
  const [query, setQuery] = useState("");
  const [replacement, setReplacement] = useState("");
  const findField = useRef<HTMLInputElement>(null);
  const replaceField = useRef<HTMLInputElement>(null);
  const { mode } = request;
  const state = useReactive(() => find.state.get(), [find], "CtrlFSearchBar");
  useFoundText(outline, find);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks for the caret
  useLayoutEffect(() => {
    findField.current?.focus();
    findField.current?.select();
  }, [request]);

  useEffect(() => find.filter(mode !== FIND), [find, mode]);

  const setMode = (next: CtrlFSearchMode) => openFindBars.set(outline, { ...request, mode: next });
  /** To where something was found, else back to where it was. */
  const placeOfCaret = () => find.current?.node ?? outline.focus.lastFocusedZib;
  const giveCaretBack = (line = placeOfCaret()) => {
    if (line) outline.focusOnChild(line.portalId, line.zibId);
  };
  /** Else the line that the application thinks is in use would take the caret back. */
  const noteFocus = (type: FocusContext) =>
    FocusManager.setFocusedElementId([...outline.focus.focusId, { type: FocusContext.CtrlF }, { type }]);
  const close = () => {
    const line = placeOfCaret();
    openFindBars.delete(outline);
    // The next key belongs to the line, which a filter may have hidden until now.
    flushSync(() => Tracker.flush());
    giveCaretBack(line);
  };
  const replaceAll = async () => {
    const count = await find.replaceAll(replacement);
    // The button has nothing left to do, and would take the focus with it.
    findField.current?.focus();
    toast.success(translate("Replaced {{count, number}}", { count }));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and arrows belong to an open composition first.
    if (event.nativeEvent.isComposing) return;
    const step = stepOf(event);
    if (step) find.step(step);
    else if (event.key === "Escape") close();
    else if (event.key === "Tab" && mode === FILTER_REPLACE) {
      (document.activeElement === replaceField.current ? findField : replaceField).current?.focus();
    } else if (event.key === "Tab" && document.activeElement === findField.current) giveCaretBack();
    else if (event.key.toLowerCase() === "f" && (event.ctrlKey || event.metaKey)) {
      setMode(modesInOrder[(modesInOrder.indexOf(mode) + 1) % modesInOrder.length]);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div className="sticky top-3 z-10 h-0">
      {/* biome-ignore lint/a11y/useSemanticElements: there is no form to send */}
      <div
        id="hierarchy-editor__ctrl-f"
        role="search"
        aria-label={translate("Find in this document")}
        onKeyDown={onKeyDown}
        className="absolute -top-8 right-0 flex w-[340px] animate-appear flex-col gap-2 rounded-md border zq-clr-background-elevated p-2 shadow-10"
      >
        <div className="flex items-center gap-1">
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
              find.find(next);
            }}
            endContent={(query || state.chosenFilters.length > 0) && <CtrlFMatchCounter state={state} />}
          />
          <IconButton
            size="small"
            icon={ChevronUpIcon}
            label={translate("Previous match")}
            shortcut="Shift+Enter"
            data-test="Ctrl F Up Button"
            disabled={state.numMatches === 0}
            onClick={() => find.step(-1)}
          />
          <IconButton
            size="small"
            icon={ChevronDownIcon}
            label={translate("Next match")}
            shortcut="Enter"
            data-test="Ctrl F Down Button"
            disabled={state.numMatches === 0}
            onClick={() => find.step(1)}
          />
          <IconButton
            size="small"
            icon={CloseIcon}
            label={translate("Done")}
            shortcut="Escape"
            data-test="Ctrl F Done Button"
            onClick={close}
          />
        </div>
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
            <Button
              data-test="Ctrl F Replace Button"
              disabled={state.numMatches === 0 || outline.readOnly}
              onClick={replaceAll}
            >
              {translate("Replace")}
            </Button>
          </div>
        )}
        {mode !== FIND && <FilterChips state={state} choose={(filters) => find.choose(filters)} />}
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

function ModeMenu({ mode, choose }: { mode: CtrlFSearchMode; choose(mode: CtrlFSearchMode): void }): ReactElement {
  const modes = [
    { value: FIND, label: translate("Find"), dataTest: "ctrl-f-find-option" },
    { value: FILTER, label: translate("Filter"), dataTest: "ctrl-f-filter-option" },
    { value: FILTER_REPLACE, label: translate("Replace"), dataTest: "ctrl-f-replace-option" },
  ];
  return (
    <Menu
      options={modes.map(({ value, ...texts }) => ({
        ...texts,
        isSelected: value === mode,
        action: () => choose(value),
      }))}
    >
      <Button kind="quiet" size="small" endEnhancer={ChevronDownIcon} className="-ml-1">
        {modes.find(({ value }) => value === mode)?.label}
      </Button>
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
function useFoundText(outline: HierarchyEditorTreeController, find: DocumentFind): void {
  useEffect(() => {
    const { display } = outline;
    if (!display) return;
    const marks = paintMatches(display, find);
    const changedIds = new Set<string>();
    const refresh = () => {
      find.refresh(changedIds);
      changedIds.clear();
    };
    const timer = new NamedTimer("findInDocument", refresh, REFRESH_MS);
    const stopListening = getZibCollection(CURRENT_KNOWLEDGE_BASE).ReactiveStore.changes.addListener(({ _id }) => {
      changedIds.add(_id);
      timer.startIfNotRunning();
    });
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
  }, [outline, find]);
}

function stepOf({ key, shiftKey }: KeyboardEvent): 1 | -1 | undefined {
  if (key === "ArrowDown") return 1;
  if (key === "ArrowUp") return -1;
  return key === "Enter" || key === "F3" ? (shiftKey ? -1 : 1) : undefined;
}
