import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { foldRareSigns } from "#client/runtime/values/remove_diacritics.ts";
import { addDays, startOfDay } from "./calendar_days.ts";
import { withPlainDigits } from "./read_time.ts";

export interface DayReading {
  /** Which day a name without a year stands for. */
  meant: "coming" | "past" | "near";
  today: Date;
  /** In which the user writes dates. */
  format: string;
  /** The day that the field has. */
  shown?: Date;
  /** In a sentence "sun" is no Sunday, and "5/3" may be a score. */
  isInSentence?: boolean;
}

/** The whole text is a day, or nothing is. Names are in English or the language of the interface. */
export function readDay(text: string, reading: DayReading): Date | undefined {
  const typed = plain(text);
  if (!typed || (reading.isInSentence && typed.endsWith("."))) return undefined;
  const own = { ...reading, today: startOfDay(reading.today) };
  const inFigures = dayInFigures(typed, own);
  if (inFigures) return inFigures;
  for (const names of namesInUse()) {
    const day = dayAtDistance(typed, names, own) ?? weekday(typed, names, own) ?? dayOfMonth(typed, names, own);
    if (day) return day;
  }
  return undefined;
}

/** Also by the signs that keyboards have: the platform writes "aujourd’hui". */
const plain = (text: string) => foldRareSigns(withPlainDigits(text).toLowerCase()).replace(/\s+/g, " ").trim();

function dayInFigures(typed: string, reading: DayReading): Date | undefined {
  const [, year, month, day] = /^(\d{4})[./年년-] ?(\d\d?)[./月월-] ?(\d\d?)[.日일]?$/.exec(typed) ?? [];
  if (year) return dateOf(Number(year), Number(month) - 1, Number(day));
  const [, one, other, lastYear] = /^(\d\d?)[./-] ?(\d\d?)(?:[./-] ?(\d{4}|\d\d)?)?$/.exec(typed) ?? [];
  if (!one || (reading.isInSentence && lastYear?.length !== 4)) return undefined;
  // What is above 12 is the day, whatever the order.
  const isDayFirst =
    Number(one) > 12 || (Number(other) <= 12 && writesDayFirst(typed, reading.format, lastYear !== undefined));
  return isDayFirst
    ? dayOfYear(Number(other) - 1, Number(one), lastYear, reading)
    : dayOfYear(Number(one) - 1, Number(other), lastYear, reading);
}

/** Where dates have dots, the day comes first. Else the format says it; one with the month's name leaves it to the region. */
function writesDayFirst(typed: string, format: string, hasYear: boolean): boolean {
  const parts = new Intl.DateTimeFormat(getInterfaceLocale()).formatToParts().map(({ type }) => type);
  // Of a region that writes 2027.3.5., "3.5." is the rest.
  const isRest = !hasYear && parts[0] === "year";
  if (typed.includes(".") && !/^M?M\./.test(format) && !isRest) return true;
  const first = /^(?:d+\W+)?(D?D|M?M)\W+(?:D?D|M?M)(?![Mo])/.exec(format)?.[1];
  if (first) return first.startsWith("D");
  return parts.indexOf("day") < parts.indexOf("month");
}

interface Names {
  /** By days from today. */
  distances: ReadonlyMap<string, number>;
  /** With a number in them: "in 3 days". */
  distance: readonly Intl.RelativeTimeFormat[];
  /** 0 is Sunday. */
  weekdays: ReadonlyMap<string, number>;
  shortWeekdays: ReadonlyMap<string, number>;
  months: ReadonlyMap<string, number>;
}

/** How far a day is from today, in the words that `readDay` reads: "tomorrow", "in 14 days", "in 2 weeks". */
export function distanceInWords(days: number): string[] {
  return namesInUse().flatMap(({ distances, distance }) => {
    const named = [...distances].flatMap(([name, each]) => (each === days ? name : []));
    const counted = distance.flatMap((each) => [
      each.format(days, "day"),
      ...(days % 7 ? [] : [each.format(days / 7, "week")]),
    ]);
    return [...named, ...counted.map(plain)];
  });
}

const namesInUse = () => [...new Set([getInterfaceLocale(), "en"])].map(namesOf);

const namesByLanguage = new Map<string, Names>();

/** To-dos are read at each pause in typing, and names take long to make. */
function namesOf(language: string): Names {
  const known = namesByLanguage.get(language);
  if (known) return known;
  const distance = (["auto", "always"] as const).map((numeric) => new Intl.RelativeTimeFormat(language, { numeric }));
  const [inWords] = distance;
  // Of two days with one name, as in Hindi, the last is meant.
  const inDays = [-2, -1, 2, 1, 0].map((days) => [plain(inWords!.format(days, "day")), days] as const);
  const inWeeks = [-1, 1].map((weeks) => [plain(inWords!.format(weeks, "week")), 7 * weeks] as const);
  const namesBy = (options: Intl.DateTimeFormatOptions, dates: readonly Date[]) => {
    const format = new Intl.DateTimeFormat(language, { ...options, calendar: "gregory" });
    return dates.map((date, index) => {
      const month = options.day && format.formatToParts(date).find(({ type }) => type === "month");
      return [withoutDot(plain(month ? month.value : format.format(date))), index] as const;
    });
  };
  const sundayToSaturday = Array.from({ length: 7 }, (_, index) => new Date(2000, 0, 2 + index));
  const months = Array.from({ length: 12 }, (_, index) => new Date(2000, index));
  // Behind a day, months have another form in many languages.
  const formsOfMonths = (["long", "short"] as const).flatMap((month) => [
    { month },
    { month, day: "numeric" } as const,
  ]);
  const names = {
    distances: new Map([...englishDistances, ...inDays, ...inWeeks]),
    distance,
    weekdays: new Map(
      namesBy({ weekday: "long" }, sundayToSaturday).flatMap(([name, index]) =>
        formsBehindOn(name).map((form) => [form, index] as const),
      ),
    ),
    shortWeekdays: new Map(namesBy({ weekday: "short" }, sundayToSaturday)),
    months: new Map(formsOfMonths.flatMap((form) => namesBy(form, months)).filter(([name]) => !/^\d+$/.test(name))),
  };
  namesByLanguage.set(language, names);
  return names;
}

