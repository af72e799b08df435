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

/**
 * What a view lists. Both days are local midnights. Today may last longer than the day of the calendar, to which an hour belongs: at
 * night, what is due at two in the morning is due soon.
 */
export function filterTodosForView(
  entries: readonly TodoEntry[],
  view: TodoView,
  today: Date,
  calendarDay = today,
): TodoEntry[] {
  const open = entries.filter((entry) => !entry.isCompleted);
  const completed = entries.filter((entry) => entry.isCompleted);
  switch (view) {
    case "today":
      return open.filter(({ task: { dueDate } }) => {
        const days = dueDate?.time ? [today, calendarDay] : [today];
        return days.some((day) => day.getTime() === dueDate?.date.getTime());
      });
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
