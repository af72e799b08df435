/*
 * Lets somebody choose the days and the time of study reminders. The schedule and the time slide
 * edit the same `selectedStudyReminders` in the onboarding selection, each changing its own part
 * and copying the rest, so a choice made on one is kept by the other. The time is turned on
 * wheels, which are scrolling lists: a scroll becomes an index, the index a value, and the value
 * comes back as a prop that the scroll position has to agree with. The hour is kept in one form
 * and converted only for display.
 */
import { type KeyboardEvent, type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { firstDayOfWeek, getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import type { StudyReminderSchedule } from "#client/settings/study_reminders.ts";
import { NotificationBellIconIcon } from "#client/ui/icons/icons.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { Badge, Paper, Stage } from "../pictures/sketch_parts.tsx";
import { OnboardingSlideText, OnboardingSlideTitle, Picture } from "./slide_parts.tsx";
import { fromClock, hoursOfClock, is24HourClock, toClock } from "./slide_rules.ts";

/**
 * Also the source of the seven day numbers for the editor, in which 0 is Sunday.
 */
export const everyMorning: StudyReminderSchedule = { days: [0, 1, 2, 3, 4, 5, 6], hour: 9, minute: 0 };

export function StudyReminderScheduleSlide(): ReactElement {
  // Until something is chosen, the editor shows nine o'clock with no day selected. This default is
  // only displayed. It enters the selection with the first change.
  const { selectionState, updateSelectionState } = useOnboardingStep();
  return (
    <div className="flex flex-col gap-3">
      <span className="font-semibold text-md zq-clr-content-accent">
        {translate("You're 2x more likely to record with reminders on!")}
      </span>
      <OnboardingSlideTitle text="Set your schedule and we'll remind you to record." />
      <StudyReminderScheduleEditor
        reminders={selectionState.selectedStudyReminders ?? { ...everyMorning, days: [] }}
        onChange={(selectedStudyReminders) => updateSelectionState({ selectedStudyReminders })}
      />
    </div>
  );
}

interface ScheduleEditorProps {
  reminders: StudyReminderSchedule;
  onChange(reminders: StudyReminderSchedule): void;
}

function StudyReminderScheduleEditor({ onChange, reminders }: ScheduleEditorProps): ReactElement {
  const names = new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "long" });
  // Narrow names can repeat, as T does for Tuesday and Thursday in English. That is why the
  // buttons are keyed by number and labelled with the long name.
  const letters = new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "narrow" });
  // Turns only the order on the screen. If the week starts on day 1, the list is 1, 2, 3, 4, 5, 6,
  // 0, and Sunday is still stored as 0.
  const days = everyMorning.days.map((day) => (day + firstDayOfWeek()) % 7);
  return (
    <div className="my-auto flex flex-col gap-8">
      <div className="flex justify-between">
        {days.map((day) => {
          // The first of September 2024 was a Sunday.
          const date = new Date(2024, 8, 1 + day);
          const isOn = reminders.days.includes(day);
          // `filter` makes a new array, so the stored days are not changed in place. The plain
          // `sort` below compares as text, which is right here because each day is a single digit.
          const others = reminders.days.filter((each) => each !== day);
          return (
            <button
              key={day}
              type="button"
              aria-pressed={isOn}
              aria-label={names.format(date)}
              className={`size-11 rounded-full border font-semibold text-md transition-colors ${isOn ? "border-transparent bg-(--content-accent) zq-clr-content-on-accent" : "zq-clr-border-strong"}`}
              onClick={() => onChange({ ...reminders, days: isOn ? others : [...others, day].sort() })}
            >
              {letters.format(date)}
            </button>
          );
        })}
      </div>
      <ReminderTimeWheels {...reminders} onChange={(time) => onChange({ ...reminders, ...time })} />
    </div>
  );
}

export function StudyRemindersSlide(): ReactElement {
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="Get <bold>study reminders?</bold>" />
      <OnboardingSlideText>
        {translate(
          "We'll remind you when your flashcards are due, so a few minutes a day keeps everything in memory. You can turn reminders off anytime in Settings.",
        )}
      </OnboardingSlideText>
      <Picture className="my-auto">
        <Stage hue="purple" className="py-20">
          <Paper className="flex items-center gap-3 p-4 shadow-50">
            <Badge icon={NotificationBellIconIcon} hue="purple" size={44} />
            <span className="flex flex-col">
              <span className="font-semibold text-md">12 flashcards are due</span>
              <span className="text-ui zq-clr-content-secondary">Four minutes, and you are done for today.</span>
            </span>
          </Paper>
          <Paper className="mx-4 h-9 opacity-60" />
          <Paper className="mx-9 -mt-1 h-7 opacity-30" />
        </Stage>
      </Picture>
    </div>
  );
}

