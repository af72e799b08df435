import { dequal } from "dequal/lite";
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { type Task, type TaskDate, taskOfZib } from "./tasks.ts";

export type TodoDateKind = "START" | "DUE";

/** How many minutes before the date, by to-do and kind of date. */
export const taskReminders = createNestedSetting<readonly number[]>({
  key: "taskReminders",
  syncType: SettingSyncType.SyncKB,
  defaultValue: null,
});
const keyOf = (zibId: string, kind: TodoDateKind) => `${zibId}:${kind}`;

/** For a date without a time. */
const MORNING = "09:00";

/** Reactive. */
export const remindersOf = (zibId: string, kind: TodoDateKind): readonly number[] =>
  taskReminders.getNested(keyOf(zibId, kind)) ?? [];

export const setRemindersOf = (zibId: string, kind: TodoDateKind, minutesBefore: readonly number[]): Promise<void> =>
  taskReminders.setNested(keyOf(zibId, kind), minutesBefore, NOT_FOR_UNDO);

/** A to-do that has taken in others reminds of the dates that it has from them, or shares with them, as they did. */
export async function takeOverReminders(survivor: ZibObject, merged: readonly ZibObject[]): Promise<void> {
  for (const zib of merged.filter((each) => each.getIsTodo())) {
    for (const kind of ["START", "DUE"] as const) {
      const minutesBefore = remindersOf(zib._id, kind);
      const isWanted = minutesBefore.length > 0 && remindersOf(survivor._id, kind).length === 0;
      const isSameDate = isWanted && dequal(dateOf(taskOfZib(zib), kind), dateOf(taskOfZib(survivor), kind));
      if (isSameDate) await setRemindersOf(survivor._id, kind, minutesBefore);
    }
  }
}

/** The ids of all to-dos that ever had one. */
export async function idsWithReminders(): Promise<string[]> {
  await taskReminders.getFromDb();
  const keys = Object.entries(taskReminders.getNestedDict() ?? {}).filter(([, { v }]) => v?.length);
  return [...new Set(keys.map(([key]) => key.split(":")[0]!))];
}

/** When the to-do reminds, in milliseconds. One that is done doesn't; one that repeats does so before each of its dates. */
export function momentsToRemind(zib: ZibObject, minutesBefore = remindersOf): number[] {
  if (zib.getTodoStatus() !== "Unfinished") return [];
  const task = taskOfZib(zib);
  return (["START", "DUE"] as const).flatMap((kind) => momentsBefore(dateOf(task, kind), minutesBefore(zib._id, kind)));
}

const dateOf = ({ dueDate, startDate }: Task, kind: TodoDateKind) => (kind === "DUE" ? dueDate : startDate);

function momentsBefore(when: TaskDate | undefined, minutesBefore: readonly number[]): number[] {
  if (!when) return [];
  const [hours, minutes] = (when.time ?? MORNING).split(":").map(Number);
  const { date } = when;
  const moment = new Date(date.getFullYear(), date.getMonth(), date.getDate(), hours, minutes).getTime();
  return minutesBefore.map((before) => moment - before * ONE_MINUTE_MS);
}
