/*
 * Maps the names of commands to what they do in a window, together with whether they are offered
 * and whether they are on. Entries for panes are built by small wrappers that look up the focused
 * pane when the command runs, not when the table is made. Those wrappers are function
 * declarations, which are hoisted, so the table can call them although they stand below it. The
 * commands of the finder and the queue are spread in first, so an entry here with the same name
 * replaces theirs.
 */
import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { finderCommands } from "#client/finder/finder_commands.ts";
import { queueCommands } from "#client/queue/queue_commands.ts";
import type { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { listedRightSidebarTabs } from "#client/ui/registries/right_sidebar_tabs.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { isPinned, isWide, openToday, startDocument, togglePinned } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { getPaneToggleAction, runPaneToggleAction } from "#client/window/panes/notes_pane.ts";
import { closePane, goToPane } from "#client/window/panes/pane_carets.ts";
import { router } from "#client/window/routes/page_router.ts";
import { areCustomStylesOn, hasCustomStyles, toggleCustomStyles } from "#client/window/screen/custom_css.ts";
import { leftSidebarCollapse } from "#client/window/sidebar/left_sidebar_collapse.ts";
import { openNewTab, panes, tabs } from "#client/window/tabs/window_tabs.ts";
import type { Side } from "#client/window/tabs/window_tree.ts";
import { Env } from "#libs/shared/env.ts";

/**
 * Handed to panes.moveBorder for each run of a resize command, whichever the side.
 */
const BORDER_STEP = 5;

/** What the commands for the window do: for keys, and for lists of commands. */
export const windowCommands: CommandActions = {
  ...finderCommands,
  ...queueCommands,
  find: { run: findWhereOneReads },
  practice: { run: () => router.go("Flashcards") },
  newDocument: { run: () => startDocument() },
  todaysNote: { run: () => openToday() },
  todaysNoteInPane: { run: () => openToday({ inNewPane: true }) },
  quickAdd: { opens: true, run: async () => (await import("#client/window/documents/quick_add.tsx")).openQuickAdd() },
  allNotes: { run: () => router.go("Notes") },
  goBack: { run: () => router.back() },
  goForward: { run: () => router.forward() },
  toggleSidebar: { run: () => toggle(leftSidebarCollapse()) },
  newTab: { run: openNewTab },
  closeTab: { run: () => tabs.currentId && tabs.closeTab(tabs.currentId) },
  reopenTab: { isOffered: () => tabs.hasClosedTabs, run: () => tabs.reopenClosed() },
  toggleRightSidebar: {
    isOffered: () => listedRightSidebarTabs().length > 0,
    run: () => toggle(LocalReactiveDataStore.sidebar.rightSidebarCollapsed),
  },
  switchKnowledgeBase: {
    opens: true,
    async run() {
      const { knowledgeBaseEntries } = await import("#client/window/sidebar/knowledge_base_menu.tsx");
      // The place is looked up after the import has finished, so it fits the page as it is by
      // then.
      showMenuAt("knowledge-base-menu", knowledgeBaseEntries());
    },
  },
  copyDebugInfo: {
    async run() {
      await (await import("#client/pages/debug_report/copy_debug_info.ts")).copyDebugInfo();
    },
  },
  reloadSearchCache: { run: () => router.go("ReloadSearchCache") },
  wideLayout: {
    // The lines of phones have all the width there is.
    isOffered: ({ document }) =>
      !Env.mobile.mode.isPhone && !!document?.isTaggedAsDocument() && !editingSettings.useFullScreenWidth.get(),
    isOn: ({ document }) => isWide(document),
    // Needs a document: isOffered makes sure of one, run itself does not check. The new state is
    // worked out inside the write, from what the document says at that moment.
    run: (lookup) => lookup.write("wideLayout", () => lookup.document!.setFullWidthDocument(!isWide(lookup.document))),
  },
  disableCustomCss: { isOffered: hasCustomStyles, isOn: areCustomStylesOn, run: toggleCustomStyles },
  keyboardShortcuts: {
    opens: true,
    run: async () => (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts(),
  },
  renameTab: { run: () => FastSession.triggerRenameCurrentTab.set(true) },
  pinDocument: {
    isOffered: ({ document }) => document !== undefined,
    // Unlike wideLayout, this asserts that there is a document, so isOffered has to be asked
    // first.
    isOn: ({ document }) => isPinned(document!),
    run: (lookup) => lookup.write("pinDocument", () => togglePinned(lookup.document!)),
  },

  splitRight: onPane((paneId) => split(paneId, "row")),
  splitDown: onPane((paneId) => split(paneId, "column")),
  closePane: amongPanes(closePane),
  toggleNotesPane: {
    isOffered: () => getPaneToggleAction(panes, findZib) !== undefined,
    run() {
      // Worked out anew, because the panes may have changed since the command was offered. With
      // nothing to do it returns undefined.
      const action = getPaneToggleAction(panes, findZib);
      return action && runPaneToggleAction(panes, action);
    },
  },
  focusPaneLeft: amongPanes((paneId) => goToPane(panes.beside(paneId, "left"))),
  focusPaneRight: amongPanes((paneId) => goToPane(panes.beside(paneId, "right"))),
  focusPaneUp: amongPanes((paneId) => goToPane(panes.beside(paneId, "up"))),
  focusPaneDown: amongPanes((paneId) => goToPane(panes.beside(paneId, "down"))),
  movePaneLeft: move("left"),
  movePaneRight: move("right"),
  movePaneUp: move("up"),
  movePaneDown: move("down"),
  resizePaneLeft: moveBorder("left"),
  resizePaneRight: moveBorder("right"),
  resizePaneUp: moveBorder("up"),
  resizePaneDown: moveBorder("down"),
};

/** In the pane in use, be that an outline or a source that lies beside its notes. */
async function findWhereOneReads(lookup: CommandLookup): Promise<void> {
  const { focusedPane } = panes;
  // Without a focused pane the source is undefined, and the lookup of a view is still made with
  // that.
  const source = focusedPane && findZib(focusedPane.zibId);
  const view = sourceViews.viewOf(source, focusedPane?.prefix);
  // What is typed next is what to look for.
  const isFinding = view?.find && (await holdingKeys(() => view.find!(source!)));
  // Reached when there is no view, when the view cannot search, or when its search gives a falsy
  // result. It has to be the finder's own entry: windowCommands.find is this very function and
  // would call itself without end.
  if (!isFinding) await finderCommands.find!.run(lookup);
}

/** Offered while there is a pane. */
function onPane(run: (paneId: string) => void): CommandAction {
  return {
    isOffered: () => panes.focusedPaneId !== undefined,
    // Checks the pane again, since a key may run the command when no pane has the focus; then
    // nothing happens.
    run: () => panes.focusedPaneId && run(panes.focusedPaneId),
  };
}

/** Offered while there are several. */
function amongPanes(run: (paneId: string) => void): CommandAction {
  // The later isOffered replaces the one from onPane, while run stays the same. With one pane
  // splitRight is offered and closePane is not; with two, both are. The count is not checked again
  // in run.
  return { ...onPane(run), isOffered: () => panes.panes.size > 1 };
}

function move(side: Side): CommandAction {
  return amongPanes((paneId) => panes.move(paneId, side));
}

function moveBorder(side: Side): CommandAction {
  // The side is fixed when the table is built, the pane is chosen at each run.
  return amongPanes((paneId) => panes.moveBorder(paneId, side, BORDER_STEP));
}

function split(paneId: string, direction: "row" | "column"): void {
  const pane = panes.panes.get(paneId);
  // The existing pane serves as the description of the new one, so both begin with the same
  // content. "row" puts them side by side, "column" one below the other. An id that is no longer
  // among the panes does nothing.
  if (pane) void goToPane(panes.open(pane, { paneId, inNewPane: true, direction }));
}

/**
 * Asks for no more than get and set, so any stored boolean will do. The flags passed here say
 * "collapsed": going from true to false shows the sidebar.
 */
function toggle(flag: Pick<DeviceStoredValue<boolean>, "get" | "set">): void {
  flag.set(!flag.get());
}

/** Where it opens by a click too, or in the corner while that is hidden. */
export function showMenuAt(test: string, entries: readonly MenuEntry[]): void {
  // querySelector gives the first match, or null when no element has this mark; only null leads to
  // the fixed point. The name goes into a quoted selector, so it must not contain a double quote.
  showMenu(document.querySelector(`[data-test="${test}"]`) ?? { x: 12, y: 44 }, entries);
}
