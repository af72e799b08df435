import { getInterfaceLocale } from "#client/runtime/translate.ts";

/** "9", "9:30", "930", "3 pm", "15h30", and what fields show themselves. After 14:00, "3" is 15:00. */
export function readTime(text: string, after?: string): string | undefined {
  const [, typedHour, typedMinute = "0"] = /^\D*(\d{1,2}?)(?:\D{0,3}(\d\d))?\D*$/.exec(withPlainDigits(text)) ?? [];
  const [hour, minute] = [Number(typedHour), Number(typedMinute)];
  if (!typedHour || hour > 23 || minute > 59) return undefined;
  const half = halfOfDay(text);
  const time = wallTime(half ? (hour % 12) + (half === "afternoon" ? 12 : 0) : hour, minute);
  const later = wallTime(hour + 12, minute);
  // After nine in the evening, "1" is in the night.
  const isLaterMeant = !half && after && time <= after && hour < 12 && later > after;
  return isLaterMeant ? later : time;
}

/** "HH:MM", as notes store it. */
export const wallTime = (hour: number, minute: number) =>
  `${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}`;

export function withPlainDigits(text: string): string {
  if (!/(?!\d)\p{Nd}/u.test(text)) return text;
  const digits = new Intl.NumberFormat(getInterfaceLocale(), { useGrouping: false }).format(9876543210);
  return text.replace(/\p{Nd}/gu, (digit) => (digits.includes(digit) ? String(9 - digits.indexOf(digit)) : digit));
}

/** Nothing where other words stand beside the time. */
export function halfOfDay(text: string): "morning" | "afternoon" | undefined {
  const lettersOf = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{M}]/gu, "");
  const nameAt = (hour: number) => {
    const format = new Intl.DateTimeFormat(getInterfaceLocale(), { hour: "numeric", hour12: true });
    const name = format.formatToParts(new Date(2000, 0, 1, hour)).find(({ type }) => type === "dayPeriod");
    return lettersOf(name?.value ?? "");
  };
  const typed = lettersOf(text);
  if (!typed) return undefined;
  if (["am", "a", nameAt(9)].includes(typed)) return "morning";
  return ["pm", "p", nameAt(15)].includes(typed) ? "afternoon" : undefined;
}
