import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";

/** Reactive. The folder in which the user is: what is begun goes there. Nothing at the top level. */
export function folderInUse(): ZibObject | undefined {
  const pane = panes.focusedPane ?? panes.panes.values().next().value;
  for (let zib = pane && findZib(pane.zibId); zib; zib = zib.parent ? findZib(zib.parent) : undefined) {
    if (zib.isFolder() && !zib.hasPowerup(BuiltInPowerupCode.DailyDocument)) return zib;
  }
  return undefined;
}
