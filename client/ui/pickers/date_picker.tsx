/*
 * Shows a month as a grid of 42 day buttons. One state, the cursor day, decides which month is on
 * screen and which button has the focus: keys, month buttons and clicks all move it. Only a click
 * on a day, which Enter or Space on the focused button also causes, reports through onChange. The
 * chosen value stays with the caller and comes back as a prop.
 */
import { type KeyboardEvent, type ReactElement, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { addDays, daysBetween, startOfDay } from "#client/model/todos/calendar_days.ts";
import { firstDayOfWeek, getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { IconButton } from "../controls/button.tsx";
import { isTypedSign } from "../focus/key_letter.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { ChevronLeftIcon, ChevronRightIcon } from "../icons/icons.ts";
import { stepInGrid } from "./grid_keys.ts";

export interface DatePickerProps {
  value?: Date;
  /** That of the clock, unless this says otherwise. */
  today?: Date;
  /** With the local midnight of the day. */
  onChange(day: Date): void;
  minDate?: Date;
  maxDate?: Date;
  /** The colour of the dot below a day, for those on which something is. */
  markOf?(day: Date): string | undefined;
}

/** Always six, so that nothing jumps from month to month. */
const WEEKS = 6;

/** A month of a calendar. Arrow keys go through the days, Page Up and Page Down through the months. */
export function DatePicker(props: DatePickerProps): ReactElement {
  const { value, today = new Date(currentTimeMs()), onChange, minDate, maxDate, markOf } = props;
  const weekStartsOn = useReactive(firstDayOfWeek, [], "DatePicker");
  // Pulls a day beyond the limits to the nearest limit and drops the time. Buttons are disabled by
  // the same test: a day that does not come back as itself lies outside. With a minDate of 10
  // March, 15:00, the midnight of 10 March is earlier but still comes back as 10 March, so that
  // day can be chosen.
  const allowed = (day: Date) =>
    startOfDay(minDate && day < minDate ? minDate : maxDate && day > maxDate ? maxDate : day);
  // The day that has the keyboard focus; its month is shown.
  const [cursor, setCursor] = useState(() => allowed(value ?? today));
  // Points at the cursor's button, the only day with tabIndex 0, so that Tab stops once in the
  // grid.
  const cursorButton = useRef<HTMLButtonElement>(null);

  const first = new Date(cursor.getFullYear(), cursor.getMonth(), 1);
  // Days of the former month that fill the first row. For a week from Monday (1) and a first on a
  // Sunday (0), (0 - 1 + 7) % 7 gives 6. Without the added 7 the remainder would be negative.
  const daysBefore = (first.getDay() - weekStartsOn + 7) % 7;
  const days = Array.from({ length: WEEKS * 7 }, (_, i) => addDays(first, i - daysBefore));
  const language = getInterfaceLocale();
  const format = (parts: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(language, parts).format;
  const [wholeDate, weekday] = [format({ dateStyle: "full" }), format({ weekday: "narrow" })];
  const turnMonth = (by: number) => setCursor(allowed(addMonths(cursor, by)));

  const onKeyDown = (event: KeyboardEvent) => {
    // Space is left out because it presses the focused button.
    if (isTypedSign(event) && event.key !== " ") {
      // The browser writes it there.
      const dialog = (event.target as Element).closest("[role=dialog]");
      const field = dialog?.querySelector<HTMLInputElement>("[data-day-field]");
      // The focus moves during keydown and the default is not prevented, so the sign lands in the
      // field. The selection makes it replace what stood there.
      field?.focus();
      field?.select();
      return;
    }
    const step = stepInGrid(event.key, 7);
    const months = { PageUp: -1, PageDown: 1 }[event.key];
    if (!step && !months) return;
    event.preventDefault();
    // Rendered at once, so that the ref already holds the new day's button when it is focused.
    // Otherwise the focus would go to the former one.
    flushSync(() => (step ? setCursor(allowed(addDays(cursor, step))) : turnMonth(months!)));
    cursorButton.current?.focus();
  };

  return (
    <div className="w-full max-w-80 select-none text-ui">
      <div className="flex items-center">
        <span aria-live="polite" className="flex-1 text-start font-semibold">
          {format({ month: "long", year: "numeric" })(cursor)}
        </span>
        <IconButton icon={ChevronLeftIcon} label={translate("Previous month")} onClick={() => turnMonth(-1)} />
        <IconButton icon={ChevronRightIcon} label={translate("Next month")} onClick={() => turnMonth(1)} />
      </div>
      <div className="grid grid-cols-[repeat(7,minmax(2rem,1fr))] gap-0.5 text-center tabular-nums">
        {days.slice(0, 7).map((day) => (
          <span key={day.getDay()} aria-hidden className="py-1 text-xs zq-clr-content-tertiary">
            {weekday(day)}
          </span>
        ))}
        {days.map((day) => {
          const isSame = (other?: Date) => other !== undefined && daysBetween(day, other) === 0;
          const quiet = day.getMonth() === cursor.getMonth() ? "" : "zq-clr-content-tertiary";
          const unchosen = `enabled:hover:zq-clr-background-tertiary ${isSame(today) ? "font-bold zq-clr-content-accent" : quiet}`;
          return (
            <button
              key={day.getTime()}
              ref={isSame(cursor) ? cursorButton : undefined}
              type="button"
              tabIndex={isSame(cursor) ? 0 : -1}
              data-autofocus={isSame(cursor) || undefined}
              aria-label={wholeDate(day)}
              aria-pressed={isSame(value)}
              aria-current={isSame(today) ? "date" : undefined}
              disabled={!isSame(allowed(day))}
              onKeyDown={onKeyDown}
              onClick={({ detail }) => {
                // Another month may have come below the pointer.
                if (detail > 1) return;
                // For a day of a neighbouring month this also turns the page to that month.
                setCursor(day);
                onChange(day);
              }}
              className={`relative h-8 rounded-sm disabled:opacity-40 ${isSame(value) ? "bg-(--content-accent) font-semibold zq-clr-content-on-accent" : unchosen}`}
            >
              {day.getDate()}
              {markOf?.(day) && (
                <span
                  className="absolute inset-x-0 bottom-0.5 mx-auto size-1 rounded-full"
                  style={{ background: markOf(day) }}
                />
              )}
            </button>
          );
        })}
      </div>
    </div>
  );
}

/** A month after 31 January is the end of February. */
function addMonths(day: Date, months: number): Date {
  // Day 0 is the last day of the month before, here of the month aimed at. From 31 January by 1,
  // that is 28 February, and min(0, 31 - 28) = 0 stays there. From 15 January, 15 - 28 = -13 leads
  // back to 15 February.
  const last = new Date(day.getFullYear(), day.getMonth() + months + 1, 0);
  return addDays(last, Math.min(0, day.getDate() - last.getDate()));
}
