import { startOfLearningDay } from "#client/records/learning_days.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getInterfaceLanguageCode } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { openLines } from "../lines/needs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { startOfDay, toDayText } from "./calendar_days.ts";
import { readDay } from "./read_day.ts";
import { halfOfDay, readTime, withoutWordsForHours, withPlainDigits } from "./read_time.ts";
import { makeZibATask, type TaskDate, type TaskFields, type TaskPriority, taskOfZib } from "./tasks.ts";
import { wordsBeforeDays } from "./words_before_days.ts";

/** What the end of a text says about a to-do, and the text without it. */
export interface TodoQuickEntry {
  rest: RichText;
  fields: TaskFields;
}

const PRIORITY = /(?:^|\s)!([1-4])$/;
/** The last words, the most first: "the day after tomorrow" is another day than "tomorrow". */
const lastWords = (most: number) =>
  Array.from({ length: most }, (_, index) => new RegExp(`(?:^|\\s)(\\S+(?:\\s+\\S+){${most - 1 - index}})$`));
const WORDS_OF_DAY = lastWords(5);
const WORDS_OF_TIME = lastWords(4);

const OCLOCK = /:|uhr|o['’]clock|[時时點点시]|बजे/i;
const HOURS = /^(\d\d?)\s?(h|uur|giờ)\s?(\d\d)?$/i;

const NAMED_DAY =
  /(?:^|\s)(?:ash|black|blue|cyber|easter|fat|giving|good|holy|maundy|palm|shrove|super|whit) \w{3,6}day$/i;
/**
 * Where the name of a day is another word: a morning in German, Dutch and Spanish, a city, the environment in Russian, weeks in Indonesian,
 * chapters in Vietnamese, a market in Turkish.
 */
const OTHER_WORD =
  /\S\s+Morgen$|(?:^|\s)(?:(?:am|deze) morgen|esta mañana|[Ss]anto Domingo|\p{L}+[ая]я среда|(?:akhir|(?<!dalam )\d+|dua|tiga|empat|lima|enam|beberapa) minggu|(?:bài|chiến|chương|câu(?: hỏi)?|lần|người|phần|quyển|tập) thứ \p{L}+|hedef pazar)$/u;

/**
 * "Pay the rent tomorrow 5pm !1", "Revise from Monday". Only the end counts: within a sentence a day is part of what it says.
 */
export function findTodoQuickEntry(text: RichText): TodoQuickEntry | undefined {
  const clock = new Date(currentTimeMs());
  // After midnight, "today" is still the day before, as everywhere.
  const entry = findEntry(text, startOfLearningDay(clock, Tracker.nonreactive(getNextDayStartsAtHour)));
  const { dueDate, startDate } = entry?.fields ?? {};
  const isOver = (when?: TaskDate) => when?.time && new Date(`${toDayText(when.date)}T${when.time}`) < clock;
  // But "today 9am" is the coming morning.
  return isOver(dueDate) || isOver(startDate) ? findEntry(text, clock) : entry;
}

function findEntry(text: RichText, now: Date): TodoQuickEntry | undefined {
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
  const { dueDate, startDate, priority } = entry.fields;
  const present = taskOfZib(zib);
  await makeZibATask(zib, {
    dueDate: withTimeOf(present.dueDate, dueDate),
    startDate: withTimeOf(present.startDate, startDate),
    priority,
  });
  return true;
}

/** What is put off to another day stays at its time, unless another one is typed. */
const withTimeOf = (present: TaskDate | undefined, typed: TaskDate | undefined) =>
  typed && { date: typed.date, time: typed.time ?? present?.time };

const wordLists = () => ["en", getInterfaceLanguageCode()].flatMap((code) => wordsBeforeDays(code) ?? []);

interface Taken {
  rest: string;
  fields: TaskFields;
}

function takeField(text: string, now: Date): Taken | undefined {
  const priority = PRIORITY.exec(text);
  if (priority)
    return { rest: text.slice(0, priority.index), fields: { priority: Number(priority[1]) as TaskPriority } };
  const found = takeMoment(text, now);
  if (!found) return undefined;
  const lists = wordLists();
  const find = (kind: "start" | "due", before: string) =>
    lists.map((list) => list[kind].exec(before)).find((words) => words !== null);
  const start = find("start", found.rest);
  const due = find("due", found.rest);
  // "Turn the heating on today"
  const isOfSentence = /\son$/i.test(found.rest) && /\b(?:today|tomorrow)\b/i.test(text.slice(found.rest.length));
  const before = found.rest.slice(0, isOfSentence ? undefined : (start ?? due)?.index).replace(/[\s,]+$/, "");
  // "At 5pm on Friday", but not "from 5pm on Friday".
  const time = found.when.time ? undefined : takeTime(before);
  const { rest, when } = time?.isNamed
    ? { rest: time.rest, when: { ...found.when, time: time.time } }
    : { rest: before, when: found.when };
  const isInSentence = (word = "") => lists.some(({ others }) => others.test(word));
  // "From Monday until Friday" are two dates; other days in a row, as in "tomorrow or on Friday", belong to the sentence.
  const [between, small] = /\s+(\S+)$/.exec(rest) ?? [""];
  const former = takeMoment(isInSentence(small) ? rest.slice(0, -between.length) : rest, now);
  if (former && !start === !find("start", former.rest)) return undefined;
  if (start) return { rest, fields: { startDate: when } };
  const [word] = /\S+$/.exec(found.rest) ?? [];
  return due || !isInSentence(word) ? { rest, fields: { dueDate: when } } : undefined;
}

/** A time stands behind its day or before it. Without a day it may be anything. */
function takeMoment(text: string, now: Date): { rest: string; when: TaskDate } | undefined {
  const behind = takeTime(text);
  const day = takeDay(behind?.rest ?? text, now);
  if (!day) return undefined;
  // In "Kapitel 3 am Montag" nothing is at three in the morning.
  const beforeDay = getInterfaceLanguageCode() === "de" ? day.rest.replace(/\sam$/i, "") : day.rest;
  const before = behind ? undefined : takeTime(beforeDay);
  return { rest: before?.rest ?? day.rest, when: { date: day.date, time: (behind ?? before)?.time } };
}

interface TakenTime {
  rest: string;
  time: string;
  /** A word like "at" stood before it. */
  isNamed: boolean;
}

function takeTime(text: string): TakenTime | undefined {
  for (const pattern of WORDS_OF_TIME) {
    const [words, typed] = pattern.exec(text) ?? [];
    if (!typed || !/\p{Nd}/u.test(typed)) continue;
    const before = text.slice(0, -words!.length).trimEnd();
    const find = (kind: "time" | "hour") =>
      wordLists()
        .map((list) => list[kind].exec(before))
        .find((found) => found !== null);
    const hourWord = find("hour");
    const word = hourWord ?? find("time");
    const time = isTime(withPlainDigits(typed).replace(/\s+/g, " "), !!word, !!hourWord) ? readTime(typed) : undefined;
    if (!time) continue;
    const rest = before.slice(0, word?.index).trimEnd();
    // "De 14h à 16h" and "9:00 - 10:00" are two, of which none is due.
    const isSecond = word ? !!takeTime(rest) : /\d\D{0,5}(?:[-–—]|\sbis)$/.test(before);
    return isSecond ? undefined : { rest, time, isNamed: !!word };
  }
  return undefined;
}

function isTime(typed: string, isNamed: boolean, isHour: boolean): boolean {
  const figures = withoutWordsForHours(typed);
  // "5p" is a price.
  if (!/^\d\d?(?:[:. ]?\d\d)?$/.test(figures)) return !/\d\s?[ap]$/i.test(typed) && !!halfOfDay(typed, !isNamed);
  // A number alone may be anything.
  if (OCLOCK.test(typed) || figures === typed) return isHour || OCLOCK.test(typed);
  // "2h" is how long something takes, and in English and German "8h", too.
  const [, hour, unit = "", minute] = HOURS.exec(typed) ?? [];
  const isLong = !minute && unit.toLowerCase() === "h" && ["en", "de"].includes(getInterfaceLanguageCode());
  return isNamed || (Number(hour) >= 7 && !isLong);
}

/** A day that is over is what the text is about. */
function takeDay(text: string, now: Date): { rest: string; date: Date } | undefined {
  // Also at the start of a sentence: "Chương thứ hai".
  if (NAMED_DAY.test(text) || OTHER_WORD.test(text.charAt(0).toLowerCase() + text.slice(1))) return undefined;
  const reading = {
    meant: "coming",
    today: now,
    format: Tracker.nonreactive(getDateFormat),
    isInSentence: true,
  } as const;
  for (const pattern of WORDS_OF_DAY) {
    const [words, typed] = pattern.exec(text) ?? [];
    const date = typed && readDay(typed, reading);
    if (date) return date < startOfDay(now) ? undefined : { rest: text.slice(0, -words!.length).trimEnd(), date };
  }
  return undefined;
}
