import { type FormEvent, type ReactElement, useState } from "react";
import { createCalendarEvent, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { parseRecurrence, type Recurrence } from "#client/model/todos/recurrence.ts";
import { setTaskDueDate, setTaskPriority, type TaskPriority, taskOfZib } from "#client/model/todos/tasks.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CalendarItem } from "./calendar_items.ts";
import { minutesOf, timeOfMinutes } from "./day_layout.ts";
import { calendarTools } from "./needs.ts";
import { TaskPriorityField } from "./task_priority.tsx";

const { Calendar } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Calendar;
const AN_HOUR = 60;

interface EventFields {
  title: string;
  day: string;
  startTime: string;
  endTime: string;
  recurrence: Recurrence;
  /** Of a to-do. */
  priority?: TaskPriority;
}

export function openNewEvent({ course, day, time }: { day: string; time?: string; course?: ZibObject }): void {
  const endTime = time ? timeOfMinutes(Math.min(minutesOf(time) + AN_HOUR, 24 * AN_HOUR - 1)) : "";
  const fields: EventFields = { title: "", day, startTime: time ?? "", endTime, recurrence: "None" };
  const save = ({ title, endTime: end, ...given }: EventFields) =>
    writeGuarantee("createCalendarEvent", async () => {
      const times = { time: given.startTime || undefined, endTime: end || undefined };
      const event = await createCalendarEvent({
        title,
        date: given.day,
        ...times,
        parent: course,
        owner: course?.owner,
      });
      await setRecurrence(event, given.recurrence);
    });
  setPopupContent(<EventEditor fields={fields} onSave={save} />, { title: translate("New event"), size: "sm" });
}

/** Of an event, a lecture or a to-do. */
export function openEventEditor(item: CalendarItem): void {
  const { kind, startTime = "", endTime = "", title, zib } = item;
  const isTask = kind === "task";
  const recurrence = parseRecurrence(zib.getPowerupProperty(Calendar, slots.Recurrence));
  // A repeated event is changed as a whole, from its first day on.
  const first = zib.getPowerupProperty(Calendar, slots.StartDate);
  const day = isTask || recurrence === "None" ? item.day : (first ?? item.day);
  const priority = isTask ? taskOfZib(zib).priority : undefined;
  const fields: EventFields = { title, day, startTime, endTime, recurrence, priority };
  const save = (next: EventFields) => saveEvent(zib, isTask, fields, next);
  const editor = <EventEditor fields={fields} zib={zib} isTask={isTask} shownDay={item.day} onSave={save} />;
  setPopupContent(editor, { title: nameOfKind(kind), size: "sm" });
}

function nameOfKind(kind: CalendarItem["kind"]): string {
  if (kind === "lecture") return translate("Lecture");
  return kind === "task" ? translate("To-do") : translate("Event");
}

function saveEvent(zib: ZibObject, isTask: boolean, before: EventFields, next: EventFields): Promise<void> {
  return writeGuarantee("saveCalendarEvent", async () => {
    // Left as it was, it keeps what a plain text can't show, such as references.
    if (next.title !== before.title) await zib.update({ [ZibFieldKeys.KEY]: [next.title] });
    const [startTime, endTime] = [next.startTime || undefined, next.endTime || undefined];
    if (isTask) {
      if (next.priority !== before.priority) await setTaskPriority(zib, next.priority);
      return setTaskDueDate(zib, { date: parseDayText(next.day)!, time: startTime });
    }
    await setCalendarEventDay(zib, next.day, { startTime, endTime });
    if (next.recurrence !== before.recurrence) await setRecurrence(zib, next.recurrence);
  });
}

async function setRecurrence(event: ZibObject, recurrence: Recurrence): Promise<void> {
  if (recurrence === "Custom") return;
  const stored = recurrence === "None" ? undefined : recurrence;
  if (stored !== event.getPowerupProperty(Calendar, slots.Recurrence))
    await event.setPowerupPropertyAsEnum(Calendar, slots.Recurrence, stored);
}

interface EventEditorProps {
  fields: EventFields;
  zib?: ZibObject;
  isTask?: boolean;
  /** Of a repeated event: the one that was pressed. */
  shownDay?: string;
  onSave(fields: EventFields): Promise<unknown>;
}

function EventEditor({ fields: given, isTask = false, onSave, shownDay, zib }: EventEditorProps): ReactElement {
  const [fields, setFields] = useState(given);
  const [isBusy, setBusy] = useState(false);
  const set = (changed: Partial<EventFields>) => setFields((before) => ({ ...before, ...changed }));
  const endsTooSoon = !!fields.endTime && fields.endTime <= fields.startTime;
  const isComplete = fields.title.trim() !== "" && parseDayText(fields.day) !== undefined && !endsTooSoon;
  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!isComplete || isBusy) return;
    setBusy(true);
    try {
      await onSave({ ...fields, title: fields.title.trim(), endTime: fields.startTime && fields.endTime });
      await closePopup();
    } catch (error) {
      toast.error(translate("This could not be saved: {{reason}}", { reason: (error as Error).message }));
    } finally {
      setBusy(false);
    }
  };
  return (
    <form onSubmit={save} className="flex flex-col gap-4">
      <TextField label={translate("Title")} value={fields.title} onChange={(title) => set({ title })} autoFocus />
      <div className="grid grid-cols-[4fr_3fr_3fr] gap-3 *:min-w-0">
        <TextField label={translate("Day")} type="date" value={fields.day} onChange={(day) => set({ day })} />
        <TextField
          label={isTask ? translate("Time") : translate("From")}
          type="time"
          value={fields.startTime}
          onChange={(startTime) => set({ startTime })}
        />
        {!isTask && (
          <TextField
            label={translate("To")}
            type="time"
            value={fields.endTime}
            disabled={!fields.startTime}
            error={endsTooSoon && fields.startTime ? translate("Before it begins") : undefined}
            onChange={(endTime) => set({ endTime })}
          />
        )}
      </div>
      {isTask ? (
        <TaskPriorityField value={fields.priority} onChange={(priority) => set({ priority })} />
      ) : (
        <Select<Recurrence>
          aria-label={translate("Repeats")}
          value={fields.recurrence}
          options={recurrences().filter(({ value }) => value !== "Custom" || given.recurrence === "Custom")}
          onChange={(recurrence) => set({ recurrence })}
        />
      )}
      <div className="flex flex-wrap items-center gap-2">
        {zib && (
          <>
            <Button kind="quiet" onClick={() => void openNote(zib)}>
              {translate("Open its notes")}
            </Button>
            {shownDay && given.recurrence !== "None" && (
              <Button kind="quiet" onClick={() => void leaveOut(zib, shownDay)}>
                {translate("Leave out this day")}
              </Button>
            )}
            <Button kind="quiet" onClick={() => void remove(zib)}>
              {translate("Delete")}
            </Button>
          </>
        )}
        <span className="flex-1" />
        <Button type="submit" kind="primary" isLoading={isBusy} disabled={!isComplete}>
          {zib ? translate("Save") : translate("Add")}
        </Button>
      </div>
    </form>
  );
}

const recurrences = (): { value: Recurrence; label: string }[] => [
  { value: "None", label: translate("Does not repeat") },
  { value: "Daily", label: translate("Every day") },
  { value: "Weekday", label: translate("From Monday to Friday") },
  { value: "Weekly", label: translate("Every week") },
  { value: "Monthly", label: translate("Every month") },
  { value: "Custom", label: translate("By a rule of its own") },
];

async function openNote(zib: ZibObject): Promise<void> {
  await closePopup();
  calendarTools().open(zib);
}

async function leaveOut(zib: ZibObject, day: string): Promise<void> {
  const leftOut = (zib.getPowerupProperty(Calendar, slots.ExcludedDates) ?? "").split(",").filter(Boolean);
  await zib.setPowerupPropertyAsEnum(Calendar, slots.ExcludedDates, [...leftOut, day].join(","));
  await closePopup();
}

async function remove(zib: ZibObject): Promise<void> {
  await zib.remove(RemoveReason.DELETE_EVENT);
  await closePopup();
}
