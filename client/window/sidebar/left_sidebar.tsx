/*
 * Lays out the left sidebar from top to bottom: the knowledge base with its sync state, the fixed
 * links and plugin buttons, the scrolling list of documents, and the row for making new ones. The
 * width comes from a stored setting that the handle at the edge writes back, so a drag goes
 * through the setting and not through state of its own. Keys, focus and dropped files are handled
 * on the outer element for everything within.
 */
import { type MouseEvent, type ReactElement, useEffect, useRef, useState } from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { useContributions } from "#client/plugins/host/contributions.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { moveBetweenRows } from "#client/ui/focus/row_keys.ts";
import { ChevronUpIcon, PanelLeftIcon, PlusIcon, PuzzlePieceIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { createMenu, onOpenCreateMenu } from "../documents/create_menu.ts";
import { startDocument } from "../documents/open_document.ts";
import { SyncDot } from "../sync_status/sync_dot.tsx";
import { DocumentList } from "./document_list.tsx";
import { KnowledgeBaseButton } from "./knowledge_base_button.tsx";
import { leftSidebarCollapse } from "./left_sidebar_collapse.ts";
import { ResizeHandle } from "./resize_handle.tsx";
import { SidebarLinks } from "./sidebar_links.tsx";
import { SidebarRow } from "./sidebar_row.tsx";
import { clampSidebarWidth, leftSidebarWidth } from "./sidebar_width.ts";
import { useFileDrop } from "./use_file_drop.ts";

/** The way around: what is always there, the pinned documents, and the tree of all. `onHide` where it lies over the page. */
export function LeftSidebar({ onHide }: { onHide?(): void }): ReactElement {
  const newDocumentKeys = useKeyHint("AddDocument");
  // The stored value is used as it is only by clampSidebarWidth, both for showing and for the
  // handle. A drag or key step thus starts from the width that is seen, not from one out of range.
  const width = leftSidebarWidth.useValue();
  const fileDrop = useFileDrop();
  // Draws the line above the list only while something is hidden behind it. At the top the border
  // is transparent and not absent, so the list does not shift by its width.
  const [isScrolled, setIsScrolled] = useState(false);
  const createButton = useRef<HTMLButtonElement>(null);
  // The request to open the menu is met by a click on its button. That click would close a menu
  // that is open already, so ariaExpanded is looked at first. What the subscription returns is
  // handed to React as the cleanup, and the ref is read at each request, so the effect need run
  // only once.
  useEffect(
    () => onOpenCreateMenu(() => createButton.current?.ariaExpanded !== "true" && createButton.current?.click()),
    [],
  );
  return (
    <aside
      data-window-region
      data-prevent-editor-refocus
      className={`@container/sidebar relative flex max-w-[max(40%,calc(100%-320px))] shrink-0 flex-col gap-0.5 border-e py-2.5 text-ui print:hidden ${fileDrop.isDraggingFilesOverSidebar ? "zq-clr-background-accent" : "zq-clr-background-secondary"}`}
      style={{ width: clampSidebarWidth(width) }}
      onKeyDown={moveBetweenRows}
      onMouseDown={keepFocus}
      {...fileDrop.listeners}
    >
      <div className="flex h-8 shrink-0 items-center gap-2 px-4 font-semibold">
        <KnowledgeBaseButton />
        <SyncDot />
        <IconButton
          icon={PanelLeftIcon}
          label={translate("Hide sidebar")}
          className="-me-2"
          onClick={onHide ?? (() => leftSidebarCollapse().set(true))}
        />
      </div>
      <div className="flex flex-col gap-0.5 px-2">
        <SidebarLinks />
        <PluginButtons />
      </div>
      <div
        className={`min-h-0 flex-1 overflow-y-auto border-t px-2 pt-1 ${isScrolled ? "" : "border-transparent"}`}
        onScroll={({ currentTarget }) => setIsScrolled(currentTarget.scrollTop > 0)}
      >
        <DocumentList />
      </div>
      <div className="flex items-center gap-0.5 px-2 pt-1" data-test="create-menu">
        <div className="min-w-0 flex-1">
          <SidebarRow
            icon={PlusIcon}
            label={translate("New document")}
            shortcut={newDocumentKeys}
            onClick={startFromButton}
          />
        </div>
        <Menu options={createMenu} placement="top-end">
          <IconButton
            ref={createButton}
            icon={ChevronUpIcon}
            label={translate("New document or folder")}
            tooltipPlacement="top"
          />
        </Menu>
      </div>
      <ResizeHandle
        edge="end"
        label={translate("Width of the sidebar")}
        width={clampSidebarWidth(width)}
        onResize={(next) => leftSidebarWidth.set(clampSidebarWidth(next))}
        onReset={() => leftSidebarWidth.set(leftSidebarWidth.defaultValue)}
      />
    </aside>
  );
}

/**
 * The key joins both ids, so that buttons of two plugins with the same id of their own stay apart.
 * Without any contributions nothing is drawn.
 */
function PluginButtons(): ReactElement {
  const buttons = useContributions("SidebarButton");
  return (
    <>
      {buttons.map(({ action, id, name, pluginId }) => (
        <SidebarRow
          key={`${pluginId}.${id}`}
          icon={PuzzlePieceIcon}
          label={name}
          onClick={() => inBackground(action())}
        />
      ))}
    </>
  );
}

/**
 * The browser counts clicks in detail: 1 for the first, 2 for the second of a double click, 0 for
 * one made by the keyboard. Enter on the row therefore still starts a document.
 */
function startFromButton({ detail }: MouseEvent): void {
  // A double click means one document, too.
  if (detail > 1) return;
  // Neither call is waited for, so the use of the button is recorded even while the document is
  // still being made.
  void startDocument();
  void recordUsage(Trackables.createDocumentFromButton);
}
