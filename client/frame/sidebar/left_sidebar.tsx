/*
 * Draws the left column: a header, fixed rows for the main pages, the document list, a row for a
 * new document and a handle for the width. Key and mouse handling sit on the outer element, so
 * they cover what is inside: moveBetweenRows collects rows by the attribute that SidebarRow sets,
 * whichever block they stand in. Only the middle block grows and scrolls, which keeps the rows
 * above and below it in view.
 */
import type { ReactElement } from "react";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { finderCommands } from "#client/finder/finder_commands.ts";
import { useQueueCount } from "#client/queue/queue_count.ts";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CalendarAltIcon,
  LayersIcon,
  NotesIcon,
  PanelLeftIcon,
  PlusIcon,
  SidebarSearchIcon,
} from "#client/ui/icons/icons.ts";
import { openToday, startDocument } from "../documents/documents.ts";
import { router } from "../routes/page_router.ts";
import { keepFocus } from "../screen/keep_focus.ts";
import { moveBetweenRows } from "../screen/row_keys.ts";
import { SyncDot } from "../sync_status/sync_dot.tsx";
import { DocumentList } from "./document_list.tsx";
import { KnowledgeBaseMenu } from "./knowledge_base_menu.tsx";
import { ResizeHandle } from "./resize_handle.tsx";
import { SidebarRow } from "./sidebar_row.tsx";
import { clampSidebarWidth, leftSidebarWidth } from "./sidebar_width.ts";

/** The way around: what is always there, the pinned documents, and the tree of all. */
export function LeftSidebar(): ReactElement {
  // The stored width may lie outside the permitted range, so it is clamped for the style and again
  // before a resize is stored. The handle itself receives the stored value as it is, and a reset
  // stores the default without clamping.
  const width = leftSidebarWidth.useValue();
  // The number on the Flashcards row is toGoal, not due. SidebarRow draws a count only above 0, so
  // with 12 left the row shows 12, and with 0 it shows no badge at all.
  const { due, toGoal } = useQueueCount();
  // Only the name is taken from the route, since the rows need nothing else to tell where the user
  // is. Flashcards is current for any name that begins with that word, so pages below it keep the
  // row marked, while All notes needs exactly "Notes". The name may be missing, hence the optional
  // call at the prefix test.
  const routeName = useReactive(() => router.current().name, [], "routeName");
  return (
    <aside
      data-window-region
      data-prevent-editor-refocus
      className="relative flex shrink-0 flex-col gap-0.5 border-e zq-clr-background-secondary py-2.5 text-ui"
      style={{ width: clampSidebarWidth(width) }}
      onKeyDown={moveBetweenRows}
      onMouseDown={keepFocus}
    >
      <div className="flex h-8 shrink-0 items-center gap-2 px-4 font-semibold">
        <KnowledgeBaseMenu />
        <SyncDot />
        <IconButton
          icon={PanelLeftIcon}
          label={translate("Hide sidebar")}
          className="-mr-2"
          onClick={() => LocalReactiveDataStore.sidebar.leftSidebarCollapsed.set(true)}
        />
      </div>
      <div className="flex flex-col gap-0.5 px-2">
        <SidebarRow
          icon={SidebarSearchIcon}
          label={translate("Search")}
          shortcut="Mod+P"
          onClick={() => void finderCommands.search?.run(new CommandLookup())}
        />
        <SidebarRow icon={CalendarAltIcon} label={translate("Today")} onClick={() => void openToday()} />
        <SidebarRow
          icon={LayersIcon}
          label={translate("Flashcards")}
          count={toGoal}
          countHint={
            due > toGoal && translate("{{toGoal, number}} to today's goal, {{due, number}} due", { due, toGoal })
          }
          isCurrent={routeName?.startsWith("Flashcards")}
          onClick={() => router.go("Flashcards")}
        />
        <SidebarRow
          icon={NotesIcon}
          label={translate("All notes")}
          isCurrent={routeName === "Notes"}
          onClick={() => router.go("Notes")}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pt-1">
        <DocumentList />
      </div>
      <div className="flex flex-col gap-0.5 px-2 pt-1">
        <SidebarRow
          icon={PlusIcon}
          dataTest="create-menu"
          label={translate("New document")}
          shortcut="Mod+N"
          onClick={() => void startDocument()}
        />
      </div>
      <ResizeHandle
        edge="end"
        label={translate("Width of the sidebar")}
        width={width}
        onResize={(next) => leftSidebarWidth.set(clampSidebarWidth(next))}
        onReset={() => leftSidebarWidth.set(leftSidebarWidth.defaultValue)}
      />
    </aside>
  );
}
