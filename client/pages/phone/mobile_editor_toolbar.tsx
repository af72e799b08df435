/*
 * Decides which bar stands at the bottom of a phone's screen and gives its buttons something to
 * act on. Three reactive lookups start from the focused pane and find an outline with chosen
 * lines, one being written in, or one that is merely shown. The first two each bring a bar of
 * their own; without them come the reading tools, if there is an outline to edit, and the
 * fallback. The buttons then call that outline directly or run commands through a lookup made for
 * it.
 */
import type { ReactElement } from "react";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { rowOfCommand, usableAction } from "#client/editor/commands/slash_command_controller.ts";
import { openCommandPalette } from "#client/editor/menus/command_palette.tsx";
import { chosenLinesOf } from "#client/editor/outline/choosing/line_choosing.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { trackSignificantEvent } from "#client/settings/usage/significant_events.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AddFlashcardsIcon,
  CheckIcon,
  HighlightIcon,
  IndentMobileIcon,
  OutdentMobileIcon,
  PlusIcon,
  RedoIcon,
  TrailingEnterIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { paneControllers, writtenOutlineOf } from "#client/window/panes/pane_focus.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { floatingToolbarInsertActions } from "#client/window/toolbar/insert_actions.ts";
import { MobileSelectionBar } from "./mobile_selection_bar.tsx";
import { Tool } from "./tool.tsx";

/** Above the keyboard of a phone, which has neither Tab nor Ctrl. While nobody writes, the ways around stand there. */
export function MobileEditorToolbar({ fallback }: { fallback: ReactElement }): ReactElement {
  const outline = useReactive(writtenOutline, [], "MobileEditorToolbar");
  const choosing = useReactive(outlineWithChosenLines, [], "outlineWithChosenLines");
  // Chosen lines go before writing, so an outline that counts as both gets the bar for its
  // selection.
  if (choosing) return <MobileSelectionBar outline={choosing} />;
  if (outline) return <Toolbar outline={outline} />;
  return (
    <>
      <ReadingToolbar />
      {fallback}
    </>
  );
}

/** For the document that somebody reads. */
function ReadingToolbar(): ReactElement | null {
  const outline = useReactive(shownOutline, [], "ReadingToolbar");
  // Without an outline that can be changed, only the fallback is left on screen.
  if (!outline) return null;
  return (
    <div
      role="toolbar"
      aria-label={translate("Document")}
      className="flex h-11 shrink-0 items-center justify-end border-t px-2 zq-clr-background-primary print:hidden"
    >
      <UndoTools outline={outline} />
      <Tool icon={PlusIcon} label={translate("Add")} onPress={() => outline.edits.insertZibAtBeginning()} />
    </div>
  );
}

function UndoTools({ outline }: { outline: HierarchyEditorTreeController }): ReactElement {
  // What can be undone comes from the shared history, while the outline carries it out. Both
  // toolbars use these buttons.
  const canUndo = undoHistory.canUndo.useHook("canUndo");
  const canRedo = undoHistory.canRedo.useHook("canRedo");
  return (
    <>
      <Tool icon={UndoIcon} label={translate("Undo")} isDisabled={!canUndo} onPress={() => void outline.undo()} />
      <Tool icon={RedoIcon} label={translate("Redo")} isDisabled={!canRedo} onPress={() => void outline.redo()} />
    </>
  );
}

