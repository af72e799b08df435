import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { applySettings, settingsOf } from "../clipboard/copied_settings.ts";
import type { LineSettings } from "../clipboard/line_kind.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** Dates and the like of lines that were to-dos a moment ago. Who only wants to take a tick back comes past "no to-do". */
const formerTasks = new Map<string, LineSettings["task"]>();

/**
 * One line goes from no to-do to open, done and back. Of several, those that are no to-dos become open ones while the open
 * ones get done; open and done ones together all get done.
 */
export function toggleTodos(lookup: CommandLookup): Promise<void> {
  return lookup.write("toggleTodos", advanceTodos, lookup.selectedRangeRecursively);
}

async function advanceTodos(zibs: ZibObject[]): Promise<void> {
  const lines = zibs.length === 1 ? zibs : zibs.filter((zib) => zib.getTodoStatus() || !zib.isTextEmpty());
  const plain = lines.filter((zib) => !zib.getTodoStatus());
  const open = lines.filter((zib) => zib.getTodoStatus() === "Unfinished");
  const isMixed = open.length > 0 && open.length < lines.length;
  // Enter behind a to-do has begun the next one, and who writes "/todo" there has something to do.
  if (open.length === 1 && lines.length === 1 && open[0].isTextEmpty()) return;
  if (plain.length === 0 && !isMixed) {
    for (const zib of lines) {
      if (zib.getTodoStatus() === "Finished") formerTasks.set(zib._id, settingsOf(zib).task);
      await zib.cycleTodoStatus();
    }
    return;
  }
  for (const zib of plain) {
    await zib.setIsTodo(true);
    await applySettings(zib, { task: formerTasks.get(zib._id) });
    formerTasks.delete(zib._id);
  }
  for (const zib of open) await zib.toggleTodoStatus();
}
