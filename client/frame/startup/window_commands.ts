/*
 * Gathers the window's commands in one table, on top of those of the finder and the queue; a name
 * set here wins over the same name there, as theirs are spread first. Pane commands are built by
 * onPane, which finds the focused pane when the command runs and passes its id on. The small
 * helpers below turn that id into a split, a move or a change of focus. Menus opened by a command
 * are placed by showMenuAt, which the global keys use too.
 */
import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import { finderCommands } from "#client/finder/finder_commands.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { queueCommands } from "#client/queue/queue_commands.ts";
import { translate } from "#client/runtime/translate.ts";
import type { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { isWide, openToday, startDocument, togglePinned } from "../documents/documents.ts";
import { goOnWriting } from "../panes/pane_focus.ts";
import type { Side } from "../panes/window_tree.ts";
import { router } from "../routes/page_router.ts";
import { knowledgeBaseEntries } from "../sidebar/knowledge_base_menu.tsx";
import { sideDocument } from "../sidebar/side_document.ts";
import { openNewTab } from "../tabs/tab_row.tsx";
import { panes, tabs } from "../tabs/window_tabs.ts";

const BORDER_STEP = 5;

/** What the commands for the window do: for keys, and for lists of commands. */
export const windowCommands: CommandActions = {
  ...finderCommands,
  ...queueCommands,
  practice: { run: () => router.go("Flashcards") },
  newDocument: { run: () => startDocument() },
  todaysNote: { run: () => openToday() },
  todaysNoteInPane: { run: () => openToday({ inNewPane: true }) },
  allNotes: { run: () => router.go("Notes") },
  goBack: { run: () => router.back() },
  goForward: { run: () => router.forward() },
  toggleSidebar: { run: () => toggle(LocalReactiveDataStore.sidebar.leftSidebarCollapsed) },
  newTab: { run: openNewTab },
  closeTab: { run: () => tabs.currentId && tabs.close(tabs.currentId) },
  reopenTab: { run: () => tabs.reopenClosed() },
  toggleRightSidebar: {
    // Without a document at the side there is nothing for the right sidebar to show, so the
    // command is not offered.
    isOffered: () => sideDocument.get() !== undefined,
    // The flag says collapsed: true becomes false, and the sidebar appears.
    run: () => toggle(LocalReactiveDataStore.sidebar.rightSidebarCollapsed),
  },
  switchKnowledgeBase: { run: () => showMenuAt("knowledge-base-menu", knowledgeBaseEntries()) },
  copyDebugInfo: {
    async run() {
      const { debugDetails } = await import("../screen/debug_details.ts");
      // Awaited before the toast, so that a refused clipboard does not get reported as copied.
      await navigator.clipboard.writeText(await debugDetails());
      toast.info(translate("Copied"));
    },
  },
  reloadSearchCache: { run: () => router.go("ReloadSearchCache") },
  wideLayout: {
    // Without a document the command counts as off, and running it does nothing.
    isOn: ({ document }) => document !== undefined && isWide(document),
    // Sets the opposite of what isOn shows for the same document.
    run: ({ document }) => document?.setFullWidthDocument(!isWide(document)),
  },
  keyboardShortcuts: {
    run: async () => (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts(),
  },
  renameTab: { run: () => FastSession.triggerRenameCurrentTab.set(true) },
  pinDocument: onPane((paneId) => {
    // Looked up at the moment of the command, as the pane may show another document by then than
    // when the table was made.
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
  // Both functions read the focused pane at each call. Reading it once, outside of them, would tie
  // the command to the pane that had the focus while the table was built.
  return {
    isOffered: () => panes.focusedPaneId !== undefined,
    // Checks again and does not rely on isOffered having been asked: without a focused pane
    // nothing happens.
    run: () => panes.focusedPaneId && run(panes.focusedPaneId),
  };
}

/**
 * Fixes the side now and leaves the pane open until the command runs.
 */
function move(side: Side): CommandAction {
  return onPane((paneId) => panes.move(paneId, side));
}

/**
 * One run moves the border by one step; repeated runs add up.
 */
function moveBorder(side: Side): CommandAction {
  return onPane((paneId) => panes.moveBorder(paneId, side, BORDER_STEP));
}

function split(paneId: string, direction: "row" | "column"): void {
  const pane = panes.panes.get(paneId);
  // Opens what the pane shows a second time, next to it: "row" puts the two side by side, "column"
  // one below the other.
  if (pane) panes.open(pane, { paneId, inNewPane: true, direction });
}

/**
 * Takes undefined so that callers can pass on the result of beside directly. At the edge of the
 * window, where no neighbour is found, the focus stays where it is.
 */
function goTo(paneId: string | undefined): void {
  const pane = paneId && panes.panes.get(paneId);
  if (!pane) return;
  panes.focus(pane.paneId);
  // After the pane has the focus, the cursor has to follow into its document. Nothing here waits
  // for that.
  void goOnWriting(pane.paneId, pane.zibId);
}

function zibIn(paneId: string): ZibObject | undefined {
  // The empty object keeps the destructuring from throwing when the pane has been closed in the
  // meantime.
  const { zibId = "" } = panes.panes.get(paneId) ?? {};
  // A command wants the document once, and must not subscribe whoever runs it to later changes.
  return getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId, { reactive: false });
}

/**
 * Reads and writes in one go, so two runs in a row bring back the first state.
 */
function toggle(flag: DeviceStoredValue<boolean>): void {
  flag.set(!flag.get());
}

/** Where it opens by a click too, or in the corner while that is hidden. */
export function showMenuAt(test: string, entries: readonly MenuEntry[]): void {
  // The first element with this data-test value is the anchor, so renaming that attribute in a
  // component moves the menu too. If no element has it, the menu opens at a fixed point near the
  // upper left corner.
  showMenu(document.querySelector(`[data-test="${test}"]`) ?? { x: 12, y: 44 }, entries);
}
