/*
 * A button that flips the stored collapsed state of the right sidebar, drawn only while a side
 * document is set.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { PanelRightIcon } from "#client/ui/icons/icons.ts";
import { sideDocument } from "./side_document.ts";

const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;

/** In the top bar, while the sidebar has something to show. */
export function RightSidebarToggle(): ReactElement | null {
  const hasDocument = sideDocument.useHook() !== undefined;
  const isCollapsed = rightSidebarCollapsed.useValue();
  // Comes after both hooks, which have to run on every render. A collapsed sidebar keeps its
  // document, so the button remains to bring it back.
  if (!hasDocument) return null;
  return (
    <IconButton
      icon={PanelRightIcon}
      label={isCollapsed ? translate("Show right sidebar") : translate("Hide right sidebar")}
      isActive={!isCollapsed}
      onClick={() => rightSidebarCollapsed.set(!isCollapsed)}
    />
  );
}
