/*
 * Checks where timed items stand in the column of a day and when a moved event ends. Shares of the
 * day are multiplied by 24, so the expected tops and heights read as hours.
 */
import { expect, test } from "vitest";
import type { CalendarItem } from "./calendar_items.ts";
import { movedEnd, placeTimedItems } from "./day_layout.ts";

const item = (startTime: string, endTime?: string) => ({ startTime, endTime }) as CalendarItem;
const place = (...items: CalendarItem[]) =>
  placeTimedItems(items).map(({ left, width, top, height }) => [top * 24, height * 24, left, width]);

test("events at the same time share the width, those after them have all of it", () => {
  // The third item reuses column 0, free again at 11:00. At 12:00 the group is over, so the last
  // one has the full width.
  expect(place(item("09:00", "11:00"), item("10:00", "12:00"), item("11:00", "12:00"), item("12:00"))).toEqual([
    [9, 2, 0, 0.5],
    [10, 2, 0.5, 0.5],
    [11, 1, 0, 0.5],
    [12, 1, 0, 1],
  ]);
});

test("an event stays within its day, and high enough to be read", () => {
  // 23:50 is pulled up to 23:30 to keep its half hour, and so overlaps the night.
  expect(place(item("09:00", "09:05"), item("21:00", "01:00"), item("23:50"))).toEqual([
    [9, 0.5, 0, 1],
    [21, 3, 0, 0.5],
    [23.5, 0.5, 0.5, 0.5],
  ]);
});

test("a night goes on in the next morning, but for one that ends at midnight", () => {
  const nights = [item("22:00", "06:30"), item("20:00", "00:00"), item("21:00", "23:00"), item("23:00")];
  const placed = placeTimedItems([item("06:00", "07:00")], nights).map(({ left, top, height }) => [
    top * 24,
    height * 24,
    left,
  ]);
  expect(placed).toEqual([
    [0, 6.5, 0],
    [6, 1, 0.5],
  ]);
});

test.each([
  ["09:00", "10:00", "14:00", "15:00"],
  ["22:00", "23:30", "23:00", "00:30"],
  ["21:00", "01:00", "19:00", "23:00"],
  ["09:00", "", "14:00", ""],
])("what lasted from %s to %s and begins at %s ends at %s", (start, end, next, movedTo) => {
  // 22:00 to 23:30 moved to 23:00: 1410 + 1380 - 1320 = 1470 minutes, 30 past midnight.
  expect(movedEnd(start, end, next)).toBe(movedTo);
});
