import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";
import { translate } from "#client/runtime/translate.ts";

dayjs.extend(advancedFormat);

export interface DayHit {
  date: Date;
  /** As people speak of a day that is near: "Tomorrow", "Friday". */
  name: string;
  text: string;
}

const MOST_HITS = 8;

/** The days around today that fit what was typed, the nearest to come first: "tom", "fri", "12 jan". */
export function findDays(query: string, today: Date, format: string): DayHit[] {
  const typed = query.toLowerCase().split(/[\s,.]+/);
  const hits: DayHit[] = [];
  for (const distance of distances) {
    const day = dayjs(today).add(distance, "day");
    const hit = { date: day.toDate(), name: nameOfDay(distance, day), text: day.format(format) };
    const words = `${hit.name} ${hit.text} ${day.format("D dddd MMMM YYYY")}`.toLowerCase().split(/[\s,.]+/);
    if (typed.every((start) => words.some((word) => word.startsWith(start)))) hits.push(hit);
    if (hits.length === MOST_HITS) break;
  }
  return hits;
}

/** In days from today: a year ahead, then half a year back. */
const distances = [
  0,
  1,
  -1,
  ...Array.from({ length: 365 }, (_, i) => i + 2),
  ...Array.from({ length: 180 }, (_, i) => -i - 2),
];

function nameOfDay(distance: number, day: dayjs.Dayjs): string {
  const names: Readonly<Record<number, string>> = { [-1]: "Yesterday", 0: "Today", 1: "Tomorrow" };
  return translate(names[distance] ?? day.format("dddd"));
}
