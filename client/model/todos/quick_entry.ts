import type { RichText } from "#client/records/rich_text.ts";
import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { openLines } from "../lines/needs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { addDays, parseDayText, startOfDay } from "./calendar_days.ts";
import { makeZibATask, type TaskDate, type TaskFields, type TaskPriority } from "./tasks.ts";

/** What the end of a text says about a to-do, and the text without it. */
export interface TodoQuickEntry {
  rest: RichText;
  fields: TaskFields;
}

const PRIORITY = /(?:^|\s)!([1-4])$/;
const TIME = /(?:^|\s)(?:at\s+)?(?:(\d{1,2})(?::(\d\d))?\s?([ap])m|([01]?\d|2[0-3]):([0-5]\d))$/i;
const LEADING_WORD = /(?:^|\s)(by|due|from|on|starting|until)$/i;
const LAST_WORDS = [/(?:^|\s)(\S+ \S+ \S+)$/, /(?:^|\s)(\S+ \S+)$/, /(?:^|\s)(\S+)$/];

/**
 * "Pay the rent tomorrow 5pm !1", "Revise from Monday". Only the end counts: within a sentence a day is part of what it says.
 */
export function findTodoQuickEntry(text: RichText, now = new Date(currentTimeMs())): TodoQuickEntry | undefined {
  const last = text.at(-1);
  if (typeof last !== "string") return undefined;
  const fields: TaskFields = {};
  let rest = last.trimEnd();
  for (let found = takeField(rest, now); found; found = takeField(rest, now)) {
    if (Object.keys(found.fields).some((name) => name in fields)) break;
    Object.assign(fields, found.fields);
    rest = found.rest.replace(/[\s,]+$/, "");
  }
  const before = text.slice(0, -1);
  const left = rest ? [...before, rest] : before;
  return Object.keys(fields).length > 0 && left.length > 0 ? { rest: left, fields } : undefined;
}

/** Makes a to-do of a Zib with the dates that its text ends with, if the user wants that. Answers whether it has any. */
export async function addTaskFromTodoQuickEntry(zib: ZibObject): Promise<boolean> {
  if (!UserDataStore.enableTodoPage.getNonReactive() || zib.value) return false;
  const entry = findTodoQuickEntry(zib.key ?? []);
  if (!entry) return false;
  // Somebody may have written on meanwhile.
  await openLines().rewrite(zib, (line) => ({ ...line, key: findTodoQuickEntry(line.key)?.rest ?? line.key }));
  await makeZibATask(zib, entry.fields);
  return true;
}

interface Taken {
  rest: string;
  fields: TaskFields;
}

function takeField(text: string, now: Date): Taken | undefined {
  const priority = PRIORITY.exec(text);
  if (priority)
    return { rest: text.slice(0, priority.index), fields: { priority: Number(priority[1]) as TaskPriority } };
  // A time stands behind its day or before it. Without a day it may be anything.
  const behind = takeTime(text);
  const day = takeDay(behind?.rest ?? text, now);
  if (!day) return undefined;
  const before = behind ? undefined : takeTime(day.rest);
  const when: TaskDate = { date: day.date, time: (behind ?? before)?.time };
  const rest = before?.rest ?? day.rest;
  const word = LEADING_WORD.exec(rest);
  const isStart = ["from", "starting"].includes(word?.[1].toLowerCase() ?? "");
  return { rest: word ? rest.slice(0, word.index) : rest, fields: isStart ? { startDate: when } : { dueDate: when } };
}

function takeTime(text: string): { rest: string; time: string } | undefined {
  const found = TIME.exec(text);
  if (!found) return undefined;
  const [, hour12, minute12 = "00", half, hour24, minute24] = found;
  if (hour12 && (Number(hour12) < 1 || Number(hour12) > 12 || Number(minute12) > 59)) return undefined;
  const hour = hour12 ? (Number(hour12) % 12) + (half.toLowerCase() === "p" ? 12 : 0) : Number(hour24);
  const time = `${String(hour).padStart(2, "0")}:${hour12 ? minute12 : minute24}`;
  return { rest: text.slice(0, found.index).trimEnd(), time };
}

function takeDay(text: string, now: Date): { rest: string; date: Date } | undefined {
  for (const pattern of LAST_WORDS) {
    const words = pattern.exec(text);
    const date = words && dayCalled(words[1].toLowerCase(), startOfDay(now));
    if (date) return { rest: text.slice(0, words.index).trimEnd(), date };
  }
  return undefined;
}

/** In English or the language of the interface: "tomorrow", "in 3 days", "monday", "3 may", "2027-05-03". */
function dayCalled(name: string, today: Date): Date | undefined {
  const languages = [...new Set([getInterfaceLocale(), "en"])];
  return parseDayText(name) ?? languages.map((language) => dayIn(language, name, today)).find(Boolean);
}

function dayIn(language: string, name: string, today: Date): Date | undefined {
  const isName = (text: string) => text.toLowerCase() === name;
  const distance = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
  const weekday = new Intl.DateTimeFormat(language, { weekday: "long" });
  for (let days = 0; days <= 31; days++) {
    const isWeekday = days >= 1 && days <= 7 && isName(weekday.format(addDays(today, days)));
    const isWeeks = days > 0 && days % 7 === 0 && isName(distance.format(days / 7, "week"));
    if (isWeekday || isWeeks || isName(distance.format(days, "day"))) return addDays(today, days);
  }
  return dayOfMonth(language, name, today);
}

function dayOfMonth(language: string, name: string, today: Date): Date | undefined {
  const [, dayFirst, monthLast, monthFirst, dayLast] =
    /^(?:(\d{1,2})(?:st|nd|rd|th|\.)? (\p{L}+)\.?|(\p{L}+)\.? (\d{1,2})(?:st|nd|rd|th)?)$/u.exec(name) ?? [];
  const monthName = monthLast ?? monthFirst;
  if (!monthName) return undefined;
  const formats = (["long", "short"] as const).map((month) => new Intl.DateTimeFormat(language, { month }));
  const isCalled = (month: number) =>
    formats.some((format) => format.format(new Date(2000, month)).toLowerCase().replace(/\.$/, "") === monthName);
  const month = Array.from({ length: 12 }, (_, index) => index).find(isCalled);
  if (month === undefined) return undefined;
  const inYear = (year: number) => new Date(year, month, Number(dayFirst ?? dayLast));
  const next = inYear(today.getFullYear()) < today ? inYear(today.getFullYear() + 1) : inYear(today.getFullYear());
  return next.getMonth() === month ? next : undefined;
}
