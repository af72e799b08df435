import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";

/** "9", "9:30", "930", "3 pm", "15h30", "3 de la tarde", and what fields show themselves. After 14:00, "3" is 15:00. */
export function readTime(text: string, after?: string): string | undefined {
  const { hour, minute } = figuresOf(text) ?? {};
  if (hour === undefined || minute === undefined || hour > 23 || minute > 59) return undefined;
  // "15:00 am Freitag"
  const half = hour > 12 ? undefined : halfOfDay(text);
  const time = wallTime(half ? (hour % 12) + (half === "afternoon" ? 12 : 0) : hour, minute);
  const later = wallTime(hour + 12, minute);
  // After nine in the evening, "1" is in the night.
  const isLaterMeant = !half && after && time <= after && hour < 12 && later > after;
  return isLaterMeant ? later : time;
}

function figuresOf(text: string): { hour: number; minute: number } | undefined {
  const [, hour, minute = "0"] =
    /^\D*(\d{1,2}?)(?:\D{0,3}(\d\d))?\D*$/.exec(withoutWordsForHours(withPlainDigits(text))) ?? [];
  return hour ? { hour: Number(hour), minute: Number(minute) } : undefined;
}

/** "HH:MM", as notes store it. */
export const wallTime = (hour: number, minute: number) =>
  `${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}`;

export function withPlainDigits(text: string): string {
  if (!/(?!\d)\p{Nd}/u.test(text)) return text;
  const digits = new Intl.NumberFormat(getInterfaceLocale(), { useGrouping: false }).format(9876543210);
  return text.replace(/\p{Nd}/gu, (digit) => (digits.includes(digit) ? String(9 - digits.indexOf(digit)) : digit));
}

const WORDS_FOR_HOURS =
  /[時时點点시分분]|(?<!\p{L})(?:uhr|uur|o['’]clock|час(?:а|ов)?|годин[аиі]?|giờ|बजे)(?![\p{L}\p{M}])|(?<=\p{Nd}\s?)(?:h|heures?|horas?)(?!\p{L})/giu;

/** "15 30" for "15 Uhr 30". */
export const withoutWordsForHours = (text: string): string =>
  text.replace(WORDS_FOR_HOURS, " ").replace(/\s+/g, " ").trim();

/**
 * Nothing where other words stand beside the time. In a sentence, "3 дня" are three days and "am 5." is a day, while "3 de la tarde"
 * can only be a time.
 */
export function halfOfDay(text: string, isInSentence = false): "morning" | "afternoon" | undefined {
  const { hour = Number.NaN } = figuresOf(text) ?? {};
  const words = withoutWordsForHours(text);
  const isVague = isInSentence && words === text && !text.includes(":");
  const typed = lettersOf(words);
  if (Number.isNaN(hour) || !typed || (isVague && !/^[^\p{L}–—-]*\p{Nd}/u.test(text))) return undefined;
  const isNameAt = (time: number) =>
    formatsWithHalves.get(getInterfaceLocale()).some((format, index) => {
      const name = format.formatToParts(new Date(2000, 0, 1, time)).find(({ type }) => type === "dayPeriod")?.value;
      return name && lettersOf(name) === typed && !(isVague && index > 0 && !/\s/.test(name));
    });
  if (["am", "a"].includes(typed) || isNameAt(hour % 12)) return "morning";
  return ["pm", "p"].includes(typed) || isNameAt((hour % 12) + 12) ? "afternoon" : undefined;
}

/** "PM", "nachm.", "nachmittags". To-dos are read at each pause in typing, and formats take long to make. */
const formatsWithHalves = new LazyKeyedMap((locale: string) =>
  ([undefined, "short", "long"] as const).map(
    (dayPeriod) => new Intl.DateTimeFormat(locale, { hour: "numeric", hour12: true, dayPeriod }),
  ),
);

const lettersOf = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{M}]/gu, "");
