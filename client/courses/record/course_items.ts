import { calendarEventInfoOf, nextDayOfEvent } from "#client/model/daily/calendar_events.ts";
import { daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { taskOfZib } from "#client/model/todos/tasks.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { MasteryLevelKind } from "#client/records/card_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

const { AIPracticeExam, AudioRecording, Deck, HandwrittenDocument, Lecture, Sources, Todo, UploadedFile } =
  BuiltInPowerupCode;

export interface CourseLecture {
  /** In the order of their days. */
  number: number;
  title: string;
  /** "YYYY-MM-DD", as the lecture is held: the same day wherever it is read. */
  day?: string;
  zib: ZibObject;
  fileIds: readonly string[];
  files: readonly ZibObject[];
}

export type DeadlineKind = "event" | "exam" | "lecture" | "task";

export interface Deadline {
  id: string;
  day: string;
  /** "HH:mm". */
  time?: string;
  kind: DeadlineKind;
  title: string;
  zib: ZibObject;
}

export interface CourseItems {
  lectures: readonly CourseLecture[];
  /** Dated ones of all kinds, the earliest first. */
  deadlines: readonly Deadline[];
  exams: readonly Deadline[];
  /** What can be studied and is in no lecture. */
  otherFiles: readonly ZibObject[];
}

/** Reactive. What is still being loaded is missing at first. */
export const courseItemsOf = (course: ZibObject): CourseItems => itemsOf(course, course.childrenZibAsyncReactive());

/** Only the files themselves may still be missing. */
export const loadCourseItems = async (course: ZibObject): Promise<CourseItems> =>
  itemsOf(course, await course.childrenZibAsync());

function itemsOf(course: ZibObject, children: readonly ZibObject[]): CourseItems {
  const lectures = lecturesOf(course, children);
  const inLectures = new Set(lectures.flatMap(({ fileIds }) => fileIds));
  const exams = children.flatMap((zib) => examOf(zib) ?? []);
  const ownExam = examOf(course);
  const tasks = children.flatMap((zib) => taskDeadlineOf(zib) ?? []);
  const events = children.flatMap((zib) => eventOf(zib) ?? []);
  const allExams = [...(ownExam ? [ownExam] : []), ...exams].sort(byDay);
  return {
    lectures,
    exams: allExams,
    deadlines: [...allExams, ...tasks, ...events].sort(byDay),
    otherFiles: children.filter(
      (zib) => isLearningFile(zib) && !inLectures.has(zib._id) && !isEmptyBeside(zib, children),
    ),
  };
}

export const byDay = (one: Pick<Deadline, "day" | "time">, other: Pick<Deadline, "day" | "time">): number =>
  `${one.day} ${one.time ?? ""}`.localeCompare(`${other.day} ${other.time ?? ""}`);

/** Courses are folders of this kind. */
export const isCourse = (zib: ZibObject): boolean => zib.hasPowerup(BuiltInPowerupCode.Class);

function lecturesOf(course: ZibObject, children: readonly ZibObject[]): CourseLecture[] {
  const found = children.filter((zib) => zib.hasPowerup(Lecture)).map((zib) => ({ zib, day: dayOfLecture(zib) }));
  found.sort((one, other) => (one.day ?? "9999").localeCompare(other.day ?? "9999"));
  return found.map(({ zib, day }, index) => {
    const fileIds = zib.getPowerupPropertyReferencedZibIds(Lecture, PowerupSlotCodes.Lecture.Materials);
    const files = getZibCollection(course.owner).findManyAsyncReactive(fileIds);
    return { number: index + 1, title: titleOrUntitled(zib), day, zib, fileIds: [...fileIds], files };
  });
}

/** The event has the day as it was said. The lecture's own date is a moment, which is another day elsewhere. */
export function dayOfLecture(zib: ZibObject): string | undefined {
  const day = parseDayText(calendarEventInfoOf(zib)?.startDate);
  if (day) return toDayText(day);
  const moment = new Date(zib.getPowerupProperty(Lecture, PowerupSlotCodes.Lecture.Date) ?? "");
  return Number.isNaN(moment.getTime()) ? undefined : toDayText(moment);
}

function examOf(zib: ZibObject): Deadline | undefined {
  const date = zib.getExamDate();
  return (
    date && { id: zib._id, day: toDayText(date), kind: "exam", title: zib.getExamName() || titleOrUntitled(zib), zib }
  );
}

/** One that is done is none any more. */
function taskDeadlineOf(zib: ZibObject): Deadline | undefined {
  const due = zib.hasPowerup(Todo) && zib.getTodoStatus() !== "Finished" ? taskOfZib(zib).dueDate : undefined;
  return (
    due && { id: zib._id, day: toDayText(due.date), time: due.time, kind: "task", title: titleOrUntitled(zib), zib }
  );
}

/** Lectures, and others such as a learning session that is planned. A repeated one stands on the next of its days. */
function eventOf(zib: ZibObject): Deadline | undefined {
  const kind = zib.hasPowerup(Lecture) ? "lecture" : "event";
  const { startDate, startTime: time } = calendarEventInfoOf(zib) ?? {};
  const ownDay = kind === "lecture" ? dayOfLecture(zib) : undefined;
  const day = parseDayText(startDate) ? nextDayOfEvent(zib, toDayText(new Date(currentTimeMs()))) : ownDay;
  return day ? { id: zib._id, day, time, kind, title: titleOrUntitled(zib), zib } : undefined;
}

const isLearningFile = (zib: ZibObject) =>
  zib.hasPowerup(UploadedFile) ||
  zib.hasPowerup(AudioRecording) ||
  zib.hasPowerup(HandwrittenDocument) ||
  (zib.isTaggedAsDocument() &&
    ![Lecture, AIPracticeExam].some((code) => zib.hasPowerup(code)) &&
    !isDeckOfDocuments(zib));

/** Notes beside a recording in which nobody has written yet. */
function isEmptyBeside(zib: ZibObject, children: readonly ZibObject[]): boolean {
  if (!zib.isTextEmpty() || zib.childrenZibNumberIds().length > 0) return false;
  const sourceIds = zib.getPowerupPropertyReferencedZibIds(Sources, PowerupSlotCodes.Sources.Sources);
  return children.some((other) => other.hasPowerup(AudioRecording) && sourceIds.includes(other._id));
}

/** Reactive. Quizzes that lie in the course, at any depth. They are no files to learn from. */
export function practiceExamsOf(course: ZibObject): ZibObject[] {
  const ids = getTinyGraph(course.owner).getZibIdsTaggedWithPowerupAsyncReactive(AIPracticeExam);
  return getZibCollection(course.owner)
    .findManyAsyncReactive(ids)
    .filter(
      (zib) =>
        zib.getAncestorsAsyncReactive().some(({ _id }) => _id === course._id) &&
        !zib.getHasAncestorWithPrivatePowerup(),
    );
}

/** An exam on some documents stays as a deck of them when it is over. There is nothing to read in it. */
const isDeckOfDocuments = (zib: ZibObject) =>
  zib.isExamCollectionOfDocuments() ||
  (zib.hasPowerup(Deck) && zib.getSourcesRichText().length > 0 && zib.childrenZibNumberIds().length === 0);

/** Reactive. What was chosen for an exam decides; any other asks about all that was held before it. */
export function isOnExam({ day, zib }: Pick<CourseLecture, "day" | "zib">, exam: Deadline): boolean {
  if (exam.zib.isExamCollectionOfDocuments()) {
    return exam.zib.getPowerupPropertyReferencedZibIds(Sources, PowerupSlotCodes.Sources.Sources).includes(zib._id);
  }
  return day !== undefined && exam.day >= day;
}

export const daysUntil = (day: string, today: string): number => daysBetween(parseDayText(today)!, parseDayText(day)!);

/** How many of its cards have been practised, in percent. Nothing for a file without cards. */
export function learntShareOf(file: ZibObject): number | undefined {
  const counts = file.deckMasteryLevelCounts();
  const all = Object.values(counts).reduce((sum, count) => sum + count, 0);
  const untouched = (counts[MasteryLevelKind.New] ?? 0) + (counts[MasteryLevelKind.NotYetLearned] ?? 0);
  return all === 0 ? undefined : Math.round((100 * (all - untouched)) / all);
}
