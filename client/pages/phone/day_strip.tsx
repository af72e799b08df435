/*
 * Lets somebody move between daily documents on a phone, by a header with a date picker and by a
 * strip of days that scrolls sideways. The strip reports the month in its middle through
 * onShowMonth, and the header shows a month it is given for a while before it returns to the day
 * on screen. Picker and strip open a day through the same function, which gets or creates its
 * document first.
 */
import { type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import { getOrCreateDailyDocument, today } from "#client/model/daily/daily_documents.ts";
import { addDays, daysBetween, toDayText } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { DatePicker } from "#client/ui/pickers/date_picker.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { openDocument, openToday } from "#client/window/documents/open_document.ts";

/**
 * Together with the days after, this makes a strip of 150 buttons.
 */
const DAYS_BEFORE = 120;
const DAYS_AFTER = 30;
const MONTH_STAYS_MS = 4000;

/** In the middle of the header: the month that somebody scrolls through, and otherwise the way to today. */
export function DayHeader({ day, month }: { day: Date; month?: Date }): ReactElement {
  // True while the scrolled month stands in the header. The button for today is hidden for that
  // time.
  const [isNew, setNew] = useState(false);
  useEffect(() => {
    // Without a scrolled month there is nothing to announce. Otherwise each new month starts the
    // time afresh, and the cleanup stops the earlier timer, which would else end the new month too
    // soon.
    if (!month) return;
    setNew(true);
    const timer = setTimeout(() => setNew(false), MONTH_STAYS_MS);
    return () => clearTimeout(timer);
  }, [month]);
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { month: "long", year: "numeric" });
  return (
    <span className="flex min-w-0 flex-1 items-center justify-center gap-2">
      <PopupWithTrigger
        placement="bottom"
        className="p-2"
        aria-label={translate("Choose a day")}
        renderContent={({ close }) => (
          <DatePicker
            value={day}
            onChange={(date) => {
              close();
              void openDay(date);
            }}
          />
        )}
      >
        <button type="button" className="truncate rounded-sm px-2 py-1 font-semibold text-base">
          {format.format((isNew && month) || day)}
        </button>
      </PopupWithTrigger>
      {!isNew && (
        <button
          type="button"
          className="rounded-full zq-clr-background-secondary px-3 py-1 text-ui"
          onClick={() => void openToday()}
        >
          {translate("Today")}
        </button>
      )}
    </span>
  );
}

interface DayStripProps {
  day: Date;
  onShowMonth(month: Date): void;
}

/** The days around the one on screen, to be pushed with the thumb. */
export function DayStrip({ day, onShowMonth }: DayStripProps): ReactElement {
  const strip = useRef<HTMLDivElement>(null);
  const now = useReactive(today, [], "today");
  const daysAgo = daysBetween(day, now);
  // A day that is far from today has its own surroundings.
  const isFar = daysAgo > DAYS_BEFORE / 2 || daysAgo < -DAYS_AFTER / 2;
  // Up to 60 days back or 15 ahead, the strip keeps to today and does not shift as days are
  // picked. At 61 back or 16 ahead it is built around the shown day, which so has neighbours on
  // both sides.
  const first = addDays(isFar ? day : now, -DAYS_BEFORE);
  // The day it is built around has index 120, and the last one, index 149, lies 29 days after it.
  const days = Array.from({ length: DAYS_BEFORE + DAYS_AFTER }, (_, index) => addDays(first, index));
  const shown = toDayText(day);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another day comes to the middle
  useLayoutEffect(() => {
    // Runs before the browser paints, so the strip is not seen at its start first. It depends on
    // the text of the day, not on the Date object: a new object for the same day does not pull
    // back a strip that somebody is scrolling.
    strip.current?.querySelector("[aria-current]")?.scrollIntoView({ inline: "center", block: "nearest" });
  }, [shown]);
  // A ref, as the last reported month has to outlive renders without causing one.
  const shownMonth = useRef(day.getMonth());
  const onScroll = () => {
    // The size is taken as positive because scrollLeft runs below zero in right-to-left layouts.
    // With 150 days over 7500 pixels, a view of 350 and a scroll of 6000, the middle is 6175 /
    // 7500 * 150 = 123.5, thus index 123.
    const { scrollLeft, clientWidth, scrollWidth } = strip.current!;
    const middle = days[Math.floor(((Math.abs(scrollLeft) + clientWidth / 2) / scrollWidth) * days.length)];
    // Scroll events come in quick succession, so the parent hears of a month only when it changes.
    // Past either end there is no day, and nothing is reported.
    if (!middle || middle.getMonth() === shownMonth.current) return;
    shownMonth.current = middle.getMonth();
    onShowMonth(middle);
  };
  const locale = getInterfaceLocale();
  const [weekday, wholeDate] = [
    new Intl.DateTimeFormat(locale, { weekday: "narrow" }),
    new Intl.DateTimeFormat(locale, { dateStyle: "full" }),
  ];
  return (
    <div
      ref={strip}
      onScroll={onScroll}
      role="toolbar"
      aria-label={translate("Days")}
      className="flex shrink-0 snap-x overflow-x-auto border-b px-1 [scrollbar-width:none]"
    >
      {days.map((each) => {
        const isShown = toDayText(each) === shown;
        // The shown day wins over today when they are the same.
        const look = isShown
          ? "bg-(--content-accent) zq-clr-content-on-accent"
          : daysBetween(each, now) === 0
            ? "font-bold zq-clr-content-accent"
            : "";
        return (
          <button
            key={each.getTime()}
            type="button"
            aria-label={wholeDate.format(each)}
            aria-current={isShown ? "date" : undefined}
            onClick={() => void openDay(each)}
            className="flex w-[calc((100vw-8px)/7)] shrink-0 snap-start flex-col items-center gap-0.5 py-1.5 text-ui"
          >
            <span className="text-xs zq-clr-content-tertiary">{weekday.format(each)}</span>
            <span className={`grid size-8 place-items-center rounded-full tabular-nums ${look}`}>{each.getDate()}</span>
          </button>
        );
      })}
    </div>
  );
}

/**
 * If no document comes back, the screen stays as it is.
 */
async function openDay(day: Date): Promise<void> {
  const zib = await getOrCreateDailyDocument(day);
  if (zib) openDocument(zib);
}
