/*
 * Draws the row of buttons that floats over the focused pane and inserts things at or below the
 * line with the caret. The outer component works out reactively whether its pane has an outline
 * that can be written in, and hands that outline down. The buttons pass it on when clicked: to an
 * insert action, to undo or to the command palette. Which buttons stand there comes from the
 * insert actions less the ids the user has hidden, and the fold and the position come from
 * settings.
 */
import type { ReactElement } from "react";
import { iconOfCommand } from "#client/editor/commands/command_icons.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { type CommandId, commandTable } from "#client/editor/commands/command_table.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { openCommandPalette } from "#client/editor/menus/command_palette.tsx";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { floatingToolbarPosition, type ToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ChevronDownIcon,
  IndentMobileIcon,
  ListIcon,
  ListOrderedIcon,
  PlusIcon,
  SidebarMoreIcon,
  TwoColumnsIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { writtenOutlineOf } from "../panes/pane_focus.ts";
import { panes } from "../tabs/window_tabs.ts";
import { floatingToolbarInsertActions, type InsertAction } from "./insert_actions.ts";
import { floatingToolbarCollapsed, hiddenToolbarActions, useIsToolbarCollapsed } from "./toolbar_place.ts";

/**
 * The outline comes down as a prop and is not looked up again on a click, so a button acts on the
 * outline it was drawn for.
 */
interface OutlineProps {
  outline: HierarchyEditorTreeController;
}

/** At the foot of the pane that has the caret: what can be put below the line, for the pointer. It keeps out of the way of typing. */
export function FloatingToolbar({ paneId }: { paneId: string }): ReactElement | null {
  const outline = useReactive(() => writtenOutline(paneId), [paneId], "floatingToolbar");
  const isCollapsed = useIsToolbarCollapsed();
  const position = floatingToolbarPosition.useHook();
  // Leaves only after the three hooks above, since React needs the same hooks in the same order at
  // every render.
  if (!outline) return null;
  return (
    <div
      role="toolbar"
      aria-label={translate("Insert")}
      className={`absolute z-2 flex animate-appear flex-wrap items-center justify-center gap-0.5 rounded-md zq-clr-background-elevated p-1 shadow-50 print:hidden ${placeOf[position]}`}
      // The caret stays in its line.
      onMouseDown={(event) => event.preventDefault()}
    >
      {!isCollapsed && <Buttons outline={outline} />}
      <IconButton
        icon={isCollapsed ? PlusIcon : ChevronDownIcon}
        label={isCollapsed ? translate("Expand floating toolbar") : translate("Collapse floating toolbar")}
        tooltipPlacement="top"
        data-floating-toolbar-button="collapse"
        data-test={`Floating Toolbar ${isCollapsed ? "Expand" : "Collapse"} Button`}
        onClick={() => void floatingToolbarCollapsed.set(!isCollapsed, NOT_FOR_UNDO)}
      />
    </div>
  );
}

/**
 * The classes are written out whole because Tailwind finds them by reading the source. At the left
 * and right the buttons stand in a column, and the selector for spans hides the titles of cards
 * there. It is more specific than the class that shows those titles in wide panes, so it wins.
 */
const placeOf: Record<ToolbarPosition, string> = {
  bottom: "inset-x-0 bottom-4 mx-auto w-max max-w-[calc(100%-16px)]",
  top: "inset-x-0 top-2 mx-auto w-max max-w-[calc(100%-16px)]",
  left: "inset-y-0 left-2 my-auto h-max max-h-[calc(100%-16px)] flex-col [&_button>span]:hidden",
  right: "inset-y-0 right-2 my-auto h-max max-h-[calc(100%-16px)] flex-col [&_button>span]:hidden",
};

/** The outline of the pane, while the user is in it and has a hand on the pointer. */
function writtenOutline(paneId: string): HierarchyEditorTreeController | undefined {
  // Only one pane has the focus, so the toolbars of the others come to undefined here and draw
  // nothing.
  if (!FastSession.showUI.get() || panes.focusedPaneId !== paneId) return undefined;
  const outline = writtenOutlineOf(paneId);
  // An outline that is read-only counts as none, so no button is offered that would write into it.
  return outline?.readOnly ? undefined : outline;
}

/**
 * Mounted only while the toolbar is unfolded, so a folded one does not follow the list of actions
 * at all.
 */
function Buttons({ outline }: OutlineProps): ReactElement {
  const actions = useReactive(shownActions, [], "floatingToolbarInsertActions");
  // Picks by group but keeps the order of the list of actions; the order in which the groups are
  // named here changes nothing.
  const buttonsOf = (...groups: InsertAction["group"][]) =>
    actions
      .filter(({ group }) => groups.includes(group))
      .map((action) => <FloatingToolbarButton key={action.id} action={action} outline={outline} />);
  // Cards are kept apart because they outlast the others when room gets short. With the container
  // at 400 pixels, cards stay and images, lists and tables go. If there are no cards, those others
  // stay instead, until below 290 pixels the whole middle part disappears.
  const cards = buttonsOf("card");
  const others = buttonsOf("image", "list", "table");
  return (
    <>
      {/* No command undoes: without keys this is the only way. */}
      <FloatingToolbarUndoButton outline={outline} />
      <Gap />
      {/* In a narrow pane they are among the commands only. */}
      <span className="contents @max-[290px]:hidden">
        {cards}
        <span className={cards.length > 0 ? "contents @max-[500px]:hidden" : "contents"}>
          {cards.length > 0 && others.length > 0 && <Gap />}
          {others}
        </span>
        {actions.length > 0 && <Gap />}
      </span>
      <IconButton
        icon={SidebarMoreIcon}
        label={translate("All commands")}
        shortcut={keyHintOf("OpenOmnibarSlashCommands")}
        tooltipPlacement="top"
        onClick={() => openCommandPalette(new CommandLookup(outline))}
      />
    </>
  );
}

