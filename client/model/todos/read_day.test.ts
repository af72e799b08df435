/*
 * Checks which date `readDay` gives for typed text, with today as Monday, March 9th, 2026 unless a
 * case sets another. `read` fills in the options that a case leaves out and turns the date into
 * text, so `undefined` stands for text that is no day. `speak` replaces the language of the
 * interface until the hook restores it after each test. English names are read beside that
 * language, so they work in every case.
 */
import { afterEach, expect, test, vi } from "vitest";
import * as language from "#client/runtime/translate.ts";
import { parseDayText, toDayText } from "./calendar_days.ts";
import { type DayReading, readDay } from "./read_day.ts";

afterEach(() => void vi.restoreAllMocks());

/**
 * The hour is 15:00 on purpose: days are counted from midnight, so it must not shift a result.
 */
const read = (text: string, options: Partial<DayReading> = {}) => {
  const today = new Date(2026, 2, 9, 15);
  const day = readDay(text, { meant: "coming", today, format: "MMMM Do, YYYY", ...options });
  return day && toDayText(day);
};
const speak = (locale: string) => vi.spyOn(language, "getInterfaceLocale").mockReturnValue(locale);

// A Monday, and the field has a Wednesday.
test.each<[string, string?, string?, string?]>([
  ["tomorrow", "2026-03-10", "2026-03-10", "2026-03-10"],
  ["in 3 days", "2026-03-12", "2026-03-12", "2026-03-12"],
  ["in 1 day", "2026-03-10", "2026-03-10", "2026-03-10"],
  ["3 days ago", "2026-03-06", "2026-03-06", "2026-03-06"],
  ["The  day after tomorrow ", "2026-03-11", "2026-03-11", "2026-03-11"],
  ["next week", "2026-03-16", "2026-03-16", "2026-03-16"],
  ["in 2 weeks", "2026-03-23", "2026-03-23", "2026-03-23"],
  ["friday", "2026-03-13", "2026-03-27", "2026-03-06"],
  ["fri", "2026-03-13", "2026-03-27", "2026-03-06"],
  ["this friday", "2026-03-13", "2026-03-27", "2026-03-06"],
  ["monday", "2026-03-16", "2026-03-23", "2026-03-09"],
  ["next friday", "2026-03-20", "2026-04-03", "2026-03-20"],
  ["next monday", "2026-03-16", "2026-03-30", "2026-03-16"],
  ["last friday", "2026-03-06", "2026-03-20", "2026-03-06"],
  ["25 dec", "2026-12-25", "2026-12-25", "2025-12-25"],
  ["january 5", "2027-01-05", "2027-01-05", "2026-01-05"],
  ["3 march", "2026-03-03", "2026-03-03", "2026-03-03"],
  ["the 3rd of march", "2026-03-03", "2026-03-03", "2026-03-03"],
  ["14. april", "2026-04-14", "2026-04-14", "2025-04-14"],
  ["friday 13 march", "2026-03-13", "2026-03-13", "2025-03-13"],
  ["March 13th, 2026", "2026-03-13", "2026-03-13", "2026-03-13"],
  ["29 feb", "2028-02-29", "2028-02-29", "2024-02-29"],
  ["room 5"],
  ["3 of may"],
  ["31/4"],
  ["march 2027"],
  [""],
])("%s: in an empty field, beside March 25th, and of the past", (text, ...expected) => {
  // Beside the 25th, a weekday is sought from three days before to three days after: "monday" is
  // the 23rd, "friday" the 27th.
  const days = [read(text), read(text, { shown: parseDayText("2026-03-25") }), read(text, { meant: "past" })];
  // A row with the text alone expects three times `undefined`. Mapping the indexes fills these in,
  // since arrays of different lengths are not equal.
  expect(days).toEqual([0, 1, 2].map((index) => expected[index]));
});

test("a day that is over counts for nothing, and one of another year does", () => {
  expect(read("friday", { shown: parseDayText("2026-02-01") })).toBe("2026-03-13");
  // April 14th, 2028 is 106 days from the shown day, that of 2027 is 260.
  expect(read("14 april", { shown: parseDayText("2027-12-30") })).toBe("2028-04-14");
  // "near" lets dates lie in the past: December 25th is 74 days back but 291 ahead. Weekdays still
  // come after today.
  expect(["25 dec", "friday"].map((text) => read(text, { meant: "near" }))).toEqual(["2025-12-25", "2026-03-13"]);
});

