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
  onAppStarted(async () => {
    const isDeleted = (id: string) => deletedKnowledgeBases.list().some(({ _id }) => _id === id);
    if (deletedKnowledgeBases.list().length > 0)
      await (await import("./knowledge_base_changes.ts")).putDeletedFoldersAside();
    await (await import("#client/window/knowledge_base_folders.ts")).listFoldersOnDisk(isDeleted);
  });
}
