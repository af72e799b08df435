import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";

export function provideQueryBuilder(): void {
  addCommands({
    searchPortal: {
      action: {
        // The next keys are meant for its builder.
        run: (lookup) => holdingKeys(async () => (await import("./new_search_portal.ts")).insertSearchPortalAt(lookup)),
      },
    },
  });
  outlineAdditions.add(
    async (outline) => new (await import("./search_portal_headers.ts")).SearchPortalHeaders(outline),
  );
}
