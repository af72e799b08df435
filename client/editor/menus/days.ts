import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";
import { daysBetween, toDayText } from "#client/model/todos/calendar_days.ts";
import { distanceInWords, readDay } from "#client/model/todos/read_day.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";

dayjs.extend(advancedFormat);

export interface DayHit {
  date: Date;
  /** As people speak of a day that is near: "Tomorrow", "Friday". */
  name: string;
  text: string;
}

const MOST_HITS = 8;

/** First the day that was typed, then those around today that fit as well, the nearest to come first: "tom", "next fri", "12". */
export function findDays(query: string, today: Date, format: string): DayHit[] {
  const typed = query.toLowerCase().split(/[\s,.]+/);
  const meant = readDay(query, { meant: "coming", today, format });
  const meantDistance = meant && daysBetween(today, meant);
  const hits: DayHit[] = [];
  /** Those of which only a phrase begins like this: "th" is Thursday rather than "the day after tomorrow". */
  const others: DayHit[] = [];
  const figures = new Intl.DateTimeFormat(getInterfaceLocale());
  const whole = query.trim().toLowerCase();
  // A number alone is a day of a month.
  const isPhrase = whole !== "" && !/^\d+$/.test(whole);
  for (const distance of new Set([...(meantDistance === undefined ? [] : [meantDistance]), ...distances])) {
    const day = dayjs(today).add(distance, "day");
    const hit = { date: day.toDate(), name: nameOfDay(distance, day), text: day.format(format) };
    const phrases = isPhrase
      ? [figures.format(hit.date), toDayText(hit.date), ...distanceInWords(distance), ...nearestWeekday(distance, day)]
      : [];
    // People mean either of the next two by it.
    const next = distance > 0 && distance <= 14 ? "next" : "";
    const words = `${hit.name} ${hit.text} ${day.format("D dddd MMMM YYYY")} ${next}`.toLowerCase().split(/[\s,.]+/);
    if (distance === meantDistance || typed.every((start) => words.some((word) => word.startsWith(start))))
      hits.push(hit);
    else if (phrases.some((phrase) => phrase.startsWith(whole) || isDistance(phrase, whole))) others.push(hit);
    if (hits.length === MOST_HITS) break;
  }
  return [...hits, ...others].slice(0, MOST_HITS);
}

/** "14 days" are rather those to come than those that are over: "in 14 days" is nearer than "14 days ago". */
const isDistance = (phrase: string, typed: string) => /^\d+ /.test(typed) && phrase.includes(` ${typed}`);

function nearestWeekday(distance: number, day: dayjs.Dayjs): string[] {
  if (distance === 0 || Math.abs(distance) > 7) return [];
  return [`${distance > 0 ? "this" : "last"} ${day.format("dddd").toLowerCase()}`];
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
