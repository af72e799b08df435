/*
 * Turns commands into CSV text, one row for each under a row of column names, and offers it as a
 * download. Fields that are not among the columns are left out.
 */
import { csvCell, downloadText } from "#client/ui/download_text.ts";
import { iconOfCommand } from "./command_icons.ts";
import type { SlashCommand } from "./slash_command.ts";

/** Tools read the list by these names. Not every command has all of them. */
const columns = [
  "name",
  "quickCode",
  "getName",
  "description",
  "getDescription",
  "keywords",
  "keycode",
  "iconElement",
  "icon",
  "enabled",
  "enabledFn",
  "needsDelay",
  "category",
  "subCategory",
  "disableInHierarchyEditor",
  "dontCloseOmnibar",
] as const;
/**
 * These cells are quoted even when empty: a missing description gives `""`, a missing name
 * nothing.
 */
const quotedColumns: ReadonlySet<string> = new Set(["description", "keycode"]);

type ExportedCommand = Omit<SlashCommand, "action">;

export function getAllCommandsCSV(commands: readonly ExportedCommand[]): string {
  const rows = commands.map((command) => {
    // The spread comes first, so that the icon's name replaces the icon itself.
    const values: Partial<Record<string, unknown>> = { ...command, icon: iconOfCommand(command)?.iconName };
    return columns.map((column) => csvCell(String(values[column] ?? ""), quotedColumns.has(column)));
  });
  return [columns, ...rows].map((cells) => cells.join(",")).join("\n");
}

export function downloadCommandList(commands: readonly ExportedCommand[]): void {
  downloadText(getAllCommandsCSV(commands), "commands.csv", "text/plain;charset=utf-8");
}
