/*
 * Registers a command and a loader of settings, each of which imports its module only when it
 * runs, so that start-up loads neither of them.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";

/** Called once, at start-up. */
export function provideImages(): void {
  addCommands({
    sideImage: {
      action: {
        opens: true,
        run: async (lookup) => (await import("../outline/badges/side_image_changes.ts")).addSideImage(lookup),
      },
    },
  });
  addSettings({ pane: "Writing", load: async () => (await import("./image_settings.ts")).imageSettings() });
}
