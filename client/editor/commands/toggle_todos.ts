import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CommandLookup } from "./command_lookup.ts";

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
    for (const zib of lines) await zib.cycleTodoStatus();
    return;
  }
  for (const zib of plain) await zib.setIsTodo(true);
  for (const zib of open) await zib.toggleTodoStatus();
}
