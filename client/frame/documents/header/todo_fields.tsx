import { dequal } from "dequal";
import { type ReactElement, useRef, useState } from "react";
import { TaskPriorityField } from "#client/calendar/task_priority.tsx";
import { addDays, parseDayText, startOfDay, toDayText } from "#client/model/todos/calendar_days.ts";
import type { Recurrence } from "#client/model/todos/recurrence.ts";
import {
  setTaskDueDate,
  setTaskPriority,
  setTaskRecurrence,
  setTaskStartDate,
  type TaskDate,
  taskOfZib,
} from "#client/model/todos/tasks.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { dateWords } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CalendarAltIcon, FlagIcon } from "#client/ui/icons/icons.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { LazyDatePicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";

/** What one row sets. Both rows share how the to-do repeats. */
interface Schedule {
  /**
   * Undefined while this date is not set; the repetition is kept apart from it and stays without a
   * date.
   */
  when: TaskDate | undefined;
  recurrence: Recurrence;
}

/** Of a to-do that is open as a page: its dates, and how urgent it is. */
export function TodoDocumentFields({ zib, readOnly }: { zib: ZibObject; readOnly?: boolean }): ReactElement {
  const { startDate, dueDate, priority, recurrence } = useReactive(() => taskOfZib(zib), [zib], "TodoDocumentFields");
  // Called as a plain function, not used as a component: a component type made anew at each render
  // would mount its row again and lose an open popup. The setter is what tells the two rows apart.
  const row = (label: string, before: TaskDate | undefined, setDate: typeof setTaskDueDate) => (
    <TodoDateFieldRow
      label={label}
      schedule={{ when: before, recurrence }}
      readOnly={readOnly}
      onChange={(next) =>
        writeGuarantee("setTodoDate", async () => {
          // Compared by content, because the popup builds a new object each time it closes. The
          // same day and time again therefore writes nothing.
          if (!dequal(next.when, before)) await setDate(zib, next.when);
          // Follows the date and is awaited after it, so the two writes to this to-do do not
          // overlap.
          if (next.recurrence !== recurrence) await setTaskRecurrence(zib, next.recurrence, undefined);
        })
      }
    />
  );
  return (
    <div className="grid max-w-[420px] grid-cols-5 items-center text-ui">
      {row(translate("Start date"), startDate, setTaskStartDate)}
      {row(translate("Due date"), dueDate, setTaskDueDate)}
      <span className="col-span-2 flex items-center gap-1.5 zq-clr-content-tertiary">
        <FlagIcon size={14} />
        {translate("Priority")}
      </span>
      <TaskPriorityField
        className="col-span-3 border-none"
        placeholder={translate("No priority")}
        value={priority}
        disabled={readOnly}
        onChange={(next) => void setTaskPriority(zib, next)}
      />
    </div>
  );
}

interface TodoDateFieldRowProps {
  label: string;
  schedule: Schedule;
  readOnly?: boolean;
  onChange(schedule: Schedule): unknown;
}

function TodoDateFieldRow({ label, schedule, readOnly, onChange }: TodoDateFieldRowProps): ReactElement {
  // Tells both whether the popup is open and where it hangs. As the popup is mounted anew for each
  // opening, its draft starts from the schedule of that moment.
  const [anchor, setAnchor] = useState<Element>();
  const { when, recurrence } = schedule;
  // False for "None", so that the filter below drops it. A date with no time that repeats "Daily"
  // reads as the date, a dot and "Every day"; without a date the repetition is not shown at all.
  const repeats = recurrence !== "None" && recurrenceNames()[recurrence];
  return (
    <>
      <span className="col-span-2 flex items-center gap-1.5 zq-clr-content-tertiary">
        <CalendarAltIcon size={14} />
        {label}
      </span>
      <button
        type="button"
        aria-label={label}
        aria-haspopup="dialog"
        disabled={readOnly}
        className={`col-span-3 h-7 truncate rounded-sm px-2 text-start enabled:hover:zq-clr-background-tertiary ${when ? "" : "zq-clr-content-tertiary"}`}
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        {when ? [dateWords(when.date), when.time, repeats].filter(Boolean).join(" · ") : translate("No date")}
      </button>
      {anchor && (
        <SchedulePopup
          anchor={anchor}
          label={label}
          schedule={schedule}
          onClose={(next) => {
            setAnchor(undefined);
            if (next) onChange(next);
          }}
        />
      )}
    </>
  );
}