// "friday" must be later than today, so from the 13th on it is the 20th. "next friday" counts from
// the Monday after today and stays the 20th all week.
test.each([
  [9, "13 20 16 16"],
  [11, "13 20 16 16"],
  [13, "20 20 16 16"],
  [14, "20 20 16 16"],
  [15, "20 20 16 16"],
])("on March %i, Friday, next Friday, Monday and next Monday are %s", (day, expected) => {
  const days = ["friday", "next friday", "monday", "next monday"].map((text) =>
    read(text, { today: new Date(2026, 2, day) }),
  );
  expect(days).toEqual(expected.split(" ").map((each) => `2026-03-${each}`));
});

// The fourth column is for dots alone, which mean day first unless the format itself starts with
// the month and a dot. A format with the month's name, or with the year in front, leaves slashes
// to the region.
test.each([
  ["DD/MM/YYYY", "en-US", "03-05"],
  ["DD.MM.YYYY", "en-US", "03-05"],
  ["MM/DD/YYYY", "de-DE", "05-03"],
  ["MMMM Do, YYYY", "en-US", "05-03"],
  ["MM.DD.YYYY", "en-US", "05-03", "05-03"],
  ["D MMMM YYYY", "en-GB", "03-05"],
  ["YYYY-MM-DD", "de-DE", "03-05"],
])("figures, where days are written as %s in %s", (format, locale, day, withDots = "03-05") => {
  speak(locale);
  const all = (...texts: string[]) => texts.map((text) => read(text, { format }));
  expect(new Set(all("5/3/2027", "5-3-2027"))).toEqual(new Set([`2027-${day}`]));
  // Both orders stay in 2026: March 5th is over, but by less than a month.
  expect(all("5/3")).toEqual([`2026-${day}`]);
  expect(all("05.03.27", "5.3.", "3.25.2027")).toEqual([`2027-${withDots}`, `2026-${withDots}`, "2027-03-25"]);
  expect(new Set(all("25/3", "3/25"))).toEqual(new Set(["2026-03-25"]));
  expect(new Set(all("2027-03-05", "2027/3/5"))).toEqual(new Set(["2027-03-05"]));
});

test("a year in two digits is no distant one", () => {
  // Two digits reach ten years ahead, here to 2036. 2049 is beyond that and becomes 1949.
  expect(["24.12.49", "1.2.36"].map((text) => read(text))).toEqual(["1949-12-24", "2036-02-01"]);
});

test.each([
  ["de-DE", "Freitag, 14. April, übermorgen, in 3 Tagen, Fr., friday"],
  ["es", "viernes, 14 de abril, pasado mañana, dentro de 3 días, vie, in 4 days"],
  ["ru", "пятница, 14 апреля, послезавтра, через 3 дня, пт, fri"],
  ["ja", "金曜日, 4月14日, 明後日, 3 日後, 金, friday"],
])("in %s: %s", (locale, texts) => {
  speak(locale);
  // In the order of the texts. The short name and the English text at the end both give the 13th,
  // in Spanish as 9 + 4.
  const [friday, inApril, ...days] = ["2026-03-13", "2026-04-14", "2026-03-11", "2026-03-12", "2026-03-13"];
  expect(texts.split(", ").map((text) => read(text))).toEqual([friday, inApril, ...days, friday]);
});

test.each("ar cs da de el es fi fr he hi id it ja ko nb nl pl pt-br ru sv tr uk vi zh-cn".split(" "))(
  "a whole date as it is written in %s",
  (locale) => {
    speak(locale);
    const written = new Intl.DateTimeFormat(locale, { dateStyle: "long" }).format(new Date(2027, 3, 14));
    // The text has its own year, so neither today nor `meant` plays a part.
    expect(read(written)).toBe("2027-04-14");
  },
);

test("where the year comes first, the rest of a date with dots begins with the month", () => {
  speak("ko");
  expect(["3.5.", "2027.3.5."].map((text) => read(text))).toEqual(["2026-03-05", "2027-03-05"]);
});

test("with the signs that keyboards have", () => {
  speak("fr");
  // Typed text and the platform's names pass through the same folding, so either apostrophe finds
  // the name.
  expect(["aujourd'hui", "aujourd’hui", "le 14 avril"].map((text) => read(text))).toEqual([
    "2026-03-09",
    "2026-03-09",
    "2026-04-14",
  ]);
});

test("in a sentence, short names and figures without a year are other things", () => {
  const texts = ["sun", "5/3", "Friday.", "sunday", "5/3/2027", "13 Mar"];
  const days = texts.map((text) => read(text, { isInSentence: true }));
  // "13 Mar" still counts, as only short weekdays are left out. "sunday" is the 15th because the
  // nearest one, the 8th, is over.
  expect(days).toEqual([undefined, undefined, undefined, "2026-03-15", "2027-05-03", "2026-03-13"]);
});