function Toolbar({ outline }: { outline: HierarchyEditorTreeController }): ReactElement {
  // The action is found by its id among those on offer now. If it is missing, its button is left
  // out.
  const card = useReactive(() => floatingToolbarInsertActions().find(({ id }) => id === "basicCard"), [], "basicCard");
  const insertCard = () => {
    void recordUsage("MobileToolbarInsertCard");
    // Equal to five and not at least five, so the event is sent once: the fourth card and the
    // sixth do not send it. The count lives outside of the component and goes on when the toolbar
    // is mounted again.
    if (++insertedCards === 5) trackSignificantEvent("CREATE_5_FLASHCARDS_IN_SESSION");
    void card?.insert(outline);
  };
  // Also for who has chosen that Enter never splits: there is no Alt here.
  const pressEnter = () => {
    void recordUsage("MobileToolbarPressEnter");
    outline.onPressedEnter({ split: true });
  };
  const openCommands = () => {
    void recordUsage("MobileToolbarActivateInsertMenu");
    // A new lookup on each press, for the outline as it is then.
    openCommandPalette(new CommandLookup(outline));
  };
  return (
    <div
      role="toolbar"
      aria-label={translate("Edit")}
      className="flex h-12 shrink-0 items-center justify-between overflow-x-auto border-t [scrollbar-width:none] zq-clr-background-primary px-1 pb-[env(safe-area-inset-bottom)]"
      // The caret stays in its line, and the keyboard with it.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Tool icon={PlusIcon} label={translate("All commands")} onPress={openCommands} />
      {card && <Tool icon={AddFlashcardsIcon} label={translate("Flashcard")} onPress={insertCard} />}
      <Menu options={() => highlightEntries(outline)} placement="top">
        <Tool icon={HighlightIcon} label={translate("Highlight")} />
      </Menu>
      <Tool icon={OutdentMobileIcon} label={translate("Outdent")} onPress={() => void outline.outdent()} />
      <Tool icon={IndentMobileIcon} label={translate("Indent")} onPress={() => void outline.indent()} />
      <UndoTools outline={outline} />
      <Tool icon={CheckIcon} label={translate("Select lines")} onPress={() => chosenLinesOf(outline).setActive(true)} />
      <Tool icon={TrailingEnterIcon} label={translate("New line")} onPress={pressEnter} />
    </div>
  );
}

/** Since the page has loaded. */
let insertedCards = 0;

/**
 * Builds the entries anew on each call, so the marks and the usable colours fit the current state.
 * Each call also counts as one use.
 */
function highlightEntries(outline: HierarchyEditorTreeController): MenuEntry[] {
  void recordUsage("MobileToolbarHighlight");
  const lookup = new CommandLookup(outline);
  // An empty array drops a command that cannot be used here. If two of the seven cannot, the menu
  // has five entries.
  return highlightCommands.flatMap((id) => {
    const action = usableAction(id, lookup);
    return action
      ? [
          {
            label: translate(rowOfCommand(id).name),
            isSelected: action.isOn?.(lookup),
            // Runs with the same lookup that decided whether the entry is usable and marked.
            action: () => void action.run(lookup),
          },
        ]
      : [];
  });
}

/**
 * The menu keeps this order, with the way to remove a highlight at the end.
 */
const highlightCommands = [
  ...["highlightRed", "highlightOrange", "highlightYellow", "highlightGreen", "highlightBlue", "highlightPurple"],
  "noHighlight",
];

/** Reactive. */
function outlineWithChosenLines(): HierarchyEditorTreeController | undefined {
  // Starts from the controller of the focused pane, whether or not somebody writes in it.
  const outline = paneControllers.get(panes.focusedPaneId ?? "");
  // Reading isActive here makes the caller follow it, so the selection bar goes when the choosing
  // ends.
  return outline && chosenLinesOf(outline).isActive.get() ? outline : undefined;
}

/** Reactive. */
function shownOutline(): HierarchyEditorTreeController | undefined {
  // Unlike the lookup below, this one does not ask whether somebody writes: it is for the tools
  // beside a document being read.
  const outline = paneControllers.get(panes.focusedPaneId ?? "");
  return outline?.readOnly ? undefined : outline;
}

/** Reactive. */
function writtenOutline(): HierarchyEditorTreeController | undefined {
  const outline = panes.focusedPaneId ? writtenOutlineOf(panes.focusedPaneId) : undefined;
  // A read-only outline counts as none, so no editing tools appear for it.
  return outline?.readOnly ? undefined : outline;
}
