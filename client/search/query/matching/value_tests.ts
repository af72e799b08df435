import dayjs from "dayjs";
import { addDays, parseDayText, startOfDay, toDayText } from "#client/model/todos/calendar_days.ts";
import {
  type DateCondition,
  DateMatcherType,
  NumberMatcherType,
  type RelativeDateModifier,
  type RelativeDatePeriod,
  RelativeDateWord,
  TextMatcherType,
} from "#client/records/search_query.ts";
import { firstDayOfWeek } from "#client/runtime/translate.ts";
import { numberSigns } from "#client/runtime/values/number_signs.ts";
import { inSmallLetters } from "#client/runtime/values/texts.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

/**
 * Whether a text, number or day is as a condition wants it. A condition that its author hasn't finished holds for
 * everything.
 */

interface ValueCondition<Matcher> {
  text?: string;
  matcherType?: Matcher;
}

/** `isExactly`: the text is this string and holds no element. */
export function textMatches(
  { text: wanted = "", matcherType = TextMatcherType.Contains }: ValueCondition<TextMatcherType>,
  text: string,
  isExactly: (wanted: string) => boolean = (exact) => text.trim() === exact,
): boolean {
  if (matcherType === TextMatcherType.IsEmpty) return text.trim() === "";
  if (matcherType === TextMatcherType.IsNotEmpty) return text.trim() !== "";
  if (wanted.trim() === "") return true;
  // Phones put a blank behind each word.
  const exact = wanted.trim();
  const [sought, given] = [inSmallLetters(exact), inSmallLetters(text.trim())];
  switch (matcherType) {
    case TextMatcherType.Is:
      return isExactly(exact);
    case TextMatcherType.IsNot:
      return !isExactly(exact);
    case TextMatcherType.StartsWith:
      return given.startsWith(sought);
    case TextMatcherType.EndsWith:
      return given.endsWith(sought);
    case TextMatcherType.DoesNotContain:
      return !given.includes(sought);
    default:
      return given.includes(sought);
  }
}

/** "R$ 5", "CHF 5", "kr 5". Other words before a number say that it is a name, as in "Room 5". */
const currencyInLetters = /^\s*(?:\p{Lu}{1,3}(?=\$)|(?:[A-Z]{3}|kr|Fr|Rs)\.?(?=\s*-?\d))/u;

