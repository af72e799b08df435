import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";

export function provideQueryBuilder(): void {
  addCommands({
    searchPortal: {
      action: {
        async run(lookup) {
          const { insertSearchPortalAt } = await import("./new_search_portal.ts");
          await lookup.settle();
          const [zib] = lookup.zibs;
          if (zib) await insertSearchPortalAt(lookup.outline!, zib);
        },
      },
    },
  });
  outlineAdditions.add(
    async (outline) => new (await import("./search_portal_headers.ts")).SearchPortalHeaders(outline),
  );
}
