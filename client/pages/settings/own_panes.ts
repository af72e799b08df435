/*
 * Lists the panes that the settings page brings itself, each with its look, its place and a `load`
 * that gives its groups of rows. The dynamic imports fetch a pane's module on the first call of
 * `load`; later calls reuse the module but build the groups again.
 */
import { translate } from "#client/runtime/translate.ts";
import { ComputerIcon, HelpDocsOutlineIcon, KeyboardV2Icon, RenameIcon, SettingsIcon } from "#client/ui/icons/icons.ts";
import type { SettingsSource } from "#client/ui/registries/settings_rows.ts";

/** Panes of no feature. They load with the page of settings, so nothing of them stands in the window's first script. */
export const ownPanes: readonly SettingsSource[] = [
  {
    pane: "General",
    paneLook: { name: translate("General"), icon: SettingsIcon, order: 10 },
    load: async () => (await import("./panes/general.tsx")).generalSettings(),
  },
  {
    pane: "Writing",
    paneLook: { name: translate("Writing"), icon: RenameIcon, order: 20 },
    load: async () => (await import("./panes/writing.ts")).writingSettings(),
  },
  {
    pane: "Keyboard",
    paneLook: { name: translate("Keyboard"), icon: KeyboardV2Icon, order: 30 },
    load: async () => (await import("./panes/keyboard.ts")).keyboardSettings(),
  },
  {
    pane: "Computer",
    paneLook: { name: translate("This computer"), icon: ComputerIcon, order: 80 },
    load: async () => (await import("./panes/computer.tsx")).computerSettings(),
  },
  {
    pane: "Help",
    paneLook: { name: translate("Troubleshooting"), icon: HelpDocsOutlineIcon, order: 90 },
    load: async () => (await import("./panes/help.ts")).helpSettings(),
  },
  {
    pane: "Queue",
    // Behind the rows of all features.
    order: 100,
    // This entry has no `paneLook`, so it gives no name or icon and only adds its rows to the pane
    // "Queue".
    load: async () => (await import("./panes/flashcard_reset.ts")).flashcardReset(),
  },
];
