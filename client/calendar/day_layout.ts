import type { CalendarItem } from "./calendar_items.ts";

/** Where an event stands in the column of its day. Shares of the day's height and width, from 0 to 1. */
export interface PlacedItem {
  item: CalendarItem;
  top: number;
  height: number;
  left: number;
  width: number;
}

const MINUTES_A_DAY = 24 * 60;
/** Of an event that has no end, or ends too soon to be read. */
const SHORTEST = 30;
const USUAL = 60;

/** Events that are at the same time stand side by side. What has begun on the day before stands there until it ends. */
export function placeTimedItems(items: readonly CalendarItem[], dayBefore: readonly CalendarItem[] = []): PlacedItem[] {
  const spans = [
    ...dayBefore.filter(isOnNextDay).map((item) => ({ item, ...restOf(item) })),
    ...items.map((item) => ({ item, ...spanOf(item) })),
  ].sort((one, other) => one.start - other.start || other.end - one.end);
  const placed: PlacedItem[] = [];
  let group: { span: (typeof spans)[number]; column: number }[] = [];
  let groupEnd = 0;
  const closeGroup = () => {
    const columns = Math.max(0, ...group.map(({ column }) => column)) + 1;
    for (const { span, column } of group) {
      const [top, height] = [span.start / MINUTES_A_DAY, (span.end - span.start) / MINUTES_A_DAY];
      placed.push({ item: span.item, top, height, left: column / columns, width: 1 / columns });
    }
    group = [];
  };
  for (const span of spans) {
    if (span.start >= groupEnd) closeGroup();
    const taken = new Set(group.filter((other) => other.span.end > span.start).map(({ column }) => column));
    let column = 0;
    while (taken.has(column)) column++;
    group.push({ span, column });
    groupEnd = Math.max(groupEnd, span.end);
  }
  closeGroup();
  return placed;
}

interface Span {
  start: number;
  end: number;
}

const isOverNight = ({ endTime, startTime }: CalendarItem) => !!endTime && endTime < startTime!;
const isOnNextDay = (item: CalendarItem) => isOverNight(item) && item.endTime !== "00:00";

const restOf = ({ endTime }: CalendarItem): Span => ({ start: 0, end: Math.max(minutesOf(endTime!), SHORTEST) });

function spanOf(item: CalendarItem): Span {
  const { endTime, startTime } = item;
  const start = Math.min(minutesOf(startTime!), MINUTES_A_DAY - SHORTEST);
  const end = isOverNight(item) ? MINUTES_A_DAY : endTime ? minutesOf(endTime) : start + USUAL;
  return { start, end: Math.min(MINUTES_A_DAY, Math.max(end, start + SHORTEST)) };
}

export function minutesOf(time: string): number {
  const [hours = 0, minutes = 0] = time.split(":").map(Number);
  return 60 * hours + minutes;
}

export function timeOfMinutes(minutes: number): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`;
}

/** The end of an event that is to begin at another time: it takes as long as before. */
export function movedEnd(startTime: string, endTime: string, nextStart: string): string {
  if (!startTime || !endTime || !nextStart) return "";
  const end = minutesOf(endTime) + minutesOf(nextStart) - minutesOf(startTime);
  return timeOfMinutes((end + MINUTES_A_DAY) % MINUTES_A_DAY);
}
