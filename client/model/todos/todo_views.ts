import type { ZibObject } from "../zib/zib_object.ts";
import { type Task, taskOfZib } from "./tasks.ts";

/** An entry of a to-do list. */
export interface TodoEntry {
  zib: ZibObject;
  task: Task;
  isCompleted: boolean;
}

export type TodoView = "today" | "scheduled" | "status" | "completed" | "open";

export function todoEntryOf(zib: ZibObject): TodoEntry {
  return { zib, task: taskOfZib(zib), isCompleted: zib.getTodoStatus() === "Finished" };
}

/** What a view lists. `today` is a local midnight. */
export function filterTodosForView(entries: readonly TodoEntry[], view: TodoView, today: Date): TodoEntry[] {
  const open = entries.filter((entry) => !entry.isCompleted);
  const completed = entries.filter((entry) => entry.isCompleted);
  switch (view) {
    case "today":
      return open.filter(({ task }) => task.dueDate?.date.getTime() === today.getTime());
    case "scheduled":
      return open.filter(({ task }) => task.dueDate || task.startDate);
    case "status":
      return [...open, ...completed];
    case "completed":
      return completed;
    default:
      return open;
  }
}