/**
 * Runs inside useReactive, so a change to the hidden ids redraws the buttons. A hidden id that no
 * current action has simply matches nothing.
 */
function shownActions(): InsertAction[] {
  const hidden = hiddenToolbarActions.get();
  return floatingToolbarInsertActions().filter(({ id }) => !hidden.includes(id));
}

function FloatingToolbarUndoButton({ outline }: OutlineProps): ReactElement {
  const canUndo = undoHistory.canUndo.useHook("floatingToolbarUndo");
  // Fills the keycode tag in the translated sentences: the translation decides where the keys
  // stand, and this supplies what is drawn there.
  const keys = (hint: string) => ({ keycode: () => <KeyHint keys={hint} isOnButton /> });
  const explanation = (
    <span className="flex flex-col gap-0.5 font-normal">
      <b className="font-semibold">{translate("Undo")}</b>
      <span>{translate("Press <keycode></keycode> to undo.", keys("Mod+Z"))}</span>
      <span>{translate("Press <keycode></keycode> to redo.", keys("Mod+Shift+Z"))}</span>
    </span>
  );
  // Neither call is awaited, so the use is recorded without waiting for the undo to finish.
  const undo = () => {
    void outline.undo();
    void recordUsage(Trackables.FloatingToolbarUndo);
  };
  return (
    <Tooltip label={explanation} placement="top">
      <button
        type="button"
        aria-label={translate("Undo")}
        data-test="floating-toolbar-undo"
        disabled={!canUndo}
        className={buttonLook}
        onClick={undo}
      >
        <UndoIcon size={16} />
      </button>
    </Tooltip>
  );
}

/**
 * Shared by the undo button and the insert buttons so that they line up. The hover colours apply
 * only to enabled buttons, so a greyed undo does not react to the pointer.
 */
const buttonLook =
  "flex h-[30px] shrink-0 items-center gap-1.5 rounded-sm px-[7px] text-sm font-medium transition-colors zq-clr-content-secondary enabled:hover:zq-clr-background-tertiary enabled:hover:zq-clr-content-primary disabled:opacity-50";

/**
 * An action without a command, such as the lists, gets a tooltip with its title and no keys.
 */
function FloatingToolbarButton({ action, outline }: OutlineProps & { action: InsertAction }): ReactElement {
  const { command, group, title } = action;
  const ActionIcon = iconOf(action);
  return (
    <Tooltip label={title} shortcut={command && keysOf(command)} placement="top" openDelay={0}>
      <button
        type="button"
        aria-label={title}
        data-test={`Floating Toolbar ${title} Button`}
        className={buttonLook}
        onClick={(event) => {
          // Handlers further out do not hear of this click. The detail checked below counts clicks
          // in quick succession: 0 from the keyboard and 1 for a first click both insert, while
          // the second click of a double one arrives with 2 and is passed over.
          event.stopPropagation();
          // A double click means one table, too.
          if (event.detail < 2) void action.insert(outline);
        }}
      >
        <ActionIcon size={16} />
        {/* The others are known by their pictures; in narrow panes those must do for all. */}
        {group === "card" && <span className="hidden @min-[720px]:inline">{title}</span>}
      </button>
    </Tooltip>
  );
}

/**
 * For the actions that have no command to take an icon from. The keys must equal the ids given in
 * floatingToolbarInsertActions letter for letter; one that differs falls back to the columns icon.
 */
const iconsOfLists: Record<string, Icon | undefined> = {
  "create-list-item": ListIcon,
  "inser-numbered-list": ListOrderedIcon,
  "insert-nested-list": IndentMobileIcon,
};

/**
 * For example, "newTable" has a command and asks for its icon by id and category, while
 * "create-list-item" has none and finds ListIcon in the table above. Where either way yields
 * nothing, the columns icon stands in, so a button is never without a picture.
 */
function iconOf({ id, command }: InsertAction): Icon {
  const icon = command ? iconOfCommand({ id: command, category: commandTable[command].category }) : iconsOfLists[id];
  return icon ?? TwoColumnsIcon;
}

/**
 * Undefined for a command without a keycode, and the tooltip then gets no shortcut.
 */
function keysOf(id: CommandId): string | undefined {
  const { keycode } = commandTable[id];
  return keycode && keyHintOf(keycode);
}

/**
 * It must not shrink, or a line one pixel wide could vanish in a tight row.
 */
function Gap(): ReactElement {
  return <span className="mx-0.5 h-4 w-px shrink-0 bg-(--border)" />;
}
