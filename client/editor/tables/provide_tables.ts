import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineBlocks } from "#client/editor/outline/needs.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { provide } from "#libs/shared/service.ts";

export function provideTables(): void {
  provide(outlineBlocks, { draw: async (place) => (await import("./table_block.ts")).drawTable(place) });
  const load = () => import("./new_table.ts");
  // The next keys are meant for the first cell.
  const insert = (kind: "simple" | "tag") => (lookup: CommandLookup) =>
    holdingKeys(async () => (await load()).insertTable(lookup, kind));
  addCommands({
    simpleTable: { action: { run: insert("simple") } },
    newTable: { action: { run: insert("tag") } },
    existingTable: { action: { run: async (lookup) => (await load()).insertTableOfTag(lookup) } },
  });
}
