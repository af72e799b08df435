/*
 * Registers the settings at start-up: the service that opens and closes the popup, and the panes
 * with their rows. Popup and rows sit behind dynamic imports, so registering them loads neither;
 * only names, icons and order are there from the beginning.
 */
import { onAppStarted } from "#client/runtime/app_start.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { ComputerIcon, HelpDocsOutlineIcon, KeyboardV2Icon, RenameIcon, SettingsIcon } from "#client/ui/icons/icons.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { provide } from "#libs/shared/service.ts";
import { deletedKnowledgeBases } from "./deleted_knowledge_bases.ts";

/**
 * Repeated calls are cheap, since a module is loaded only once.
 */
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
  // The module that handles deleted folders is loaded only if the list has entries.
  onAppStarted(() => {
    if (deletedKnowledgeBases.list().length > 0)
      void import("./knowledge_base_changes.ts").then((changes) => changes.putDeletedFoldersAside());
  });
  // The name is translated during this call, so the interface language has to be settled before.
  // `order` in `paneLook` places the pane among the others, lowest first.
  addSettings({
    pane: "General",
    paneLook: {
      name: translate("General"),
      icon: SettingsIcon,
      order: 10,
    },
    load: async () => (await import("./panes/general.tsx")).generalSettings(),
  });
  addSettings({
    pane: "Writing",
    paneLook: {
      name: translate("Writing"),
      icon: RenameIcon,
      order: 20,
    },
    load: async () => (await import("./panes/writing.ts")).writingSettings(),
  });
  addSettings({
    pane: "Keyboard",
    paneLook: {
      name: translate("Keyboard"),
      icon: KeyboardV2Icon,
      order: 30,
    },
    load: async () => (await import("./panes/keyboard.ts")).keyboardSettings(),
  });
  addSettings({
    pane: "Computer",
    paneLook: {
      name: translate("This computer"),
      icon: ComputerIcon,
      order: 80,
    },
    load: async () => (await import("./panes/computer.tsx")).computerSettings(),
  });
  addSettings({
    pane: "Help",
    paneLook: {
      name: translate("Help"),
      icon: HelpDocsOutlineIcon,
      order: 90,
    },
    load: async () => (await import("./panes/help.ts")).helpSettings(),
  });
  // Has no `paneLook`, so it creates no pane: its rows join the pane "Queue", which appears only
  // if another source describes it. The `order` here sorts sources within that pane.
  addSettings({
    pane: "Queue",
    // Behind the rows of all features.
    order: 100,
    load: async () => (await import("./panes/flashcard_reset.ts")).flashcardReset(),
  });
}
