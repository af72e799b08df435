import { dequal } from "dequal";
import { type FormEvent, type ReactElement, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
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
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { useKeptFields } from "#client/ui/hooks/use_kept_draft.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { TimeField } from "#client/ui/pickers/time_field.tsx";
import { closePopup, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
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

interface NewEventProps {
  day: string;
  time?: string;
  course?: ZibObject;
}

export function openNewEvent(place: NewEventProps): void {
  setPopupContent(<NewEvent {...place} />, { title: translate("New event"), size: "sm" });
}

/** What was typed and not added yet stands there again. Day and times only where it began at the same ones: else somebody has chosen others. */
function NewEvent({ course, day, time }: NewEventProps): ReactElement {
  const startTime = time ?? "";
  const endTime = time ? timeOfMinutes(Math.min(minutesOf(time) + AN_HOUR, 24 * AN_HOUR - 1)) : "";
  const given: EventFields = { title: "", day, startTime, endTime, recurrence: "None" };
  const kept = useKeptFields(["event", course?._id].filter(Boolean).join("."), { ...given, begunAt: "" });
  const begunAt = `${day} ${startTime}`;
  const isHere = !kept.fields.begunAt || kept.fields.begunAt === begunAt;
  const fields = isHere ? kept.fields : { ...kept.fields, day, startTime, endTime };
  const add = async ({ title, ...chosen }: EventFields) => {
    await writeGuarantee("createCalendarEvent", async () => {
      const event = await createCalendarEvent({
        title,
        date: chosen.day,
        time: chosen.startTime || undefined,
        endTime: chosen.endTime || undefined,
        parent: course,
        owner: course?.owner,
      });
      await setRecurrence(event, chosen.recurrence);
    });
    kept.forget();
  };
  return <EventForm fields={fields} set={(changed) => kept.set({ ...fields, ...changed, begunAt })} onSave={add} />;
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
  const editor = <EventEditor given={fields} zib={zib} isTask={isTask} shownDay={item.day} onSave={save} />;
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
  given: EventFields;
  zib: ZibObject;
  isTask: boolean;
  /** Of a repeated event: the one that was pressed. */
  shownDay: string;
  onSave(fields: EventFields): Promise<unknown>;
}

function EventEditor({ given, isTask, onSave, shownDay, zib }: EventEditorProps): ReactElement {
  const [fields, setFields] = useState(given);
  const isChanged = !dequal(fields, given);
  useEffect(() => {
    setCloseQuestion(isChanged ? translate("Your changes are not saved yet.") : undefined, undefined, {
      title: translate("Discard your changes?"),
      acceptButtonLabel: translate("Discard"),
    });
  }, [isChanged]);
  const save = async (next: EventFields) => isChanged && (await onSave(next));
  return (
    <EventForm
      fields={fields}
      set={(changed) => setFields((before) => ({ ...before, ...changed }))}
      isTask={isTask}
      mayHaveOwnRule={given.recurrence === "Custom"}
      onSave={save}
      notes={<EventNotes zib={zib} />}
      saveLabel={translate("Save")}
      furtherButtons={(saveAnd) => (
        <>
          <Button kind="quiet" isInLine onClick={() => saveAnd(() => calendarTools().open(zib))}>
            {translate("Open its notes")}
          </Button>
          {given.recurrence !== "None" && !isTask && (
            <Button kind="quiet" onClick={() => saveAnd(() => leaveOut(zib, shownDay))}>
              {translate("Leave out this day")}
            </Button>
          )}
          <Button kind="quiet" onClick={() => void remove(zib)}>
            {translate("Delete")}
          </Button>
        </>
      )}
    />
  );
}

interface EventFormProps {
  fields: EventFields;
  set(changed: Partial<EventFields>): void;
  isTask?: boolean;
  mayHaveOwnRule?: boolean;
  notes?: ReactNode;
  saveLabel?: string;
  /** They save first what stands in the fields. */
  furtherButtons?(saveAnd: (act: () => unknown) => void): ReactNode;
  onSave(fields: EventFields): Promise<unknown>;
}

function EventForm({ fields, furtherButtons, isTask, notes, onSave, set, ...look }: EventFormProps): ReactElement {
  const [isBusy, setBusy] = useState(false);
  const endsTooSoon = !!fields.endTime && fields.endTime <= fields.startTime;
  const isComplete = fields.title.trim() !== "" && parseDayText(fields.day) !== undefined && !endsTooSoon;
  const save = async (act?: () => unknown) => {
    if (!isComplete || isBusy) return;
    setBusy(true);
    try {
      await onSave({ ...fields, title: fields.title.trim(), endTime: fields.startTime && fields.endTime });
      await close();
      await act?.();
    } catch (error) {
      toast.error(translate("This could not be saved: {{reason}}", { reason: (error as Error).message }));
    } finally {
      setBusy(false);
    }
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void save();
  };
  return (
    <form onSubmit={onSubmit} className="flex flex-col gap-4">
      <TextField label={translate("Title")} value={fields.title} onChange={(title) => set({ title })} autoFocus />
      <DateField
        label={translate("Day")}
        data-test="calendar-event-date-input"
        value={fields.day}
        onChange={(day) => set({ day })}
      />
      <div className="grid grid-cols-2 gap-3 *:min-w-0">
        <TimeField
          label={isTask ? translate("Time") : translate("From")}
          value={fields.startTime}
          onChange={(startTime) => set({ startTime })}
        />
        {isTask ? (
          <div className="flex flex-col gap-1.5">
            <span className="font-medium text-ui">{translate("Priority")}</span>
            <TaskPriorityField value={fields.priority} onChange={(priority) => set({ priority })} />
          </div>
        ) : (
          <TimeField
            label={translate("To")}
            value={fields.endTime}
            after={fields.startTime}
            disabled={!fields.startTime}
            error={endsTooSoon && fields.startTime ? translate("Before it begins") : undefined}
            onChange={(endTime) => set({ endTime })}
          />
        )}
      </div>
      {!isTask && (
        <Select<Recurrence>
          aria-label={translate("Repeats")}
          value={fields.recurrence}
          options={recurrences().filter(({ value }) => value !== "Custom" || look.mayHaveOwnRule)}
          onChange={(recurrence) => set({ recurrence })}
        />
      )}
      {notes}
      <div className="flex flex-wrap items-center gap-2">
        {furtherButtons?.((act) => void save(act))}
        <span className="flex-1" />
        <Button type="submit" kind="primary" isLoading={isBusy} disabled={!isComplete}>
          {look.saveLabel ?? translate("Add")}
        </Button>
      </div>
    </form>
  );
}

/** What stands below the event. It is written as everywhere, and needs no saving. */
function EventNotes({ zib: { _id: zibId, owner } }: { zib: ZibObject }): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const focusId = [
      { type: FocusContext.Popup, key: `calendar-event-notes-${zibId}` },
      { type: FocusContext.HierarchyEditorTree },
    ];
    const notes = getZibNotes(owner);
    const opened = mountOutline(outline.current!, { notes, rootId: zibId, scroller: scroller.current!, focusId });
    return () => opened.dispose();
  }, [owner, zibId]);
  return (
    <section aria-label={translate("Notes")}>
      <h3 className="mb-1.5 font-medium text-ui">{translate("Notes")}</h3>
      <div ref={scroller} className="h-32 overflow-y-auto rounded-sm border px-2 py-1 zq-clr-border-strong">
        <div ref={outline} className="outline" />
      </div>
    </section>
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

async function leaveOut(zib: ZibObject, day: string): Promise<void> {
  const leftOut = (zib.getPowerupProperty(Calendar, slots.ExcludedDates) ?? "").split(",").filter(Boolean);
  await zib.setPowerupPropertyAsEnum(Calendar, slots.ExcludedDates, [...leftOut, day].join(","));
}

async function remove(zib: ZibObject): Promise<void> {
  await zib.remove(RemoveReason.DELETE_EVENT);
  await close();
}

async function close(): Promise<void> {
  setCloseQuestion(undefined);
  await closePopup();
}
