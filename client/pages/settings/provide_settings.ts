import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { deletedKnowledgeBases } from "./deleted_knowledge_bases.ts";

const loadPopup = () => import("./settings_popup.tsx");

/** For windows, once at start-up. */
export function provideSettings(): void {
  provide(settingsPage, {
    open(...which) {
      // What is typed right behind the key or click is meant for the search in it.
      void holdingKeys(async () => (await loadPopup()).openSettingsPopup(...which));
    },
    close: async () => (await loadPopup()).closeSettings(),
  });
  onAppStarted(() => {
    if (deletedKnowledgeBases.list().length > 0)
      void import("./knowledge_base_changes.ts").then((changes) => changes.putDeletedFoldersAside());
  });
}
