import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdingKeysUntilFocused } from "#client/ui/focus/held_keys.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { ShortcutActionId } from "../keys/default_keys.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";
import { type CommandId, type CommandRow, commandTable } from "./command_table.ts";
import type { Condition } from "./conditions.ts";
import * as conditions from "./conditions.ts";
import { copyActions } from "./copy_actions.ts";
import { addedCommands, type ConditionName, type FeatureCommandRow } from "./feature_commands.ts";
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
    const fixed = commandIds().flatMap((id) => {
      const action = isListed(rowOfCommand(id)) && usableAction(id, this.lookup);
      return action ? [toSlashCommand(id, action, this.lookup)] : [];
    });
    return [...fixed, ...otherCommands(this.lookup).filter(isListed)];
  }
}

/** Those of the table, and then those that features bring along. */
export function commandIds(): string[] {
  return [...new Set([...Object.keys(commandTable), ...addedCommands().keys()])];
}

export function rowOfCommand(id: string): CommandRow {
  const row = addedCommands().get(id)?.row;
  return row ? toCommandRow(id, row) : commandTable[id as CommandId];
}

const conditionsByName: Readonly<Record<ConditionName, Condition>> = conditions;

function toCommandRow(id: string, row: FeatureCommandRow): CommandRow {
  const names = typeof row.when === "string" ? [row.when] : row.when;
  return { keycode: `command:${id}`, ...row, when: conditions.all(...names.map((name) => conditionsByName[name])) };
}

/** The command that a key runs: the user chooses keys for actions. */
export function commandOfAction(action: ShortcutActionId): string | undefined {
  const added = [...addedCommands()].find(([id, { row }]) => row && toCommandRow(id, row).keycode === action);
  return added?.[0] ?? idByKeycode.get(action);
}

const idByKeycode = new Map<ShortcutActionId, CommandId>();
for (const [id, { keycode }] of Object.entries(commandTable)) {
  if (keycode) idByKeycode.set(keycode, id as CommandId);
}

const ownActions: CommandActions = {
  ...textActions,
  ...noteActions,
  ...outlineActions,
  ...copyActions,
  downloadCommands: {
    async run(lookup) {
      const { downloadCommandList } = await import("./command_export.ts");
      downloadCommandList([...commandIds().filter(actionOfCommand).map(describe), ...otherCommands(lookup)]);
    },
  },
};

function otherCommands(lookup: CommandLookup): readonly SlashCommand[] {
  return featureCommands().listOthers?.(lookup) ?? [];
}

/** Nothing while its feature is missing. */
export function actionOfCommand(id: string): CommandAction | undefined {
  const action =
    addedCommands().get(id)?.action ?? ownActions[id as CommandId] ?? featureCommands().actions[id as CommandId];
  if (!action?.opens) return action;
  return {
    ...action,
    run(...given) {
      const opened = holdingKeysUntilFocused(() => action.run(...given));
      // Who has pressed a key doesn't wait for it, and would only see that nothing happens.
      Promise.resolve(opened).catch((error) => {
        failures().report(error, `command ${id}`);
        toast.error(
          translate("“{{name}}” could not be opened. Please try again.", { name: translate(rowOfCommand(id).name) }),
        );
      });
      return opened;
    },
  };
}

/** What the command does, if it can be used now. */
export function usableAction(id: string, lookup: CommandLookup): CommandAction | undefined {
  const action = actionOfCommand(id);
  const isUsable =
    action && hasRoomFor(id, lookup) && rowOfCommand(id).when(lookup) && action.isOffered?.(lookup) !== false;
  return isUsable ? action : undefined;
}

function hasRoomFor(id: string, { place }: CommandLookup): boolean {
  const { brings } = rowOfCommand(id);
  return !brings || place?.holds.has(brings) === true;
}

/** These hold for every line, and ask for nothing else. */
const needsLine: ReadonlySet<Condition> = new Set([
  conditions.onLines,
  conditions.onLinesOrTableRow,
  conditions.onOneLine,
  conditions.onOneLineOrTableRow,
  conditions.onRows,
]);

/** For a key that was pressed all the same. Nothing where the command has room, or there is no text to write in. */
export function whyThereIsNoRoom(id: string, lookup: CommandLookup): string | undefined {
  const { place } = lookup;
  if (!place || !lookup.isEditable) return undefined;
  const { name: englishName, when } = rowOfCommand(id);
  const name = translate(englishName);
  if (id === "removeFromPortal" && conditions.inPortal(lookup) && conditions.isFoundBySearch(lookup))
    return translate("The search decides which notes stand here.");
  if (hasRoomFor(id, lookup)) {
    const isLine = !lookup.isInTitle && !conditions.inTableCell(lookup);
    return isLine || !needsLine.has(when)
      ? undefined
      : translate("“{{name}}” is for lines, not for titles and cells.", { name });
  }
  return place.text?.half || place.holds.has("divider")
    ? translate("“{{name}}” has no room in a cell.", { name })
    : translate("“{{name}}” has no room here: these lines live in other documents.", { name });
}

function toSlashCommand(id: string, action: CommandAction, lookup: CommandLookup): SlashCommand {
  return { ...describe(id), checked: action.isOn?.(lookup), action: () => action.run(lookup) };
}

function describe(id: string): Omit<SlashCommand, "action"> {
  const {
    name,
    description,
    tooltip,
    category,
    subCategory,
    quickCode,
    keycode,
    icon,
    keywords = "",
  } = rowOfCommand(id);
  return {
    id,
    name: translate(name),
    description: description && translate(description),
    tooltip: tooltip && translate(tooltip),
    category,
    subCategory,
    quickCode,
    keycode,
    icon,
    // The English words find a command in every language.
    keywords: [...new Set([keywords, translate(keywords)])].join(" "),
  };
}
