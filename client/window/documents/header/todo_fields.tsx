/*
 * Shows the start date, due date and priority of a to-do and lets them be changed. Each date row
 * opens a popup that works on a draft of its own; nothing is written until the popup closes and
 * hands the whole schedule up through the row. There it is compared with what the to-do has now,
 * and only what differs is saved: the date, then the repetition, then the reminders. Repetition
 * belongs to the to-do and appears in both rows, while date and reminders belong to one row.
 */
import { dequal } from "dequal";
import { type ReactElement, useRef, useState } from "react";
import { TaskPriorityField } from "#client/calendar/task_priority.tsx";
import { useLeavingPage } from "#client/editor/line/text_question.tsx";
import { today } from "#client/model/daily/daily_documents.ts";
import { addDays, formatWallTime, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import type { Recurrence, RecurrenceRule } from "#client/model/todos/recurrence.ts";
import {
  setTaskDueDate,
  setTaskPriority,
  setTaskRecurrence,
  setTaskStartDate,
  type TaskDate,
  taskOfZib,
} from "#client/model/todos/tasks.ts";
import { remindersOf, setRemindersOf, type TodoDateKind } from "#client/model/todos/todo_reminders.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { dateWords } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CalendarAltIcon, FlagIcon } from "#client/ui/icons/icons.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { LazyDatePicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { TimeField } from "#client/ui/pickers/time_field.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { RepeatRule, repeatWords } from "./repeat_rule.tsx";

/** What one row sets. Both rows share how the to-do repeats. */
interface Schedule {
  when: TaskDate | undefined;
  recurrence: Recurrence;
  /** Of "Custom". */
  rule: RecurrenceRule | undefined;
  /** Minutes before the date. */
  reminders: readonly number[];
  /** The to-do has this date or the other one. */
  isDated: boolean;
}

/** Of a to-do that is open as a page: its dates, and how urgent it is. */
export function TodoDocumentFields({ zib, readOnly }: { zib: ZibObject; readOnly?: boolean }): ReactElement {
  // Reminders are not part of the task itself, so they are read beside it, by kind, and the rows
  // draw again when either changes.
  const { startDate, dueDate, priority, recurrence, recurrenceRule, reminders } = useReactive(
    () => ({
      ...taskOfZib(zib),
      reminders: { START: remindersOf(zib._id, "START"), DUE: remindersOf(zib._id, "DUE") },
    }),
    [zib],
    "TodoDocumentFields",
  );
  /** Undo knows nothing of settings: they follow the date. What was chosen since then stays. */
  const remind = async (kind: TodoDateKind, next: readonly number[]) => {
    // Makes a step that moves the reminders from one list to another, but only if they still equal
    // `from`. If [10] became [60] and somebody has since set [0], undoing finds [0] instead of
    // [60] and leaves it alone.
    const change = (from: readonly number[], to: readonly number[]) => () => {
      if (dequal(remindersOf(zib._id, kind), from)) void setRemindersOf(zib._id, kind, to);
    };
    // The two directions are the same change with its ends swapped. `reminders[kind]` is still the
    // list from before, as it was read when this was drawn.
    undoHistory.followStep({ undone: change(next, reminders[kind]), redone: change(reminders[kind], next) });
    await setRemindersOf(zib._id, kind, next);
  };
  // `before` is the date on screen, against which the popup's answer is compared. `isDated` looks
  // at both dates, so the row for the due date knows of a start date, too.
  const row = (label: string, kind: TodoDateKind, before: TaskDate | undefined, setDate: typeof setTaskDueDate) => (
    <TodoDateFieldRow
      label={label}
      schedule={{
        when: before,
        recurrence,
        rule: recurrenceRule,
        reminders: reminders[kind],
        isDated: !!(startDate ?? dueDate),
      }}
      readOnly={readOnly}
      onChange={(next) =>
        writeGuarantee("setTodoDate", async () => {
          // Compared by content, because the popup always answers with a new object, even if
          // nothing was touched.
          if (!dequal(next.when, before)) await setDate(zib, next.when);
          // The popup fills in a rule even for a to-do that has none. Dropping it unless "Custom"
          // is chosen keeps that filler from being saved with, say, "Weekly".
          const rule = next.recurrence === "Custom" ? next.rule : undefined;
          // Going from "Custom" to "Custom" counts as a change only if the rule itself differs,
          // such as an interval of 3 in place of 2.
          if (next.recurrence !== recurrence || (rule && !dequal(rule, recurrenceRule)))
            await setTaskRecurrence(zib, next.recurrence, rule);
          // The order of the list counts here: [0, 10] with 0 switched off and on again comes back
          // as [10, 0] and is written.
          if (!dequal(next.reminders, reminders[kind])) await remind(kind, next.reminders);
        })
      }
    />
  );
  return (
    <div className="grid max-w-[420px] grid-cols-5 items-center text-ui">
      {row(translate("Start date"), "START", startDate, setTaskStartDate)}
      {row(translate("Due date"), "DUE", dueDate, setTaskDueDate)}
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
  // The button that was clicked; while it is set the popup is open, and the popup is placed by it.
  const [anchor, setAnchor] = useState<Element>();
  const { when, recurrence, rule } = schedule;
  const isOwnRule = recurrence === "Custom" && rule;
  // False for "None", so that the filter below drops it from the text. "Custom" without a rule
  // falls back to its plain name. The repetition is shown only in a row that has a date.
  const repeats = recurrence !== "None" && (isOwnRule ? repeatWords(rule) : recurrenceNames()[recurrence]);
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
        {when
          ? [dateWords(when.date), when.time && formatWallTime(when.time), repeats].filter(Boolean).join(" · ")
          : translate("No date")}
      </button>
      {anchor && (
        <SchedulePopup
          anchor={anchor}
          label={label}
          schedule={schedule}
          onClose={(next) => {
            // Clearing the anchor takes the popup away, so its draft is gone and the next opening
            // starts from what the to-do has then.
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

/** With which a rule of one's own begins. */
const FORTNIGHTLY: RecurrenceRule = { unit: "WEEKLY", interval: 2 };

/** Writes when it closes: while a year is typed, the field tells of three others. */
function SchedulePopup({ anchor, label, schedule, onClose }: SchedulePopupProps): ReactElement {
  // Taken from the schedule once, when the popup opens; later changes to the to-do do not reach
  // the draft. Day and time are kept as text, with "" for none, since that is what the fields work
  // with.
  const [chosen, setChosen] = useState({
    ...schedule,
    day: schedule.when ? toDayText(schedule.when.date) : "",
    time: schedule.when?.time ?? "",
    rule: schedule.rule ?? FORTNIGHTLY,
  });
  // A field that is left by closing the popup tells of its words only then.
  const latest = useRef(chosen);
  // Builds on the ref, not on the state, so that two changes before the next drawing both survive
  // and `finishAsTyped` can read the result at once.
  const change = (next: Partial<typeof chosen>) => {
    // A to-do with its other date set can repeat without this one, so choosing a repetition then
    // does not force a day into this row.
    latest.current = { ...latest.current, ...next };
    // None of them would mean anything without a day.
    const isRepeated = !schedule.isDated && next.recurrence && next.recurrence !== "None";
    // Asks what has just been changed, not the whole draft: picking "10 minutes before" with no
    // day fills in the current one, but emptying the day later does not bring it back although the
    // reminder stays. The length is asked because [0], "At the time", is a reminder, too.
    if (!latest.current.day && (next.time || next.reminders?.length || isRepeated))
      latest.current.day = toDayText(new Date(currentTimeMs()));
    setChosen(latest.current);
  };
  const { day, recurrence, reminders, rule, time } = chosen;
  // Every way out ends here. The day comes as an argument, as the picker and the buttons for today
  // and tomorrow bring their own; time, repetition and reminders come from the draft. An empty
  // time becomes undefined, and without a date the time is dropped while repetition and reminders
  // stay.
  const finish = (date: Date | undefined) => {
    const { time: typed, ...rest } = latest.current;
    onClose({ ...rest, when: date && { date, time: typed || undefined } });
  };
  const finishAsTyped = () => {
    // Leaving the field makes it tell of its text, which lands in `latest` before the next line
    // reads it. The other way round, the last typed words would be lost.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur();
    finish(parseDayText(latest.current.day));
  };
  useLeavingPage(() => true, finishAsTyped);
  const kinds = Object.entries(recurrenceNames()) as [Recurrence, string][];
  return (
    <Popup
      anchor={anchor}
      aria-label={label}
      className="flex w-[300px] flex-col gap-2 p-3 *:shrink-0"
      onClose={finishAsTyped}
      onKeyDown={(event) => {
        // Enter belongs to the input method while it composes a character, and to a button when
        // one has the focus, where it has to press that button. Only Enter in a plain input closes
        // the popup.
        const isForField = event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement);
        if (event.key !== "Enter" || isForField) return;
        event.preventDefault();
        finishAsTyped();
      }}
    >
      <div className="flex gap-2">
        <DateField
          aria-label={translate("Date")}
          value={day}
          onChange={(next) => change({ day: next })}
          after={toDayText(today())}
          mayBeEmpty
          hasPicker={false}
          className="min-w-0 flex-1"
        />
        <TimeField
          className="w-[112px]"
          aria-label={translate("Time")}
          value={time}
          onChange={(next) => change({ time: next })}
        />
      </div>
      <Select
        aria-label={translate("Repeat")}
        className="shrink-0"
        options={kinds.map(([value, name]) => ({ value, label: name }))}
        value={recurrence}
        onChange={(next) => change({ recurrence: next })}
      />
      {recurrence === "Custom" && <RepeatRule rule={rule} onChange={(next) => change({ rule: next })} />}
      <fieldset className="flex flex-wrap gap-1">
        <legend className="mb-1 text-sm zq-clr-content-tertiary">{translate("Remind me")}</legend>
        {reminderTimes().map(({ label: name, minutes }) => {
          const isOn = reminders.includes(minutes);
          // Takes out just the pressed one, so reminders at times that have no button here, such
          // as 30 minutes, are kept.
          const others = reminders.filter((each) => each !== minutes);
          return (
            <Button
              key={minutes}
              size="small"
              aria-pressed={isOn}
              className={isOn ? "zq-clr-background-accent! zq-clr-content-accent!" : ""}
              onClick={() => change({ reminders: isOn ? others : [...others, minutes] })}
            >
              {name}
            </Button>
          );
        })}
      </fieldset>
      <LazyDatePicker key={day.slice(0, 7)} value={parseDayText(day)} today={today()} onChange={finish} />
      <div className="flex gap-2">
        <Button size="small" onClick={() => finish(today())}>
          {translate("Today")}
        </Button>
        <Button size="small" onClick={() => finish(addDays(today(), 1))}>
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
 * A function and not a constant, so that the words are translated when they are needed and not
 * when the module loads. The order of the keys is the order in the list, and the type demands a
 * name for every kind of recurrence.
 */
function recurrenceNames(): Record<Recurrence, string> {
  return {
    None: translate("Does not repeat"),
    Daily: translate("Every day"),
    Weekday: translate("Every weekday"),
    Weekly: translate("Every week"),
    Monthly: translate("Every month"),
    Custom: translate("Custom…"),
  };
}

const reminderTimes = () => [
  { minutes: 0, label: translate("At the time") },
  { minutes: 10, label: translate("10 minutes before") },
  { minutes: 60, label: translate("1 hour before") },
  { minutes: 1440, label: translate("1 day before") },
];
