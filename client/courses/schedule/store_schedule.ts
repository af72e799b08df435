import { followExam, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { calendarEventInfoOf, createCalendarEvent, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { examDateText } from "#client/model/decks/exams.ts";
import { parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { createTodoZib, setTaskDueDate, taskOfZib } from "#client/model/todos/tasks.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { setExamCoverageRange, syncCourseExamLectureRanges } from "../record/exam_coverage.ts";
import {
  type ClassTodo,
  type ClassTodosRecord,
  classTodosOf,
  isSameTitle,
  type ScheduleItem,
  type ScheduleSummary,
  storeClassTodos,
} from "./class_todos.ts";
import { mergeClassTodos } from "./merge_class_todos.ts";
import { type CourseScheduleAnalysis, scheduleLock, today } from "./read_schedule.ts";
import { dayOrNull } from "./schedule_reply.ts";

const { Calendar, Deck, Lecture } = BuiltInPowerupCode;

/** An exam whose date was set. Its plan is worked out once everything is there. */
interface DatedExam {
  exam: ZibObject;
  /**
   * The day that the exam shall have. For a new exam it equals `from`; for a moved one it is set
   * only by `settleExams`.
   */
  date: Date;
  /** The one that it has until then. */
  from: Date;
}

/**
 * Puts a schedule into the course, as one step for undo: lectures, exams and tasks, each once, however often it is read. `declined`:
 * what the user does not want. All lectures with a day count as wanted.
 */
export function storeCourseSchedule(
  course: ZibObject,
  analysis: CourseScheduleAnalysis,
  declined: readonly ScheduleItem[],
): Promise<ScheduleSummary & { addedEventCount: number }> {
  // Filled by `store` while it runs, and read only after that has ended.
  const exams: DatedExam[] = [];
  const stored = withLock(scheduleLock(course), () =>
    writeGuarantee("storeCourseSchedule", () => store(course, analysis, declined, exams)),
  );
  return stored.then(async (summary) => {
    // Settling looks the exams up again, so it starts after the writes have finished. The caller
    // gets the summary without waiting for the plans.
    await waitUntilFinishedAllWriteGuarantees("storeCourseSchedule");
    void recordUsage("CourseScheduleImported");
    inBackground(settleExams(course, exams));
    return summary;
  });
}

async function store(
  course: ZibObject,
  { summary, todos: analysed }: CourseScheduleAnalysis,
  declined: readonly ScheduleItem[],
  exams: DatedExam[],
) {
  const { sourceZibId } = summary;
  // Has to come before the merge: entries dropped here are unknown to it, and so can come in as
  // new ones.
  const before = await withoutDeletedKinds(course, classTodosOf(course));
  const isToCome = ({ dueDate }: ScheduleItem) => !dueDate || dueDate >= today();
  // Lectures need a day but may be past. Exams and tasks may lack a day, but one before today
  // rules them out.
  const wanted = analysed.filter((item) => (item.kind === "lecture" ? item.dueDate : isToCome(item)));
  const merged = mergeClassTodos(before, wanted, { sourceZibId, sourceKey: "schedule", replaces: true });
  const isIn = (items: readonly ScheduleItem[], todo: ScheduleItem) =>
    items.some(
      (item) => item.kind === todo.kind && item.dueDate === todo.dueDate && isSameTitle(item.title, todo.title),
    );
  let addedEventCount = 0;
  const todos: ClassTodo[] = [];
  for (const todo of merged.todos) {
    // The entry as it was before this reading. The difference between it and the merged one is
    // what the notes have to follow.
    const known = before.todos.find(({ id }) => id === todo.id);
    const isOfSource = todo.sources.some(({ zibId }) => zibId === sourceZibId);
    // Only notes made earlier from this same source are moved, and only if title, day or times
    // differ. Added entries without a change fall through to the next branch and stay as they are.
    if (todo.status === "added" && isOfSource && known && hasChanged(known, todo)) {
      const isDeclined = todo.kind !== "lecture" && isIn(declined, todo);
      if (!isDeclined) await moveCreated(course, known, todo, exams);
      // For a declined change the old entry is kept, not the new one. The next reading then finds
      // the same difference again, where storing the new values would hide it.
      todos.push(isDeclined ? known : todo);
    } else if (todo.status !== "pending" || !todo.dueDate) todos.push(todo);
    else if (todo.kind === "lecture") todos.push(isOfSource ? await create(course, todo, exams) : todo);
    else if (!isToCome(todo) || !isIn(analysed, todo)) todos.push(todo);
    else if (isIn(declined, todo)) todos.push({ ...todo, status: "dismissed" });
    else {
      todos.push(await create(course, todo, exams));
      // Counts new exams and tasks only. Lectures, and notes that were merely moved, are not in
      // it.
      addedEventCount++;
    }
  }
  for (const todo of todos)
    if (exams.some(({ exam }) => exam._id === todo.examZibId)) await setCoverage(course, todo, todos);
  // A reading that found nothing does not replace the source that the course had before.
  const hasFound = summary.lectureCount + summary.suggestionCount > 0;
  const scheduleImport = { ...summary, addedEventCount };
  const scheduleSourceZibId = hasFound ? sourceZibId : before.scheduleSourceZibId;
  await storeClassTodos(course, { ...merged, todos, scheduleImport, scheduleSourceZibId });
  // Plans are no part of what can be taken back: they are worked out again.
  const moved = exams.filter(isMoved);
  // Swapped because `settleExams` acts only on an exam that still stands on `from`. If one went
  // from the 12th to the 19th, undoing looks for the 19th and sets the 12th.
  const movedBack = moved.map(({ date, exam, from }) => ({ exam, date: from, from: date }));
  undoHistory.followStep({
    undone: () => inBackground(settleExams(course, movedBack)),
    redone: () => inBackground(settleExams(course, moved)),
  });
  return scheduleImport;
}

/**
 * `create` sets one of the three, depending on what it makes. An entry with none of them has no
 * note yet, or was dismissed.
 */
const idOfNote = ({ calendarZibId, examZibId, taskZibId }: ClassTodo) => calendarZibId ?? examZibId ?? taskZibId;

/** Whoever has deleted all lectures, or all exams, begins anew. A single one was taken out, and stays out. */
async function withoutDeletedKinds(course: ZibObject, record: ClassTodosRecord): Promise<ClassTodosRecord> {
  const made = record.todos.filter(idOfNote);
  const present = await getZibCollection(course.owner).findManyAsync(made.map((todo) => idOfNote(todo)!));
  const ids = new Set(present.map(({ _id }) => _id));
  // The kinds of which at least one note still exists. With two lectures deleted and one exam
  // left, this is only "exam": both lectures leave the record, while suggestions without a note
  // stay whatever their kind.
  const kinds = new Set(made.filter((todo) => ids.has(idOfNote(todo)!)).map(({ kind }) => kind));
  return { ...record, todos: record.todos.filter((todo) => !idOfNote(todo) || kinds.has(todo.kind)) };
}

/**
 * Null and a missing value count as equal, so a time that is absent in one way or the other is no
 * change.
 */
const hasChanged = (one: ScheduleItem, other: ScheduleItem) =>
  (["title", "dueDate", "dueTime", "endTime"] as const).some(
    (field) => (one[field] ?? null) !== (other[field] ?? null),
  );

/** Makes a note of something that was only suggested. */
export async function addClassTodo(course: ZibObject, id: string): Promise<void> {
  const exams: DatedExam[] = [];
  await changeClassTodo(course, id, (todo) => create(course, todo, exams));
  await waitUntilFinishedAllWriteGuarantees("addClassTodo");
  inBackground(settleExams(course, exams));
}

export const dismissClassTodo = (course: ZibObject, id: string): Promise<void> =>
  changeClassTodo(course, id, async (todo) => ({ ...todo, status: "dismissed" }));

function changeClassTodo(
  course: ZibObject,
  id: string,
  change: (todo: ClassTodo) => Promise<ClassTodo>,
): Promise<void> {
  return withLock(scheduleLock(course), () =>
    writeGuarantee("changeClassTodo", async () => {
      // Read inside the lock, so that the change is applied to the latest record and not to one
      // from before the wait.
      const record = classTodosOf(course);
      const todo = record.todos.find((each) => each.id === id);
      // Another window may have been faster.
      if (todo?.status !== "pending") return;
      const changed = await change(todo);
      // The record is stored whole, with just this entry exchanged. It is written after `change`,
      // so a note that could not be created leaves the suggestion pending.
      await storeClassTodos(course, { ...record, todos: record.todos.map((each) => (each === todo ? changed : each)) });
    }),
  );
}

async function create(course: ZibObject, todo: ClassTodo, exams: DatedExam[]): Promise<ClassTodo> {
  const { dueDate, kind, sources, title } = todo;
  const [time, endTime] = [todo.dueTime ?? undefined, todo.endTime ?? undefined];
  const added: ClassTodo = { ...todo, status: "added" };
  let zib: ZibObject;
  // Exams and lectures become what they are only with a day. Without one, either becomes a plain
  // task that can be dated later.
  if (kind === "exam" && dueDate) {
    const date = examDateOf(todo);
    zib = await createExam(course, title, date);
    // `from` equals `date`, so the exam does not count as moved, but still gets its plan when the
    // exams are settled.
    exams.push({ exam: zib, date, from: date });
    added.examZibId = zib._id;
  } else if (kind === "lecture" && dueDate) {
    zib = await createCalendarEvent({ title, date: dueDate, time, endTime, parent: course });
    await zib.addPowerupByCode(Lecture);
    await setCalendarEventDay(zib, dueDate);
    added.calendarZibId = zib._id;
  } else {
    zib = await createTodoZib(title, {
      parent: course,
      dueDate: dueDate ? { date: parseDayText(dueDate)!, time } : undefined,
    });
    added.taskZibId = zib._id;
  }
  // A lecture would pass for the notes on the schedule: cards that are made of that would go below, and be deleted with it.
  if (!added.calendarZibId)
    await zib.setSources(await getZibCollection(course.owner).findManyAsync(sources.map(({ zibId }) => zibId)));
  return added;
}

/** At noon where no time is known. */
const examDateOf = ({ dueDate, dueTime }: ScheduleItem) => new Date(`${dueDate}T${dueTime ?? "12:00"}:00`);

async function createExam(course: ZibObject, title: string, date: Date): Promise<ZibObject> {
  const exam = await createChildZib(course, { [ZibFieldKeys.KEY]: [title] });
  await exam.setIsDocument(true);
  await makeExam(exam, date);
  return exam;
}

/**
 * Used for new exams and for those that have lost their date. The date is written twice, as a
 * property of the deck and within the exam config, and `settleExams` needs both to be present.
 */
async function makeExam(exam: ZibObject, date: Date): Promise<void> {
  const slots = PowerupSlotCodes.Deck;
  await exam.setPowerupPropertyAsEnum(Deck, slots.ExamSchedulerCollection, "true");
  await exam.setPowerupPropertyAsEnum(Deck, slots.ExamSchedulerDate, examDateText(date));
  await exam.setExamConfig(normalizeExamConfig({}, date));
  await exam.setDeckStatus(DeckStatus.UpcomingExam, true);
  followExam(exam);
}

async function moveExam(exam: ZibObject, known: ClassTodo, date: Date, exams: DatedExam[]): Promise<void> {
  // Once it is over it has no date any more. One that somebody has taken off before that stays off.
  if (!exam.getExamDate() && known.dueDate && known.dueDate < today()) await makeExam(exam, date);
  // Read again, because `makeExam` may just have set it. Such an exam has the new date already and
  // needs only its plan; one still without a date is not listed, and so stays without.
  const from = exam.getExamDate();
  if (from) exams.push({ exam, date, from });
}

/**
 * Compares days only: an exam put from 09:00 to 14:00 on the same day is not moved.
 */
const isMoved = ({ date, from }: DatedExam) => toDayText(date) !== toDayText(from);

/**
 * What was made of it before follows where the schedule now says something else than before, and keeps what somebody has written
 * since. Nothing for what the user has removed.
 */
async function moveCreated(course: ZibObject, known: ClassTodo, todo: ClassTodo, exams: DatedExam[]): Promise<void> {
  const { dueDate, examZibId, taskZibId, title } = todo;
  const zib = await getZibCollection(course.owner).findOneAsync(idOfNote(todo));
  // A removed note is not made again, and a schedule that no longer gives a day does not take away
  // the one the note has.
  if (!zib || !dueDate) return;
  // The title follows only while the note still bears the earlier one. A note renamed from
  // "Lecture 2" to "Lecture 2: membranes" keeps that name, even if the schedule changes its own.
  const isOldTitle = isSameTitle(zib.getKeyAsString(), known.title);
  if (isOldTitle && !isSameTitle(known.title, title)) await zib.update({ [ZibFieldKeys.KEY]: [title] });
  const [startTime, endTime] = [todo.dueTime ?? undefined, todo.endTime ?? undefined];
  const hasNewDay = known.dueDate !== dueDate;
  // Title and day are made equal first, so only the times can differ.
  const hasNewTime = hasChanged({ ...known, title, dueDate }, todo);
  if (examZibId) {
    // A new time alone does not touch the exam.
    if (hasNewDay) await moveExam(zib, known, examDateOf(todo), exams);
  } else if (taskZibId) {
    const present = taskOfZib(zib).dueDate;
    // Day and time are decided separately. If the schedule goes from the 12th to the 19th and
    // stays at 14:00, a task that somebody put to 15:30 ends up on the 19th at 15:30. A task
    // without a due date takes both from the schedule.
    const date = hasNewDay || !present ? parseDayText(dueDate)! : present.date;
    await setTaskDueDate(zib, { date, time: hasNewTime || !present ? startTime : present.time });
  } else {
    // Where only the time is new, the event keeps the day it has now, which somebody may have
    // chosen.
    const from = calendarEventInfoOf(zib)?.startDate;
    const day = hasNewDay || !from ? dueDate : from;
    await moveReminder(zib, from, day);
    // The times are passed on only if the schedule has changed them; the empty object leaves those
    // of the event.
    await setCalendarEventDay(zib, day, hasNewTime ? { startTime, endTime } : {});
  }
}

/** Reminders of single lectures are kept by their day. */
async function moveReminder(event: ZibObject, from: string | undefined, to: string): Promise<void> {
  const slot = PowerupSlotCodes.Calendar.OccurrenceReminders;
  const reminders = event.getPowerupPropertyJSON(Calendar, slot) as Record<string, unknown> | undefined;
  if (!reminders || !from || from === to || !(from in reminders)) return;
  // Renames one key: `{"2027-10-12": r}` becomes `{"2027-10-19": r}`, and reminders of other days
  // stay. Something already kept under the new day is replaced.
  const { [from]: moved, ...others } = reminders;
  await event.setPowerupPropertyAsEnum(Calendar, slot, JSON.stringify({ ...others, [to]: moved }));
}

async function setCoverage(course: ZibObject, exam: ClassTodo, todos: readonly ClassTodo[]): Promise<void> {
  if (!exam.coverage || !exam.examZibId) return;
  const { fromDate, startsAfterExam, toDate } = exam.coverage;
  const [from, to] = [dayOrNull(fromDate), dayOrNull(toDate)];
  // The schedule names the earlier exam by its title, so it is found only among exams that have a
  // note. The exam itself is left out, or it could start after itself.
  const before = todos.find(
    (todo) => todo !== exam && todo.examZibId && startsAfterExam && isSameTitle(todo.title, startsAfterExam),
  )?.examZibId;
  const zib = await getZibCollection(course.owner).findOneAsync(exam.examZibId);
  await (zib &&
    setExamCoverageRange(zib, {
      start: from
        ? { type: "date", date: from }
        : before
          ? { type: "after_exam", examZibId: before }
          : { type: "course_start" },
      end: to ? { type: "date", date: to } : { type: "exam_date" },
    }));
}

/** Their plans take a while, and nobody waits for them. One that fails does not hold up the others. */
function settleExams(course: ZibObject, exams: readonly DatedExam[]): Promise<void> {
  // A lock of its own for each course: two settlings never mix, and the schedule lock stays free
  // during the slow work.
  const settling = withLock(`settleExams|${course._id}`, async () => {
    for (const { date, exam, from } of exams) {
      try {
        // Looked up anew, since the exam may have been deleted or changed while this was waiting.
        const present = await getZibCollection(exam.owner).findOneAsync(exam._id);
        const [presentDate, config] = [present?.getExamDate(), present?.getExamConfig()];
        // It may have been taken back meanwhile, or put on another day.
        if (config && presentDate && toDayText(presentDate) === toDayText(from))
          await setExamDateForDeck(exam, date, { ...config, examDate: date }, "schedule_imported");
      } catch (error) {
        // Reported and not thrown on, so the remaining exams and the ranges below still get their
        // turn.
        captureException(error, { extra: { what: "Imported exam plan save failed", examId: exam._id } });
      }
    }
    // Comes after the loop, so that the lecture ranges are worked out from the dates that the
    // exams have by then.
    await syncCourseExamLectureRanges(course);
  });
  // Only with its plan does a moved exam get its date, and no later import would see that it is missing.
  return exams.some(isMoved) ? unwrittenWork.during(settling) : settling;
}
