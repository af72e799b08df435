/*
 * Connects tables to the outline and to the command menu without loading their code up front. Each
 * service, addition and command imports its module when it is first needed, so `provideTables`
 * itself only registers functions.
 */
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { SlashMenuCategory } from "#client/editor/commands/slash_command.ts";
import { listsInCells, outlineAdditions, outlineBlocks, pastedTables } from "#client/editor/outline/needs.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { provide } from "#libs/shared/service.ts";
import { placeOfKey } from "./cell_places.ts";

export function provideTables(): void {
  provide(outlineBlocks, { draw: async (place) => (await import("./table_block.ts")).drawTable(place) });
  // Each outline gets an instance of its own, since the drawn rows and the listener belong to one
  // outline.
  outlineAdditions.add(async (outline) => new (await import("./note_properties.ts")).NoteProperties(outline));
  // Shared by pasting and the table commands; the module is evaluated once, however often this is
  // called.
  const load = () => import("./new_table.ts");
  provide(pastedTables, {
    areDrawn: true,
    insert: async (...pasted) => (await load()).insertPastedTable(...pasted),
  });
  provide(listsInCells, {
    add: async (...given) => (await import("./editing/lines_in_cell.ts")).addLinesToCell(...given),
  });
  // The next keys are meant for the first cell.
  const insert = (kind: "simple" | "tag") => (lookup: CommandLookup) =>
    holdingKeys(async () => (await load()).insertTable(lookup, kind));
  // `existingTable` isn't wrapped in `holdingKeys` here: its question needs the keys, and
  // `insertTableOfTag` holds them after the answer.
  addCommands({
    simpleTable: { action: { run: insert("simple") } },
    newTable: { action: { run: insert("tag") } },
    cellToList: {
      action: {
        isOffered: holdsText,
        // Keys are held from before the import, so typing during the loading isn't lost to the old
        // cell.
        run: (lookup) =>
          holdingKeys(async () => (await import("./editing/cell_to_list.ts")).turnFocusedCellIntoList(lookup)),
      },
    },
    newTemplate: {
      row: {
        name: "New Template",
        category: SlashMenuCategory.References,
        quickCode: "ntpl",
        when: "onNotes",
        keywords: "tag content begin",
        description: "What notes with a tag begin with",
      },
      action: { opens: true, run: async (lookup) => (await import("./templates.ts")).makeTemplate(lookup) },
    },
    applyTemplate: {
      row: {
        name: "Apply Template",
        category: SlashMenuCategory.References,
        quickCode: "atpl",
        when: "onNotes",
        keywords: "tag content insert",
        description: "Of a tag",
      },
      action: { opens: true, run: async (lookup) => (await import("./templates.ts")).applyTemplate(lookup) },
    },
    existingTable: { action: { opens: true, run: async (lookup) => (await load()).insertTableOfTag(lookup) } },
  });
}

/** Names and options have no lines. */
function holdsText(lookup: CommandLookup): boolean {
  // With no cell in focus, place and column are undefined and the command isn't offered.
  const place = placeOfKey(lookup.outline?.focus.placeInBlock);
  const column = lookup.findZib(place?.columnId);
  // A column without a stored type counts as text.
  const type = column?.[ZibFieldKeys.FIELD_TYPE] ?? FieldType.TEXT;
  // In the header row the row id is the tag, which is also the column's parent; such a cell holds
  // the column's name and is left out. A column that is no slot is left out as well.
  return column?.getIsSlot() === true && column.parent !== place?.rowId && type === FieldType.TEXT;
}
