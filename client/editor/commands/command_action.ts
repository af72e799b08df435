import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CommandLookup } from "./command_lookup.ts";
import type { CommandId } from "./command_table.ts";

/** What a command does. It asks the user before it writes, never while it writes. */
export interface CommandAction {
  /** `query`: words that the user has typed for it already. */
  run(lookup: CommandLookup, query?: string): unknown;
  /** For commands that switch something on and off. */
  isOn?(lookup: CommandLookup): boolean;
  /** A condition beyond that of the table. */
  isOffered?(lookup: CommandLookup): boolean;
}
export type CommandActions = { readonly [Id in CommandId]?: CommandAction };

/** Switches a state on for all Zibs, unless all of them have it. */
export function toggle(
  isOn: (zib: ZibObject) => boolean,
  set: (zib: ZibObject, isOn: boolean) => Promise<unknown>,
): CommandAction {
  const areAllOn = (zibs: readonly ZibObject[]) => zibs.length > 0 && zibs.every(isOn);
  return {
    isOn: ({ zibs }) => areAllOn(zibs),
    run: (lookup) =>
      lookup.write("toggleCommand", async (zibs) => {
        const next = !areAllOn(zibs);
        for (const zib of zibs) if (isOn(zib) !== next) await set(zib, next);
      }),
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