/** The number at the beginning of a text, also for sorting: "1,200 km" is 1200, "€ 12 500" 12500, and "3,5" three and a half. */
export function numberInText(text: string): number | undefined {
  const plain = text
    .replace(/[\uff01-\uff5e]/g, (wide) => wide.normalize("NFKC"))
    .replace(/\p{Zs}/gu, " ")
    .replace(/[−–]/g, "-")
    .replace(currencyInLetters, "")
    // Bookkeepers write "(45.50)" for "-45.50".
    .replace(/^[^\p{L}\p{N}-]*\((?=[^\p{L}\p{N}-]*\d[\d.,' ’]*\)[^\p{L}\p{N}]*$)/u, "-")
    .replace(/^[^\p{L}\p{N}.,-]*(-?)[^\p{L}\p{N}.,-]*/u, "$1")
    .replace(/^-?\d{1,3}(?:[ '’]\d{3})+(?!\d)/, (groups) => groups.replace(/[ '’]/g, ""));
  const number = Number.parseFloat(plain.replace(/[\d.,]*\d/, withDecimalPoint));
  return Number.isNaN(number) ? undefined : number;
}

/** Of codes only these: three capital letters may also be a subject, as in "BIO 101", or a standard. */
const unitOfAmount =
  /^(?:%|\p{Lu}{0,3}\p{Sc}|AED|ARS|AUD|BRL|CAD|CHF|CLP|CNY|COP|CZK|DKK|EGP|EUR|GBP|HKD|HUF|IDR|ILS|INR|JPY|KRW|MXN|MYR|NOK|NZD|PLN|RON|RUB|SAR|SEK|SGD|THB|TRY|TWD|UAH|USD|VND|ZAR)?$/u;
const LONGEST_AMOUNT = 50;
const withThousands = /^[1-9]\d{0,2}([.,'’\s])\d{3}(?:\1\d{3})*(?:(?!\1)[.,]\d+)?$/u;

/**
 * The number of a text that is nothing but an amount, such as "-45,00", "1.234,56 €" or "12 %". Plain digits are none: "3,16" may as well
 * be a section behind "3,2".
 */
export function amountInText(text: string): number | undefined {
  if (text.length > LONGEST_AMOUNT) return undefined;
  const [, before = "", digits = "", behind = ""] = /^(\D*)(\d.*?)(\D*)$/u.exec(text.trim()) ?? [];
  const units = [before.replace(/[-−–+\s]/gu, ""), behind.trim()];
  const isSeparated = withThousands.test(digits);
  const isNumber = isSeparated || /^\d+(?:[.,]\d+)?$/.test(digits);
  if (!isNumber || !units.every((unit) => unitOfAmount.test(unit))) return undefined;
  if (units.join("") !== "" || /[-−–]/.test(before)) return numberInText(text);
  // "+49 151 234 567" is somebody's telephone.
  if (before.includes("+")) return /\s/u.test(digits) ? undefined : numberInText(text);
  // "3,162" may have thousands or decimals.
  const isUnclear = /^\d+[.,]\d+$/.test(digits) && !digits.includes(numberSigns().thousands ?? "");
  return isSeparated && !isUnclear ? numberInText(text) : undefined;
}

/** The last sign of a number with both is the decimal one. A comma alone is, unless it stands where thousands are separated. */
function withDecimalPoint(digits: string): string {
  const [, ...groups] = /^[1-9]\d{0,2}(?:\.\d{3})+$/.test(digits) ? digits.split(".") : [];
  if (groups.length > 1 || (groups.length === 1 && numberSigns().thousands === ".")) return digits.replaceAll(".", "");
  const comma = digits.lastIndexOf(",");
  const isDecimal = digits.includes(".")
    ? comma > digits.lastIndexOf(".")
    : comma === digits.indexOf(",") && !/^[1-9]\d{0,2},\d{3}$/.test(digits);
  return isDecimal ? digits.replace(/[.,]/g, (_, at) => (at === comma ? "." : "")) : digits.replaceAll(",", "");
}

/** A text without a number counts as 0. */
export function numberMatches(
  { text: wanted = "", matcherType = NumberMatcherType.Is }: ValueCondition<NumberMatcherType>,
  text: string,
): boolean {
  if (matcherType === NumberMatcherType.IsEmpty) return text.trim() === "";
  if (matcherType === NumberMatcherType.IsNotEmpty) return text.trim() !== "";
  const bound = numberInText(wanted);
  if (bound === undefined) return true;
  const number = numberInText(text) ?? 0;
  switch (matcherType) {
    case NumberMatcherType.GreaterThan:
      return number > bound;
    case NumberMatcherType.GreaterThanOrEquals:
      return number >= bound;
    case NumberMatcherType.LessThan:
      return number < bound;
    case NumberMatcherType.LessThanOrEquals:
      return number <= bound;
    case NumberMatcherType.IsNot:
      return number !== bound;
    default:
      return number === bound;
  }
}

/** `day` is a text such as "2026-03-09", which compares as the day does. */
export function dayMatches(condition: DateCondition, day: string | undefined, today = calendarDay): boolean {
  const { matcherType = DateMatcherType.Is } = condition;
  if (matcherType === DateMatcherType.IsEmpty) return day === undefined;
  if (matcherType === DateMatcherType.IsNotEmpty) return day !== undefined;
  const range = wantedDays(condition, matcherType, today);
  return !range || (day !== undefined && day >= range.first && day <= range.last);
}

/** A day for which the condition holds. Nothing when it asks for none. */
export function dayThatMatches(condition: DateCondition, today: Today): Date | undefined {
  if (condition.matcherType === DateMatcherType.IsEmpty) return undefined;
  const range = wantedDays(condition, condition.matcherType ?? DateMatcherType.Is, today);
  if (!range) return today();
  const isPast = condition.relativeDateModifier === "past" || range.first === EARLIEST;
  const day = parseDayText(isPast ? range.last : range.first);
  const isBetween = condition.matcherType === DateMatcherType.IsBetween && range.first < range.last;
  return day && isBetween ? addDays(day, 1) : day;
}

interface DayRange {
  first: string;
  last: string;
}

const EARLIEST = "";
const LATEST = "~";

/** The page of a day is today's until the hour at which the user's days begin. For moments it is the calendar that counts. */
type Today = () => Date;
const calendarDay: Today = () => startOfDay(new Date(currentTimeMs()));

function wantedDays(condition: DateCondition, matcherType: DateMatcherType, today: Today): DayRange | undefined {
  if (matcherType === DateMatcherType.IsRelativeToToday) {
    const { relativeDateModifier: modifier, relativeDatePeriod: period, relativePeriodOffset: offset } = condition;
    if (!modifier || !period || (modifier !== "this" && offset === undefined)) return undefined;
    return relativeDateRange(today(), modifier, offset, period);
  }
  const first = dayIn(condition.dateRelativeMatcher ?? condition.date, today);
  if (!first) return undefined;
  const day = toDayText(first);
  switch (matcherType) {
    case DateMatcherType.IsAfter:
      return { first: toDayText(addDays(first, 1)), last: LATEST };
    case DateMatcherType.IsBefore:
      return { first: EARLIEST, last: toDayText(addDays(first, -1)) };
    case DateMatcherType.IsOnOrAfter:
      return { first: day, last: LATEST };
    case DateMatcherType.IsOnOrBefore:
      return { first: EARLIEST, last: day };
    case DateMatcherType.IsBetween: {
      const last = dayIn(condition.optionalDateRelativeMatcher ?? condition.optionalDate, today);
      return last && { first: day, last: toDayText(last) };
    }
    default:
      return { first: day, last: day };
  }
}

/** Dates that people type by hand may be written in other ways, as far as the platform reads them. */
function dayIn(text: string | undefined, today: Today): Date | undefined {
  if (!text) return undefined;
  const day = relativeDateWordToDate(text, today) ?? parseDayText(text) ?? new Date(text);
  return Number.isNaN(day.getTime()) ? undefined : startOfDay(day);
}

function relativeDateWordToDate(word: string, today: Today): Date | undefined {
  const months = (count: number) => dayjs(today()).add(count, "month").toDate();
  switch (word.toLowerCase()) {
    case RelativeDateWord.Today:
      return today();
    case RelativeDateWord.Yesterday:
      return addDays(today(), -1);
    case RelativeDateWord.Tomorrow:
      return addDays(today(), 1);
    case RelativeDateWord.OneWeekAgo:
      return addDays(today(), -7);
    case RelativeDateWord.OneWeekFromNow:
      return addDays(today(), 7);
    case RelativeDateWord.OneMonthAgo:
      return months(-1);
    case RelativeDateWord.OneMonthFromNow:
      return months(1);
    default:
      return undefined;
  }
}

/** "This week" is the whole week; "past 7 days" ends and "next 7 days" begins today. */
function relativeDateRange(
  today: Date,
  modifier: RelativeDateModifier,
  offset = 1,
  period: RelativeDatePeriod = "day",
): DayRange {
  const now = dayjs(today);
  const range = (first: dayjs.Dayjs, last: dayjs.Dayjs) => ({
    first: toDayText(first.toDate()),
    last: toDayText(last.toDate()),
  });
  if (modifier === "past") return range(now.subtract(offset, period), now);
  if (modifier === "next") return range(now, now.add(offset, period));
  if (period !== "week") return range(now.startOf(period), now.endOf(period));
  // The library knows only its own weeks.
  const first = now.subtract((now.day() - firstDayOfWeek() + 7) % 7, "day");
  return range(first, first.add(6, "day"));
}
