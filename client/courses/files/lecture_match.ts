/*
 * Finds the lecture that a file belongs to, from the surest sign to the weakest: a lecture that
 * already holds it, then a number in its name, then words shared with a title. A week number is
 * turned into the lectures of that calendar week, among which the words choose. Names and titles
 * go through the same plain form, so case and accents don't matter. Nothing is stored or changed
 * here.
 */
import { getWeekStart } from "#client/cards/learning_plan/weeks.ts";
import { addDays, parseDayText } from "#client/model/todos/calendar_days.ts";
import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";

/** What a file's name is compared with. */
export interface MatchedLecture {
  number: number;
  title: string;
  /** "YYYY-MM-DD". */
  day?: string;
  fileIds: readonly string[];
}

const SHORTEST_WORD = 4;
/**
 * Of a title with two long words both must be in the name, as 1/2 is too little; of three, two are
 * enough (0.67).
 */
const ENOUGH_WORDS = 0.6;

/** The lecture that a file belongs to: the one that has it, or by the number or the words of its name. */
export function matchFileToLecture<Lecture extends MatchedLecture>(
  { name, zibId }: { name: string; zibId?: string },
  lectures: readonly Lecture[],
): Lecture | undefined {
  const holder = zibId && lectures.find(({ fileIds }) => fileIds.includes(zibId));
  if (holder) return holder;
  const plain = plainName(name);
  const { isWeek, number } = numberIn(plain) ?? {};
  // Undefined when no lecture has a day, and then the week number serves as a lecture number. An
  // empty list means that the week has no lecture, and then only words count.
  const ofWeek = isWeek ? lecturesOfWeek(number!, lectures) : undefined;
  if (ofWeek?.length) return lectureByWords(plain, ofWeek) ?? ofWeek[0];
  const numbered = number !== undefined && !ofWeek && lectures.find((lecture) => lecture.number === number);
  return numbered || lectureByWords(plain, lectures);
}

function lectureByWords<Lecture extends MatchedLecture>(
  plain: string,
  lectures: readonly Lecture[],
): Lecture | undefined {
  const words = new Set(wordsOf(plain));
  let best: { lecture: Lecture; share: number } | undefined;
  for (const lecture of lectures) {
    const titleWords = wordsOf(plainName(lecture.title)).filter((word) => word.length >= SHORTEST_WORD);
    // A title without long words gives 0/0, which is NaN and fails the comparison below.
    const share = titleWords.filter((word) => words.has(word)).length / titleWords.length;
    // Strictly more, so the earlier lecture wins a tie.
    if (share >= ENOUGH_WORDS && share > (best?.share ?? 0)) best = { lecture, share };
  }
  return best?.lecture;
}

/** Weeks begin on Mondays, and the first one has the first lecture. Nothing where no lecture has a day. */
function lecturesOfWeek<Lecture extends MatchedLecture>(
  week: number,
  lectures: readonly Lecture[],
): Lecture[] | undefined {
  const weekOf = ({ day }: MatchedLecture) => {
    const date = parseDayText(day);
    return date && getWeekStart(date);
  };
  // Sorted by date because the lectures may come in any order; those without a day drop out.
  const first = lectures.flatMap((lecture) => weekOf(lecture) ?? []).sort((one, other) => +one - +other)[0];
  if (!first) return undefined;
  // Week 1 is the first week itself, week 3 begins 14 days later.
  const wanted = addDays(first, 7 * (week - 1)).getTime();
  return lectures.filter((lecture) => weekOf(lecture)?.getTime() === wanted);
}

/** "chem101 lecture 3" is 3, "2026-09-12 notes" and "bio 201 slides" have none. */
function numberIn(plain: string): { number: number; isWeek: boolean } | undefined {
  // No letter may stand before the keyword, so the "l" that ends "cell 3" doesn't count. A number
  // of four digits, such as a year, is refused whole.
  const named = /(?:^|[^a-z])(lecture|lec|week|class|session|l|w)[\s_.#-]*(\d{1,3})(?!\d)/.exec(plain);
  if (named) return { number: Number(named[2]), isWeek: named[1]!.startsWith("w") };
  // "03 introduction" gives 3, but "12-09 notes" gives nothing, since it looks like a date.
  const leading = /^(\d{1,2})(?!\d|[-.]\d)/.exec(plain);
  return leading ? { number: Number(leading[1]), isWeek: false } : undefined;
}

function plainName(name: string): string {
  const withoutExtension = name.replace(/\.[a-z0-9]{2,5}$/i, "");
  return removeDiacritics(withoutExtension.toLowerCase());
}

/**
 * Underscores separate words too: "l12_slides" is "l12" and "slides".
 */
const wordsOf = (text: string) => text.split(/[^\p{L}\p{N}]+/u).filter(Boolean);
