/*
 * Shows a bar of insert buttons in the pane where the user is writing. writtenOutline decides
 * reactively whether this pane has an outline to write in, and that controller is passed down to
 * the buttons, which act on it directly. Whether the bar is collapsed to a single plus button is
 * kept outside the component, so it is shared by the bars of all panes. Which inserts there are,
 * and what each does to the outline, comes from insertActions; icons and key hints are looked up
 * in the command table.
 */
import { type MouseEvent, type ReactElement, useMemo } from "react";
import { iconOfCommand } from "#client/editor/commands/command_icons.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { type CommandId, commandTable } from "#client/editor/commands/command_table.ts";
import { actionOfCommand } from "#client/editor/commands/slash_command_controller.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { openCommandPalette } from "#client/editor/menus/command_palette.tsx";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, PlusIcon, SidebarMoreIcon, UndoIcon } from "#client/ui/icons/icons.ts";
import { focusIdOfOutline, paneOutlines } from "../panes/pane_focus.ts";
import { panes } from "../tabs/window_tabs.ts";
import { type InsertAction, insertActions } from "./insert_actions.ts";
import { floatingToolbarCollapsed, useIsToolbarCollapsed } from "./toolbar_collapsed.ts";

/** At the foot of the pane that has the caret: what can be put below the line, for the pointer. It keeps out of the way of typing. */
export function FloatingToolbar({ paneId }: { paneId: string }): ReactElement | null {
  const outline = useReactive(() => writtenOutline(paneId), [paneId], "floatingToolbar");
  // Called before the early return below, because React needs the same hooks in the same order on
  // every render, also while there is no outline.
  const isCollapsed = useIsToolbarCollapsed();
  if (!outline) return null;
  return (
    <div
      role="toolbar"
      aria-label={translate("Insert")}
      className="absolute inset-x-0 bottom-4 z-2 mx-auto flex w-max max-w-[calc(100%-32px)] animate-appear items-center gap-0.5 rounded-md zq-clr-background-elevated p-1 shadow-50 print:hidden"
      // The caret stays in its line.
      onMouseDown={(event) => event.preventDefault()}
    >
      {isCollapsed ? (
        <IconButton
          icon={PlusIcon}
          label={translate("Expand floating toolbar")}
          onClick={() => floatingToolbarCollapsed.set(false)}
        />
      ) : (
        <Buttons outline={outline} />
      )}
    </div>
  );
}

/** The outline of the pane, while the user is in it and has a hand on the pointer. */
function writtenOutline(paneId: string): HierarchyEditorTreeController | undefined {
  if (!FastSession.showUI.get() || panes.focusedPaneId !== paneId) return undefined;
  // The result is dropped on purpose: reading the focused id here makes the reactive caller depend
  // on it, so that the bar follows when the focus moves within the window.
  FocusManager.getFocusedElementId();
  const controller = paneOutlines.get(paneId)?.controller;
  // Without a controller the readOnly test passes, but the result is still undefined, so a pane
  // that has no outline shows no bar.
  const isWritten = FocusManager.isInFocusOrHasChildInFocus(focusIdOfOutline(paneId)) && !controller?.readOnly;
  return isWritten ? controller : undefined;
}

/**
 * Actions 0, 1 and 2 stay in a narrow pane; from index 3 on they are hidden by a container query
 * at 340px. The span around each button has "contents" as its display, so it makes no box and the
 * buttons stay direct items of the flex row.
 */
const MOST_IN_NARROW_PANE = 3;

function Buttons({ outline }: { outline: HierarchyEditorTreeController }): ReactElement {
  const canUndo = undoHistory.canUndo.useHook("floatingToolbarUndo");
  // Worked out once for each mount, so expanding the bar again builds the list anew. Commands for
  // which no action is found get no button.
  const actions = useMemo(() => insertActions().filter(({ command }) => actionOfCommand(command)), []);
  return (
    <>
      <IconButton
        icon={UndoIcon}
        label={translate("Undo")}
        shortcut="Mod+Z"
        disabled={!canUndo}
        onClick={() => void outline.undo()}
      />
      <Gap />
      {actions.map((action, i) => (
        <span key={action.command} className={i < MOST_IN_NARROW_PANE ? "contents" : "contents @max-[340px]:hidden"}>
          <InsertButton action={action} outline={outline} />
        </span>
      ))}
      <Gap />
      <IconButton
        icon={SidebarMoreIcon}
        label={translate("All commands")}
        shortcut={keyHintOf("OpenOmnibarSlashCommands")}
        onClick={() => openCommandPalette(new CommandLookup(outline))}
      />
      <IconButton
        icon={ChevronDownIcon}
        label={translate("Collapse floating toolbar")}
        onClick={() => floatingToolbarCollapsed.set(true)}
      />
    </>
  );
}

function InsertButton({ action, outline }: { action: InsertAction; outline: HierarchyEditorTreeController }) {
  const run = (event: MouseEvent) => {
    // Keeps the click from the handlers of the elements around the bar. The insertion itself is
    // asynchronous and is not waited for.
    event.stopPropagation();
    void action.insert(outline);
  };
  // The capital letter matters: JSX takes a lower-case name for an HTML element, not for a
  // component in a variable.
  const ActionIcon = iconOf(action.command);
  return (
    <Tooltip label={action.title} shortcut={keysOf(action.command)}>
      <button
        type="button"
        aria-label={action.title}
        className="flex h-[30px] shrink-0 items-center gap-1.5 rounded-sm px-[7px] text-sm font-medium transition-colors zq-clr-content-secondary hover:zq-clr-background-tertiary hover:zq-clr-content-primary"
        onClick={run}
      >
        <ActionIcon size={16} />
        {/* In narrow panes the icons must do. */}
        <span className="hidden @min-[640px]:inline">{action.title}</span>
      </button>
    </Tooltip>
  );
}

function iconOf(id: CommandId) {
  // A command without an icon of its own gets the plus, so the button is never blank in a narrow
  // pane, where the title is hidden.
  return iconOfCommand({ id, category: commandTable[id].category }) ?? PlusIcon;
}

function keysOf(id: CommandId): string | undefined {
  const { keycode } = commandTable[id];
  // A command without a key passes its empty keycode on, and the tooltip gets no key hint.
  return keycode && keyHintOf(keycode);
}

function Gap(): ReactElement {
  return <span className="mx-0.5 h-4 w-px shrink-0 bg-(--border)" />;
}
