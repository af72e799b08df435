import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import { finderCommands } from "#client/finder/finder_commands.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { openToday, startDocument, togglePinned } from "../documents/documents.ts";
import { goOnWriting } from "../panes/pane_focus.ts";
import type { Side } from "../panes/window_tree.ts";
import { router } from "../routes/page_router.ts";
import { openNewTab } from "../tabs/tab_row.tsx";
import { panes, tabs } from "../tabs/window_tabs.ts";

const BORDER_STEP = 5;

/** What the commands for the window do: for keys, and for lists of commands. */
export const windowCommands: CommandActions = {
  ...finderCommands,
  practice: { run: () => router.go("Flashcards") },
  newDocument: { run: () => startDocument() },
  todaysNote: { run: () => openToday() },
  todaysNoteInPane: { run: () => openToday({ inNewPane: true }) },
  allNotes: { run: () => router.go("Notes") },
  goBack: { run: () => router.back() },
  goForward: { run: () => router.forward() },
  toggleSidebar: { run: toggleSidebar },
  newTab: { run: openNewTab },
  closeTab: { run: () => tabs.currentId && tabs.close(tabs.currentId) },
  reopenTab: { run: () => tabs.reopenClosed() },
  keyboardShortcuts: {
    run: async () => (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts(),
  },
  renameTab: { run: () => FastSession.triggerRenameCurrentTab.set(true) },
  pinDocument: onPane((paneId) => {
    const zib = zibIn(paneId);
    if (zib) void togglePinned(zib);
  }),

  splitRight: onPane((paneId) => split(paneId, "row")),
  splitDown: onPane((paneId) => split(paneId, "column")),
  closePane: onPane((paneId) => panes.close(paneId)),
  focusPaneLeft: onPane((paneId) => goTo(panes.beside(paneId, "left"))),
  focusPaneRight: onPane((paneId) => goTo(panes.beside(paneId, "right"))),
  focusPaneUp: onPane((paneId) => goTo(panes.beside(paneId, "up"))),
  focusPaneDown: onPane((paneId) => goTo(panes.beside(paneId, "down"))),
  movePaneLeft: move("left"),
  movePaneRight: move("right"),
  movePaneUp: move("up"),
  movePaneDown: move("down"),
  resizePaneLeft: moveBorder("left"),
  resizePaneRight: moveBorder("right"),
  resizePaneUp: moveBorder("up"),
  resizePaneDown: moveBorder("down"),
};

/** Offered while there is a pane. */
function onPane(run: (paneId: string) => void): CommandAction {
  return {
    isOffered: () => panes.focusedPaneId !== undefined,
    run: () => panes.focusedPaneId && run(panes.focusedPaneId),
  };
}

function move(side: Side): CommandAction {
  return onPane((paneId) => panes.move(paneId, side));
}

function moveBorder(side: Side): CommandAction {
  return onPane((paneId) => panes.moveBorder(paneId, side, BORDER_STEP));
}

function split(paneId: string, direction: "row" | "column"): void {
  const pane = panes.panes.get(paneId);
  if (pane) panes.open(pane, { paneId, inNewPane: true, direction });
}

function goTo(paneId: string | undefined): void {
  const pane = paneId && panes.panes.get(paneId);
  if (!pane) return;
  panes.focus(pane.paneId);
  void goOnWriting(pane.paneId, pane.zibId);
}

function zibIn(paneId: string): ZibObject | undefined {
  const { zibId = "" } = panes.panes.get(paneId) ?? {};
  return getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId, { reactive: false });
}

function toggleSidebar(): void {
  const { leftSidebarCollapsed } = LocalReactiveDataStore.sidebar;
  leftSidebarCollapsed.set(!leftSidebarCollapsed.get());
}
