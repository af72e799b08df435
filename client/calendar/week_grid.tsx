/*
 * Draws a week as seven columns of 24 hours under a sticky row of day names. Items without a start
 * time go into that row, the others are placed in the columns by `placeTimedItems` as fractions of
 * the column. Pixels and time are tied together by one constant, which sets the height of the
 * columns, the hour lines, the first scroll position, the line for the present time and the way
 * back from a press to a time.
 */
import { type MouseEvent, type ReactElement, useEffect, useRef } from "react";
import { addDays, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { useMinute } from "#client/ui/hooks/use_today.ts";
import { CalendarChip } from "./calendar_chip.tsx";
import type { GridProps } from "./calendar_view.tsx";
import { placeTimedItems, timeOfMinutes } from "./day_layout.ts";

/**
 * A whole day is 24 * 44 = 1056 pixels high. Change the scale here only, or presses and lines no
 * longer match the hours.
 */
const HOUR_PX = 44;
/**
 * 0 to 23. The label of 0 is skipped below: labels are centered on their line, so half of it would
 * stick out above the column.
 */
const hours = Array.from({ length: 24 }, (_, hour) => hour);
/** What is in view at first. */
const MORNING = 8;
/**
 * Shared by the row of names and the hours, so that their columns line up. Both sit in the same
 * scroller and move sideways together.
 */
const columns = "grid min-w-72 grid-cols-[3rem_repeat(7,minmax(0,1fr))]";

/** Seven days beside each other, with their hours. */
export function WeekGrid({ days, items, onCreate, onOpen, today }: GridProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  // Runs once after mounting. New days or items leave the scroll position where the user put it.
  useEffect(() => {
    // (8 - 0.5) * 44 = 330 pixels, so the view starts at 7:30 and the label of 8 is not cut by the
    // sticky row.
    scroller.current!.scrollTop = (MORNING - 0.5) * HOUR_PX;
  }, []);
  const language = getInterfaceLocale();
  const weekday = new Intl.DateTimeFormat(language, { weekday: "short" });
  const wholeDay = new Intl.DateTimeFormat(language, { dateStyle: "full" });
  // Only the hour is formatted, so the date given with it below has no meaning.
  const hourName = new Intl.DateTimeFormat(language, { hour: "numeric" });
  // Each column also asks for the day before it. For the first column that finds something only if
  // `items` reaches back one day further than `days`.
  const timedOn = (day: Date) => items.filter((item) => item.day === toDayText(day) && item.startTime);
  return (
    <div
      ref={scroller}
      className="min-h-0 flex-1 overflow-auto border-t [overflow-anchor:none] [scrollbar-gutter:stable]"
    >
      <div className={`${columns} sticky top-0 z-10 border-b zq-clr-background-primary`}>
        <span />
        {days.map((day) => {
          const text = toDayText(day);
          // The counterpart of `timedOn`: an item of this day is either here or in the hours
          // below, never in both.
          const whole = items.filter((item) => item.day === text && !item.startTime);
          return (
            <div key={text} className="flex min-w-0 flex-col gap-0.5 border-s p-1">
              <button
                type="button"
                aria-label={translate("New event on {{day}}", { day: wholeDay.format(day) })}
                className={`rounded-xs text-center text-sm hover:zq-clr-background-secondary ${text === today ? "font-semibold zq-clr-content-accent" : "zq-clr-content-secondary"}`}
                onClick={() => onCreate(text)}
              >
                {weekday.format(day)} {day.getDate()}
              </button>
              {/* However many there are, the hours below stay in view. */}
              {whole.length > 0 && (
                <div className="max-h-32 overflow-y-auto">
                  {whole.map((item) => (
                    <CalendarChip key={item.id} item={item} onOpen={onOpen} className="mb-0.5" />
                  ))}
                </div>
              )}
            </div>
          );
        })}
      </div>
      <div className={columns} style={{ height: 24 * HOUR_PX }}>
        <div className="relative text-end text-xs zq-clr-content-tertiary">
          {hours.slice(1).map((hour) => (
            <span key={hour} className="-translate-y-1/2 absolute end-2" style={{ top: hour * HOUR_PX }}>
              {hourName.format(new Date(2000, 0, 1, hour))}
            </span>
          ))}
        </div>
        {days.map((day) => {
          const text = toDayText(day);
          return (
            // biome-ignore lint/a11y: the name of the day above makes events with the keyboard
            <div
              key={text}
              className="relative border-s"
              style={{
                backgroundImage: `repeating-linear-gradient(var(--border) 0 1px, transparent 1px ${HOUR_PX}px)`,
              }}
              onClick={(event) => onCreate(text, timeAt(event))}
            >
              {text === today && <PresentTime />}
              {placeTimedItems(timedOn(day), timedOn(addDays(day, -1))).map(({ height, item, left, top, width }) => (
                <div
                  key={item.id}
                  className="absolute pe-0.5 pb-px"
                  style={{
                    top: `${100 * top}%`,
                    height: `${100 * height}%`,
                    left: `${100 * left}%`,
                    width: `${100 * width}%`,
                  }}
                >
                  <CalendarChip item={item} onOpen={onOpen} className="h-full [&>span]:h-full" />
                </div>
              ))}
            </div>
          );
        })}
      </div>
    </div>
  );
}

/** The half hour that was pressed. */
function timeAt({ clientY, currentTarget }: MouseEvent<HTMLElement>): string {
  // `currentTarget` is the column even if the press landed on something inside it. Its top moves
  // with scrolling, so the scroll position needs no adding. A press 410 pixels down gives about
  // 559 minutes.
  const minutes = ((clientY - currentTarget.getBoundingClientRect().top) / HOUR_PX) * 60;
  // Rounds down to the half hour: 559 becomes 540, which is 9:00. The limits keep a press on the
  // very edge within the day, as 1056 pixels would give 1440 minutes and is cut to 1410, or 23:30.
  return timeOfMinutes(Math.min(23.5 * 60, Math.max(0, Math.floor(minutes / 30) * 30)));
}

/**
 * A component of its own, so that a render caused by the hook redraws this line and not the whole
 * week.
 */
function PresentTime(): ReactElement {
  useMinute();
  // Read anew in each render, from the app's clock.
  const now = new Date(currentTimeMs());
  // In local time, like the columns: 14:30 gives 14.5 * 44 = 638 pixels.
  const top = (now.getHours() + now.getMinutes() / 60) * HOUR_PX;
  return <div className="absolute inset-x-0 h-0.5" style={{ top, background: "var(--danger)" }} />;
}
