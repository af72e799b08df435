/*
 * Checks that `readTime` turns typed times into "HH:MM", or into nothing where the figures are no
 * time. The cases go from plain figures to an earlier time that moves the hour, and then to the
 * words of other languages, for which the interface language is replaced and restored within each
 * test.
 */
import { expect, test, vi } from "vitest";
import * as language from "#client/runtime/translate.ts";
import { formatWallTime } from "./calendar_days.ts";
import { readTime } from "./read_time.ts";

test.each([
  ["9", "09:00"],
  ["930", "09:30"],
  ["15.30", "15:30"],
  ["15h30", "15:30"],
  ["3 p.m.", "15:00"],
  ["12 AM", "00:00"],
  ["12:15 pm", "12:15"],
  ["25", undefined],
  ["9:75", undefined],
  ["soon", undefined],
])("%s is %s", (text, time) => {
  expect(readTime(text)).toBe(time);
});

test.each([
  ["3", "15:00"],
  ["3 am", "03:00"],
  ["14:30", "14:30"],
  ["13", "13:00"],
])("%s after two in the afternoon is %s", (text, time) => {
  // "3" is not after 14:00, so twelve hours are added. "am" rules that out, and 13 has no later
  // half.
  expect(readTime(text, "14:00")).toBe(time);
});

test("one o'clock after nine in the evening is in the night", () => {
  // 13:00 would not be after 21:00 either, so 01:00 stays.
  expect(readTime("1", "21:00")).toBe("01:00");
});

const locales =
  "ar ar-EG cs da de el en es fi fr he hi id it ja ko nb nl pl pt-br ru sv tr uk vi zh-cn zh-HK zh-TW".split(" ");
test.each(locales)("a time as the field shows it is read again in %s", (locale) => {
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue(locale);
  for (const time of ["00:05", "03:00", "09:00", "12:00", "16:00", "21:45"])
    expect(readTime(formatWallTime(time))).toBe(time);
  vi.restoreAllMocks();
});

test.each([
  ["ja", "午後3時", "15:00"],
  ["zh-cn", "下午3点", "15:00"],
  ["ko", "오후 3시", "15:00"],
  ["es", "3 de la tarde", "15:00"],
  ["es", "10 de la noche", "22:00"],
  ["de", "3 Uhr nachmittags", "15:00"],
  ["de", "15:00 am", "15:00"],
  ["da", "kl. 15", "15:00"],
])("in %s, %s is %s", (locale, text, time) => {
  vi.spyOn(language, "getInterfaceLocale").mockReturnValue(locale);
  // Words are compared with the platform's name for the typed hour, so 10 needs "noche" where 3
  // needs "tarde".
  expect(readTime(text)).toBe(time);
  vi.restoreAllMocks();
});