interface SchedulePopupProps {
  anchor: Element;
  label: string;
  schedule: Schedule;
  onClose(chosen?: Schedule): void;
}

/** Writes when it closes: while a year is typed, the field tells of three others. */
function SchedulePopup({ anchor, label, schedule, onClose }: SchedulePopupProps): ReactElement {
  // The day is held as text, since a half-typed one is no date yet. Its first seven characters are
  // also the key of the picker below: when they change, the picker is mounted again with the new
  // value.
  const [day, setDay] = useState(schedule.when ? toDayText(schedule.when.date) : "");
  const [time, setTime] = useState(schedule.when?.time ?? "");
  const [recurrence, setRecurrence] = useState(schedule.recurrence);
  // Every way out ends here. Without a date the time is dropped too: "No date" with "09:30" in the
  // time field gives an undefined date, while the chosen repetition is still passed on. An empty
  // time becomes undefined, not an empty text.
  const finish = (date: Date | undefined) => onClose({ when: date && { date, time: time || undefined }, recurrence });
  // Holds the day outside of the render. What the field reports while it loses the focus reaches
  // the state only with the next render, too late for the function that is closing the popup.
  const latestDay = useRef(day);
  const finishAsTyped = () => {
    // The field reads its words when it is left.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur();
    // Reads the ref, not the state, for that reason. If the text gives no date, the to-do is left
    // without one.
    finish(parseDayText(latestDay.current));
  };
  // Taken from the clock of the application, and cut to the start of the day so that "Today" and
  // "Tomorrow" carry no hour of their own.
  const today = startOfDay(new Date(currentTimeMs()));
  const kinds = Object.entries(recurrenceNames()) as [Recurrence, string][];
  return (
    <Popup
      anchor={anchor}
      aria-label={label}
      className="flex flex-col gap-2 p-3"
      onClose={finishAsTyped}
      onKeyDown={(event) => {
        // Only in an input does Enter finish the popup. On the buttons it must keep its own
        // meaning, or "Tomorrow" could not be chosen with the keyboard.
        if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return;
        event.preventDefault();
        finishAsTyped();
      }}
    >
      <div className="flex gap-2">
        <DateField
          aria-label={translate("Date")}
          value={day}
          onChange={(next) => {
            // Both are needed: the ref for closing, the state for drawing the field and the
            // picker.
            latestDay.current = next;
            setDay(next);
          }}
          mayBeEmpty
          hasPicker={false}
          className="flex-1"
        />
        <TextField type="time" aria-label={translate("Time")} value={time} onChange={setTime} />
      </div>
      <Select
        aria-label={translate("Repeat")}
        // A rule of its own can be kept here, but not made.
        options={kinds
          .filter(([value]) => value !== "Custom" || value === schedule.recurrence)
          .map(([value, name]) => ({ value, label: name }))}
        value={recurrence}
        onChange={setRecurrence}
      />
      <LazyDatePicker key={day.slice(0, 7)} value={parseDayText(day)} onChange={finish} />
      <div className="flex gap-2">
        <Button size="small" onClick={() => finish(today)}>
          {translate("Today")}
        </Button>
        <Button size="small" onClick={() => finish(addDays(today, 1))}>
          {translate("Tomorrow")}
        </Button>
        <Button size="small" kind="quiet" onClick={() => finish(undefined)}>
          {translate("No date")}
        </Button>
      </div>
    </Popup>
  );
}

/**
 * A function and not a constant, so that the names are translated at the time of drawing. The
 * order of the keys is the order of the options in the popup, and the type demands a name for each
 * kind of recurrence.
 */
function recurrenceNames(): Record<Recurrence, string> {
  return {
    None: translate("Does not repeat"),
    Daily: translate("Every day"),
    Weekday: translate("Every weekday"),
    Weekly: translate("Every week"),
    Monthly: translate("Every month"),
    Custom: translate("Repeats by its own rule"),
  };
}
