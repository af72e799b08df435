/*
 * Draws a month as a grid of day cells, each with its number, a few chips and, if some had to be
 * left out, a button with their count. It keeps no state: days, items and the month come in as
 * props, and presses go out through the callbacks. Days are matched to items by their text form,
 * not by Date. A press on a cell creates an event, while the two buttons inside it show the day
 * instead.
 */
import type { ReactElement } from "react";
import { formatWallTime, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { CalendarChip } from "./calendar_chip.tsx";
import type { GridProps } from "./calendar_view.tsx";

/**
 * The most rows a cell has below its number, with the "more" button counted as one.
 */
const MOST_SHOWN = 3;

/**
 * `days` has to start with a full week, as its first seven also name the columns. The grid has six
 * rows, which is 42 days.
 */
interface MonthGridProps extends GridProps {
  /** From 0. Days of others are quiet. */
  month: number;
  onShowDay(day: string): void;
}

/** Six weeks below each other. A day with much on it leads to its week. */
export function MonthGrid({ days, items, month, onCreate, onOpen, onShowDay, today }: MonthGridProps): ReactElement {
  const weekday = new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "short" });
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto border-t">
      <div className="grid grid-cols-7 text-center text-sm zq-clr-content-secondary">
        {days.slice(0, 7).map((day) => (
          <span key={day.getDay()} className="py-1">
            {weekday.format(day)}
          </span>
        ))}
      </div>
      <div className="grid min-h-[480px] flex-1 grid-cols-7 grid-rows-6">
        {days.map((day) => {
          const text = toDayText(day);
          // Keeps the order of `items`, so the first ones there are those that stay visible on a
          // full day.
          const onDay = items.filter((item) => item.day === text);
          // Three items are all shown. With four, two are shown and the button says "2 more", so
          // it never stands for a single item that would have fitted in its place.
          const shown = onDay.length > MOST_SHOWN ? onDay.slice(0, MOST_SHOWN - 1) : onDay;
          // `getMonth` counts from 0 like the prop. Today's accent wins over this color, even in a
          // neighboring month.
          const color = day.getMonth() === month ? "" : "zq-clr-content-tertiary";
          return (
            // biome-ignore lint/a11y: the number of the day leads to its week, where the keyboard makes events
            <div
              key={text}
              className="flex min-w-0 flex-col gap-0.5 overflow-hidden border-s border-t p-1"
              onClick={() => onCreate(text)}
            >
              <button
                type="button"
                className={`self-start rounded-xs px-1 text-sm hover:zq-clr-background-secondary ${text === today ? "font-bold zq-clr-content-accent" : color}`}
                onClick={(event) => {
                  // Without this the press would reach the cell too and create an event there.
                  event.stopPropagation();
                  onShowDay(text);
                }}
              >
                {day.getDate()}
              </button>
              {shown.map((item) => (
                <CalendarChip key={item.id} item={item} onOpen={onOpen}>
                  {item.startTime && (
                    <span className="me-1 zq-clr-content-secondary max-sm:hidden">
                      {formatWallTime(item.startTime)}
                    </span>
                  )}
                  {item.title}
                </CalendarChip>
              ))}
              {shown.length < onDay.length && (
                <button
                  type="button"
                  className="self-start px-1 text-xs zq-clr-content-secondary"
                  onClick={(event) => {
                    // As with the number above, the cell must not take this press for a new event.
                    event.stopPropagation();
                    onShowDay(text);
                  }}
                >
                  {translate("{{count, number}} more", { count: onDay.length - shown.length })}
                </button>
              )}
            </div>
          );
        })}
      </div>
    </div>
  );
}
