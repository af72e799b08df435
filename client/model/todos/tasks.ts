import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { parseDayText, toDayText } from "./calendar_days.ts";
import {
  formatRecurrenceRule,
  parseRecurrence,
  parseRecurrenceRule,
  type Recurrence,
  type RecurrenceRule,
} from "./recurrence.ts";

export interface TaskDate {
  /** A local midnight. */
  date: Date;
  /** "HH:mm". */
  time?: string;
}

export type TaskPriority = 1 | 2 | 3 | 4;

export interface TaskFields {
  dueDate?: TaskDate;
  startDate?: TaskDate;
  priority?: TaskPriority;
}

/** What a to-do holds beside its state. */
export interface Task extends TaskFields {
  title: string;
  recurrence: Recurrence;
  recurrenceRule?: RecurrenceRule;
}

const { Todo } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Todo;

export function taskOfZib(zib: ZibObject): Task {
  const dateAt = (dateSlot: string, timeSlot: string): TaskDate | undefined => {
    // A time counts only beside a day: without one its slot is not read and the date is undefined.
    const date = parseDayText(zib.getPowerupProperty(Todo, dateSlot));
    return date && { date, time: zib.getPowerupProperty(Todo, timeSlot) };
  };
  // The rule comes from both slots: "Daily" repeats without any rule text, while "None" gives no
  // rule whatever text is stored.
  const recurrence = parseRecurrence(zib.getPowerupProperty(Todo, slots.Recurrence));
  return {
    title: zib.getKeyAsString(),
    dueDate: dateAt(slots.DueDate, slots.DueTime),
    startDate: dateAt(slots.StartDate, slots.StartTime),
    priority: zib.getPowerupPropertyNumber(Todo, slots.Priority) as TaskPriority | undefined,
    recurrence,
    recurrenceRule: parseRecurrenceRule(recurrence, zib.getPowerupProperty(Todo, slots.RecurrenceRule)),
  };
}

export function setTaskDueDate(zib: ZibObject, due: TaskDate | undefined): Promise<void> {
  return setDate(zib, slots.DueDate, slots.DueTime, due);
}

export function setTaskStartDate(zib: ZibObject, start: TaskDate | undefined): Promise<void> {
  return setDate(zib, slots.StartDate, slots.StartTime, start);
}

export async function setTaskPriority(zib: ZibObject, priority: TaskPriority | undefined): Promise<void> {
  await writeGuarantee(`setTaskPriority.${zib._id}`, async () => {
    await keepTodo(zib);
    // Priorities begin at 1, so && lets only undefined through as it is; 2 is written as "2".
    await zib.setPowerupPropertyAsEnum(Todo, slots.Priority, priority && String(priority));
  });
}

export async function setTaskRecurrence(
  zib: ZibObject,
  recurrence: Recurrence,
  rule: RecurrenceRule | undefined,
): Promise<void> {
  await writeGuarantee(`setTaskRecurrence.${zib._id}`, async () => {
    await keepTodo(zib);
    await zib.setPowerupPropertyAsEnum(Todo, slots.Recurrence, recurrence === "None" ? undefined : recurrence);
    await zib.setPowerupPropertyAsEnum(Todo, slots.RecurrenceRule, rule && formatRecurrenceRule(rule));
  });
}

/** Makes the Zib a to-do if it is none. What is not named stays. */
export async function makeZibATask(zib: ZibObject, fields: TaskFields = {}): Promise<void> {
  await writeGuarantee(`makeZibATask.${zib._id}`, async () => {
    // The state comes first, because keepTodo passes over a Zib without the powerup. A finished
    // to-do stays finished: setIsTodo leaves a status that is set alone.
    await zib.setIsTodo(true);
    if (fields.dueDate) await setTaskDueDate(zib, fields.dueDate);
    if (fields.startDate) await setTaskStartDate(zib, fields.startDate);
    if (fields.priority) await setTaskPriority(zib, fields.priority);
  });
}

export function createTodoZib(
  title: string,
  { parent, knowledgeBaseId = currentKnowledgeBaseId(), ...fields }: TaskFields & NewTodoPlace = {},
): Promise<ZibObject> {
  return writeGuarantee("createTodoZib", async () => {
    const key = { [ZibFieldKeys.KEY]: [title] };
    const zib = parent ? await createChildZib(parent, key) : await createZib(knowledgeBaseId, key);
    await makeZibATask(zib, fields);
    return zib;
  });
}

interface NewTodoPlace {
  parent?: ZibObject;
  /** For one without a parent. */
  knowledgeBaseId?: string;
}

/** One that Enter has begun has no status, and would be no to-do any more without its last other value. */
async function keepTodo(zib: ZibObject): Promise<void> {
  // getTodoStatus calls such a Zib "Unfinished" though its slot is empty, so getIsTodo has to be
  // asked. The slot is written directly, without the event that setTodoStatus sends to plugins.
  if (zib.hasPowerup(Todo) && !zib.getIsTodo()) await zib.setPowerupPropertyAsEnum(Todo, slots.Status, "Unfinished");
}

async function setDate(zib: ZibObject, dateSlot: string, timeSlot: string, value: TaskDate | undefined): Promise<void> {
  await writeGuarantee(`setTaskDate.${zib._id}`, async () => {
    await keepTodo(zib);
    await zib.setPowerupPropertyAsEnum(Todo, dateSlot, value && toDayText(value.date));
    const time = zib.getPowerupProperty(Todo, timeSlot);
    // A value without a time clears the former one, so who moves only the day must hand the time
    // back, as the roll-over does with { ...dueDate, date }. Where neither has a time, this second
    // write is left out.
    if (time !== value?.time) await zib.setPowerupPropertyAsEnum(Todo, timeSlot, value?.time);
  });
}