/** As people say "on Friday" in languages in which the name changes by that. Nothing else is called like the others. */
const formsBehindOn = (name: string) => [
  name,
  `ב${name}`,
  `${name}na`,
  `${name} günü`,
  ...["aę", "au", "ei", "ау", "яю"].flatMap(([from, to]) => (name.endsWith(from!) ? name.slice(0, -1) + to : [])),
];

/** The platform has no names for these. */
const englishDistances = [
  ["day after tomorrow", 2],
  ["the day after tomorrow", 2],
  ["day before yesterday", -2],
  ["the day before yesterday", -2],
] as const;

const withoutDot = (name: string) => name.replace(/\.$/, "");

function dayAtDistance(typed: string, { distances, distance }: Names, { today }: DayReading): Date | undefined {
  const named = distances.get(typed);
  if (named !== undefined) return addDays(today, named);
  const count = Number(/^\D*(\d{1,4})\D*$/.exec(typed)?.[1]);
  for (const [unit, days] of count
    ? ([
        ["day", 1],
        ["week", 7],
      ] as const)
    : []) {
    for (const amount of [count, -count])
      if (distance.some((each) => plain(each.format(amount, unit)) === typed)) return addDays(today, amount * days);
  }
  return undefined;
}

function weekday(typed: string, { weekdays, shortWeekdays }: Names, reading: DayReading): Date | undefined {
  const { isInSentence, meant, today } = reading;
  const [, which, name] = /^(?:(this|next|last) )?(.+)$/.exec(typed) ?? [];
  const wanted = weekdays.get(name!) ?? (isInSentence ? undefined : shortWeekdays.get(withoutDot(name!)));
  if (wanted === undefined) return undefined;
  const start = startOf(reading);
  /** How many days the wanted one is behind a day, from 0 to 6. */
  const daysFrom = (day: Date) => (wanted - day.getDay() + 7) % 7;
  if (which === "next") {
    const monday = addDays(start, 7 - ((start.getDay() + 6) % 7));
    return addDays(monday, daysFrom(monday));
  }
  if (which === "last") return addDays(start, daysFrom(start) - 7);
  if (meant === "past") return addDays(today, daysFrom(addDays(today, 1)) - 6);
  const nearest = addDays(start, daysFrom(addDays(start, -3)) - 3);
  return nearest > today ? nearest : addDays(nearest, 7);
}

/** From where days of that name are counted. */
function startOf({ meant, shown, today }: DayReading): Date {
  return meant === "coming" && shown && shown > today ? shown : today;
}

const DAY_FIRST =
  /^(?:(?:the|den|le|el|il) )?(?<day>\d\d?)(?:(?:st|nd|rd|th|er)(?: of(?= ))?|\.| de(?= )| ב)? ?(?<month>.+?)\.?(?:,? (?:de )?(?<year>\d{4})(?: [гр]\.?)?)?$/;
const MONTH_FIRST = /^(?<month>.+?)\.? ?(?<day>\d\d?)(?:st|nd|rd|th|日|일)?(?:,? (?<year>\d{4}))?$/;

/** "13 march", "friday 13. märz", "13 de marzo de 2027", "March 13th, 2027". */
function dayOfMonth(typed: string, { months, weekdays, shortWeekdays }: Names, reading: DayReading): Date | undefined {
  const [, first, behind] = /^(\S+?)[.,،]? (.+)$/.exec(typed) ?? [];
  const hasWeekday = first !== undefined && (weekdays.has(first) || shortWeekdays.has(first));
  for (const pattern of [DAY_FIRST, MONTH_FIRST]) {
    const { day, month, year } = pattern.exec(hasWeekday ? behind! : typed)?.groups ?? {};
    const wanted = months.get(month ?? "");
    if (wanted !== undefined) return dayOfYear(wanted, Number(day), year, reading);
  }
  return undefined;
}

/** Without a year, it is the one in which somebody means that day. */
function dayOfYear(month: number, day: number, year: string | undefined, reading: DayReading): Date | undefined {
  const { meant, today } = reading;
  if (year) return dateOf(year.length > 2 ? Number(year) : yearOfTwoDigits(Number(year), today), month, day);
  const start = startOf(reading);
  const isPossible = (date: Date) => {
    if (meant === "past") return date <= today;
    // A day that was over less than a month ago is that day.
    return meant === "near" || date > new Date(today.getFullYear(), today.getMonth() - 1, today.getDate());
  };
  // A leap day may be eight years away.
  const days = Array.from({ length: 17 }, (_, index) => dateOf(start.getFullYear() + index - 8, month, day));
  const distance = (date: Date) => Math.abs(date.getTime() - start.getTime());
  return days
    .filter((date) => date !== undefined && isPossible(date))
    .reduce((one, other) => (one && distance(one) <= distance(other!) ? one : other), undefined);
}

/** In lists of people "49" is a year of birth. Nobody plans that far ahead in two digits. */
function yearOfTwoDigits(year: number, today: Date): number {
  return 2000 + year > today.getFullYear() + 10 ? 1900 + year : 2000 + year;
}

/** Nothing for the 31st of April. */
function dateOf(year: number, month: number, day: number): Date | undefined {
  const date = new Date(year, month, day);
  return date.getMonth() === month && date.getDate() === day ? date : undefined;
}
