import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";

export function provideQueryBuilder(): void {
  addCommands({
    searchPortal: {
      action: {
        run: async (lookup) => {
          // In memory since the first line was written in, but too much for the first script.
          const { holdingKeys } = await import("#client/ui/focus/held_keys.ts");
          // The next keys are meant for its builder.
          await holdingKeys(async () => (await import("./new_search_portal.ts")).insertSearchPortalAt(lookup));
        },
      },
    },
  });
  outlineAdditions.add(
    async (outline) => new (await import("./search_portal_headers.ts")).SearchPortalHeaders(outline),
  );
}
