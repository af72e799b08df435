import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { applySettings, settingsOf } from "../clipboard/copied_settings.ts";
import type { LineSettings } from "../clipboard/line_kind.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** Dates and the like of lines that were to-dos a moment ago. Who only wants to take a tick back comes past "no to-do". */
const formerTasks = new Map<string, LineSettings["task"]>();
const MOMENT_MS = 60_000;

function keepForAMoment(zib: ZibObject): void {
  const { task } = settingsOf(zib);
  formerTasks.set(zib._id, task);
  setTimeout(() => formerTasks.get(zib._id) === task && formerTasks.delete(zib._id), MOMENT_MS);
}

/**
 * One line goes from no to-do to open, done and back. Of several, those that are no to-dos become open ones while the open
 * ones get done; open and done ones together all get done.
 */
export function toggleTodos(lookup: CommandLookup): Promise<void> {
  return lookup.write("toggleTodos", advanceTodos, lookup.selectedRangeRecursively);
}

async function advanceTodos(zibs: ZibObject[]): Promise<void> {
  const lines = zibs.length === 1 ? zibs : withoutHeadings(zibs);
  const plain = lines.filter((zib) => !zib.getTodoStatus());
  const open = lines.filter((zib) => zib.getTodoStatus() === "Unfinished");
  const isMixed = open.length > 0 && open.length < lines.length;
  // Enter behind a to-do has begun the next one, and who writes "/todo" there has something to do.
  if (open.length === 1 && lines.length === 1 && open[0].isTextEmpty()) return;
  if (plain.length === 0 && !isMixed) {
    for (const zib of lines) {
      if (zib.getTodoStatus() === "Finished") keepForAMoment(zib);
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

/** "Clothes" above the things to pack is none of them. */
function withoutHeadings(zibs: readonly ZibObject[]): ZibObject[] {
  const isOrWasTodo = (zib: ZibObject) => zib.getTodoStatus() !== undefined || formerTasks.has(zib._id);
  const above = new Set(zibs.filter(isOrWasTodo).flatMap((zib) => zib.getAncestors().map(({ _id }) => _id)));
  return zibs.filter((zib) => isOrWasTodo(zib) || !(above.has(zib._id) || zib.isTextEmpty()));
}
