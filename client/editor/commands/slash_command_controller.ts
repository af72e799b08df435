import { translate } from "#client/runtime/translate.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";
import { type CommandId, commandTable } from "./command_table.ts";
import { copyActions } from "./copy_actions.ts";
import { featureCommands } from "./needs.ts";
import { noteActions } from "./note_actions.ts";
import { outlineActions } from "./outline_actions.ts";
import type { SlashCommand } from "./slash_command.ts";
import { textActions } from "./text_actions.ts";

interface ControllerOptions {
  /** Also commands for the whole window, which would be too much in a line. */
  includeOmnibarOnlyCommands?: boolean;
}

/** The commands that can be used at one moment. Made anew for each look at them. */
export class SlashCommandController {
  constructor(
    readonly lookup: CommandLookup,
    private readonly options: ControllerOptions = {},
  ) {}

  /** Frequent ones are known by their keys. */
  getCommands({ hideFrequentActions = false } = {}): SlashCommand[] {
    const { includeOmnibarOnlyCommands } = this.options;
    const isListed = ({ isOmnibarOnly, isFrequent }: { isOmnibarOnly?: boolean; isFrequent?: boolean }) =>
      (!isOmnibarOnly || includeOmnibarOnlyCommands) && !(isFrequent && hideFrequentActions);
    const fixed = commandIds.flatMap((id) => {
      const action = isListed(commandTable[id]) && usableAction(id, this.lookup);
      return action ? [toSlashCommand(id, action, this.lookup)] : [];
    });
    return [...fixed, ...otherCommands(this.lookup).filter(isListed)];
  }
}

const commandIds = Object.keys(commandTable) as CommandId[];
const ownActions: CommandActions = {
  ...textActions,
  ...noteActions,
  ...outlineActions,
  ...copyActions,
  downloadCommands: {
    async run(lookup) {
      const { downloadCommandList } = await import("./command_export.ts");
      downloadCommandList([...commandIds.filter(actionOfCommand).map(describe), ...otherCommands(lookup)]);
    },
  },
};

function otherCommands(lookup: CommandLookup): readonly SlashCommand[] {
  return featureCommands().listOthers?.(lookup) ?? [];
}

/** Nothing while its feature is missing. */
export function actionOfCommand(id: CommandId): CommandAction | undefined {
  return ownActions[id] ?? featureCommands().actions[id];
}

/** What the command does, if it can be used now. */
export function usableAction(id: CommandId, lookup: CommandLookup): CommandAction | undefined {
  const action = actionOfCommand(id);
  const isUsable = action && commandTable[id].when(lookup) && action.isOffered?.(lookup) !== false;
  return isUsable ? action : undefined;
}

function toSlashCommand(id: CommandId, action: CommandAction, lookup: CommandLookup): SlashCommand {
  return { ...describe(id), checked: action.isOn?.(lookup), action: () => action.run(lookup) };
}

function describe(id: CommandId): Omit<SlashCommand, "action"> {
  const { name, description, tooltip, category, subCategory, quickCode, keycode, keywords = "" } = commandTable[id];
  return {
    id,
    name: translate(name),
    description: description && translate(description),
    tooltip: tooltip && translate(tooltip),
    category,
    subCategory,
    quickCode,
    keycode,
    // The English words find a command in every language.
    keywords: [...new Set([keywords, translate(keywords)])].join(" "),
  };
}
