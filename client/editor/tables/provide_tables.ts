import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineBlocks } from "#client/editor/outline/needs.ts";
import { provide } from "#libs/shared/service.ts";

export function provideTables(): void {
  provide(outlineBlocks, { draw: async (place) => (await import("./table_block.ts")).drawTable(place) });
  const load = () => import("./new_table.ts");
  addCommands({
    simpleTable: { action: { run: async (lookup) => (await load()).insertTable(lookup, "simple") } },
    newTable: { action: { run: async (lookup) => (await load()).insertTable(lookup, "tag") } },
    existingTable: { action: { run: async (lookup) => (await load()).insertTableOfTag(lookup) } },
  });
}
