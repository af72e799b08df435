import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";

/** Called once, at start-up. */
export function provideImages(): void {
  addCommands({
    sideImage: {
      action: {
        async run({ outline, nodes: [node], textElement }) {
          const { chooseSideImage } = await import("../outline/badges/side_image_changes.ts");
          if (outline && node && textElement)
            await chooseSideImage(outline, node.zibId, textElement.getBoundingClientRect());
        },
      },
    },
  });
  addSettings({ pane: "Writing", load: async () => (await import("./image_settings.ts")).imageSettings() });
}
