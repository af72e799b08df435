import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CommandLookup, NamedNote } from "./command_lookup.ts";
import type { CommandId } from "./command_table.ts";

/** What a command does. It asks the user before it writes, never while it writes. */
export interface CommandAction {
  /** `query`: words that the user has typed for it already. */
  run(lookup: CommandLookup, query?: string): unknown;
  /** It loads something that takes the keyboard: what is typed until then is meant for that. */
  opens?: true;
  /** For commands that switch something on and off. */
  isOn?(lookup: CommandLookup): boolean;
  /** A condition beyond that of the table. */
  isOffered?(lookup: CommandLookup): boolean;
}
export type CommandActions = { readonly [Id in CommandId]?: CommandAction };

/** Switches a state on for all Zibs that can have it, unless all of them do. */
export function toggle(
  isOn: (zib: ZibObject) => boolean,
  set: (zib: ZibObject, isOn: boolean) => Promise<unknown>,
  isEligible: (zib: ZibObject) => boolean = () => true,
  notesOf: (lookup: CommandLookup) => readonly NamedNote[] = ({ notes }) => notes,
): CommandAction {
  const areAllOn = (zibs: readonly ZibObject[]) => zibs.length > 0 && zibs.every(isOn);
  return {
    isOn: (lookup) => areAllOn(lookup.zibsOf(notesOf(lookup)).filter(isEligible)),
    run(lookup) {
      const change = async (targets: ZibObject[]) => {
        const zibs = targets.filter(isEligible);
        const next = !areAllOn(zibs);
        for (const zib of zibs) if (isOn(zib) !== next) await set(zib, next);
      };
      return lookup.write("toggleCommand", change, notesOf(lookup));
    },
  };
}

export function forEachZib(act: (zib: ZibObject) => Promise<unknown>): CommandAction {
  return {
    run: (lookup) =>
      lookup.write("command", async (zibs) => {
        for (const zib of zibs) await act(zib);
      }),
  };
}
