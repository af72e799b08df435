import { service } from "#libs/shared/service.ts";
import type { CommandActions } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";
import type { SlashCommand } from "./slash_command.ts";

/** The list of all commands, in front of the page. */
// Filled in client/editor/provide_commands.ts
export const commandPalette = service<{ open(lookup: CommandLookup): void }>("commandPalette");

/**
 * What commands do whose features live in higher folders. Start-up gathers the actions of all features here. A command for
 * which nobody acts is not offered.
 */
// Filled in client/start/global_keys.ts
export const featureCommands = service<{
  actions: CommandActions;
  /** Commands that stand in no table: the document's menu, pages, importers, those of plugins. */
  listOthers?(lookup: CommandLookup): readonly SlashCommand[];
  /** Those whose names load on first use, such as the settings. The palette finds them by what is typed. */
  loadOthers?(): Promise<readonly SlashCommand[]>;
}>("featureCommands", { actions: {} });
