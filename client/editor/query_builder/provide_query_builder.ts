/*
 * Registers the command that inserts a search portal and an addition to outlines, and imports the
 * code behind each only when its callback runs.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";

export function provideQueryBuilder(): void {
  addCommands({
    searchPortal: {
      action: {
        opens: true,
        run: async (lookup) => (await import("./new_search_portal.ts")).insertSearchPortalAt(lookup),
      },
    },
  });
  outlineAdditions.add(
    async (outline) => new (await import("./search_portal_headers.ts")).SearchPortalHeaders(outline),
  );
}