export function ReminderTimeSlide(): ReactElement {
  const { selectionState, updateSelectionState } = useOnboardingStep();
  // Unlike the schedule slide, this one has no day buttons, so it falls back to all seven days.
  // Changing the time then stores those days along with it.
  const reminders = selectionState.selectedStudyReminders ?? everyMorning;
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="When shall we <bold>remind you?</bold>" />
      <OnboardingSlideText>{translate("Choose a time at which you can spare a few minutes.")}</OnboardingSlideText>
      <div className="my-auto">
        <ReminderTimeWheels
          {...reminders}
          onChange={(time) => updateSelectionState({ selectedStudyReminders: { ...reminders, ...time } })}
        />
      </div>
    </div>
  );
}

interface TimeWheelsProps {
  hour: number;
  minute: number;
  onChange(time: { hour: number; minute: number }): void;
}

const minutes = Array.from({ length: 60 }, (_, minute) => minute);
const withTwoDigits = (value: number) => String(value).padStart(2, "0");

function ReminderTimeWheels({ hour, minute, onChange }: TimeWheelsProps): ReactElement {
  // Asked once on mounting, so the wheels do not change their form while somebody is turning them.
  const [is24Hour] = useState(() => is24HourClock());
  // `period` is empty on a 24-hour clock, and the third wheel is then left out. Each wheel reports
  // the whole time, with the part that it does not turn passed on unchanged.
  const { period, shown } = toClock(hour, is24Hour);
  return (
    <div className="relative flex items-center justify-center gap-2 text-2xl tabular-nums">
      <div className="absolute inset-x-0 h-11 rounded-md zq-clr-background-tertiary" />
      <Wheel
        label={translate("Hour")}
        values={hoursOfClock(is24Hour)}
        value={shown}
        onChange={(next) => onChange({ hour: fromClock(next, period), minute })}
      />
      <span className="relative">:</span>
      <Wheel
        label={translate("Minute")}
        values={minutes}
        value={minute}
        format={withTwoDigits}
        onChange={(next) => onChange({ hour, minute: next })}
      />
      {period && (
        <Wheel
          label={translate("AM or PM")}
          values={["AM", "PM"] as const}
          value={period}
          onChange={(next) => onChange({ hour: fromClock(shown, next), minute })}
        />
      )}
    </div>
  );
}

interface WheelProps<V> {
  label: string;
  values: readonly V[];
  value: V;
  format?(value: V): string;
  onChange(value: V): void;
}

/**
 * Height of a row in pixels, tied to the classes below: `h-11` is 44 at the usual root size, the
 * wheel is five rows high (220), and its padding is two rows (88). So a `scrollTop` of 9 * 44 =
 * 396 puts the row with index 9 in the middle. Change them together.
 */
const ROW = 44;

/** Turned by a finger, a mouse wheel or the arrow keys. */
function Wheel<V extends string | number>({ format = String, label, onChange, value, values }: WheelProps<V>) {
  const wheel = useRef<HTMLDivElement>(null);
  // A value that is not in the list gives -1, which is raised to the first row.
  const position = Math.max(0, values.indexOf(value));
  // A layout effect, so the wheel is in place before it is painted. At a `scrollTop` of 380 and
  // position 9, 380 / 44 rounds to 9 and nothing is moved, which leaves the snapping to the
  // browser.
  useLayoutEffect(() => {
    const element = wheel.current!;
    // While a finger turns it, it is between two values.
    if (Math.round(element.scrollTop / ROW) !== position) element.scrollTop = position * ROW;
  }, [position]);
  const turnTo = (next: number) => {
    // The first test ends the circle, since setting `scrollTop` fires a scroll event for the
    // position already held. `in` asks whether the index exists, so -1, or 60 among the minutes,
    // is ignored and the wheel does not wrap round.
    if (next !== position && next in values) onChange(values[next]!);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!by) return;
    // Otherwise the browser would scroll the element for the same key press as well.
    event.preventDefault();
    turnTo(position + by);
  };
  // `aria-valuenow` is the index and not the value, because a value can be a word such as AM. What
  // is read out comes from `aria-valuetext`.
  return (
    <div
      ref={wheel}
      role="spinbutton"
      tabIndex={0}
      aria-label={label}
      aria-valuenow={position}
      aria-valuetext={format(value)}
      onKeyDown={onKeyDown}
      onScroll={({ currentTarget }) => turnTo(Math.round(currentTarget.scrollTop / ROW))}
      className="relative h-[220px] w-[72px] snap-y snap-mandatory overflow-y-scroll rounded-md py-[88px] [mask-image:linear-gradient(transparent,black_40%,black_60%,transparent)] [scrollbar-width:none]"
    >
      {values.map((each) => (
        <div
          key={each}
          className={`grid h-11 snap-center place-items-center ${each === value ? "font-semibold" : "zq-clr-content-tertiary"}`}
        >
          {format(each)}
        </div>
      ))}
    </div>
  );
}
