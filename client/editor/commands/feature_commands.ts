import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { addDefaultKeys, type TableActionId } from "../keys/default_keys.ts";
import type { CommandAction } from "./command_action.ts";
import type { CommandId, CommandRow } from "./command_table.ts";
import type * as conditions from "./conditions.ts";
import { SlashMenuCategory } from "./slash_command.ts";

/** The conditions of commands by their names, since they load after the first screen. */
export type ConditionName = Exclude<keyof typeof conditions, "all" | "withClozes">;

/** How the user finds a command that a feature brings along. */
export interface FeatureCommandRow extends Omit<CommandRow, "category" | "when" | "keycode"> {
  category: SlashMenuCategory | "Document" | "Import / Export" | "Navigate" | "Panes & Tabs" | "Plugins" | "Settings";
  /** All of them must hold. `isOffered` of the action can ask for more. */
  when: ConditionName | readonly ConditionName[];
  /** An action of `default_keys.ts`. A command without one has its own key. */
  keycode?: TableActionId;
  /** Else it has that of its category. */
  icon?: Icon;
}

export interface FeatureCommand {
  row: FeatureCommandRow;
  /** What it does. The module that does it loads within `run`. */
  action: CommandAction;
  /** Its default key, for instance "mod+opt+g". The user can choose another, also where there is none. */
  key?: string;
}

/** A command that stands in `command_table.ts` already has its row and its key. */
type AddedCommands<Id extends string> = {
  readonly [Each in Id]: Each extends CommandId ? { action: CommandAction; row?: never; key?: never } : FeatureCommand;
};

type AddedCommand = Pick<FeatureCommand, "action"> & Partial<FeatureCommand>;
const commandsOfFeatures = new Map<string, AddedCommand>();

/**
 * A feature brings its commands along, from its `provide_….ts`. Their ids are stored with the keys that users choose: never
 * change one.
 */
export function addCommands<Id extends string>(commands: AddedCommands<Id>): void {
  for (const [id, command] of Object.entries<AddedCommand>(commands)) {
    if (commandsOfFeatures.has(id)) throw new Error(`Two features bring a command "${id}"`);
    // Without a server nobody is to choose keys for them either.
    if (command.row?.category === SlashMenuCategory.AiTools && !backendBaseUrl) continue;
    commandsOfFeatures.set(id, command);
    if (command.row && !command.row.keycode) addDefaultKeys(`command:${id}`, command.key ?? "");
  }
}

export function addedCommands(): ReadonlyMap<string, AddedCommand> {
  return commandsOfFeatures;
}
