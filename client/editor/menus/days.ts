import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";

dayjs.extend(advancedFormat);

export interface DayHit {
  date: Date;
  /** As people speak of a day that is near: "Tomorrow", "Friday". */
  name: string;
  text: string;
}

const MOST_HITS = 8;

/** The days around today that fit what was typed, the nearest to come first: "tom", "next fri", "in 3 days", "12 jan", "12/31". */
export function findDays(query: string, today: Date, format: string): DayHit[] {
  const typed = query.toLowerCase().split(/[\s,.]+/);
  const hits: DayHit[] = [];
  const formats = [
    new Intl.DateTimeFormat(getInterfaceLocale()),
    new Intl.RelativeTimeFormat(getInterfaceLocale()),
  ] as const;
  const whole = query.trim().toLowerCase();
  // A number alone is a day of a month.
  const isPhrase = whole !== "" && !/^\d+$/.test(whole);
  for (const distance of distances) {
    const day = dayjs(today).add(distance, "day");
    const hit = { date: day.toDate(), name: nameOfDay(distance, day), text: day.format(format) };
    const phrases = isPhrase ? [formats[0].format(hit.date), formats[1].format(distance, "day")] : [];
    // People mean either of the next two by it.
    const next = distance > 0 && distance <= 14 ? "next" : "";
    const words = `${hit.name} ${hit.text} ${day.format("D dddd MMMM YYYY")} ${next}`.toLowerCase().split(/[\s,.]+/);
    const isMeant = phrases.some((phrase) => phrase.toLowerCase().startsWith(whole));
    if (isMeant || typed.every((start) => words.some((word) => word.startsWith(start)))) hits.push(hit);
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
