/*
 * Draws the one control that opens and closes the right sidebar. It shows nothing while no tab is
 * listed, a worded button while the sidebar is collapsed and a lesson can be taught, and a plain
 * icon otherwise. Both buttons act on state kept outside the component, and its reactive reads
 * bring the result back into the next render.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PanelRightIcon } from "#client/ui/icons/icons.ts";
import {
  listedRightSidebarTabs,
  openRightSidebar,
  RightSidebarTabId,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { learning } from "../needs.ts";

const { enableFlashcardFeatures } = editingSettings;
const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;

/** In the top bar, while the sidebar has something to show. */
export function RightSidebarToggle(): ReactElement | null {
  const hasTabs = useReactive(() => listedRightSidebarTabs().length > 0, [], "hasRightSidebarTabs");
  // The setting is read first, so with flashcards off learning() is not asked at all.
  const isLesson = useReactive(() => enableFlashcardFeatures.get() && learning().canTeachThis(), [], "canTeachThis");
  const isCollapsed = rightSidebarCollapsed.useValue();
  if (!hasTabs) return null;
  // Once the sidebar is open this branch no longer applies, so the icon below takes over and can
  // close it again.
  if (isLesson && isCollapsed) {
    return (
      <Button
        kind="quiet"
        startEnhancer={PanelRightIcon}
        onClick={() => openRightSidebar(RightSidebarTabId.LearnTools)}
      >
        {translate("Learn This")}
      </Button>
    );
  }
  return (
    <IconButton
      icon={PanelRightIcon}
      label={isCollapsed ? translate("Show right sidebar") : translate("Hide right sidebar")}
      isActive={!isCollapsed}
      onClick={() => rightSidebarCollapsed.set(!isCollapsed)}
    />
  );
}
