/*
 * Turns the text of a schedule into dated items, weekly classes and term dates through an AI call,
 * without storing any of these in the course. An analysis checks that reading is allowed, files
 * the source under the course, gets and measures its text, asks, and checks once more before it
 * parses the reply. All but the first check runs under the schedule lock of the course. The
 * request can also be made on its own, as the search for upcoming dates does.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { type PromptReply, runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { textOfSource } from "../files/text_of_source.ts";
import type { ScheduleItem, ScheduleSummary } from "./class_todos.ts";
import { reasonAgainstReading } from "./schedule_conditions.ts";
import { cleanItems, dayOrNull, parseClassTodoReply, type WeeklyClass } from "./schedule_reply.ts";

/**
 * In characters as `length` counts them; a text of exactly this size still passes.
 */
export const LONGEST_SCHEDULE = 400_000;

/** What was found in a schedule. Nothing of it is in the course yet. */
export interface CourseScheduleAnalysis {
  summary: ScheduleSummary;
  /** Past ones too. */
  todos: readonly ScheduleItem[];
  weeklyClasses: readonly WeeklyClass[];
  termStartDate?: string;
  termEndDate?: string;
  termEndDateEvidence?: string;
  weekTopics: readonly { week: number; title: string }[];
  /**
   * Taken from the parsed reply as they are, so whoever uses them has to check their type.
   */
  plan: { scheduleKind?: unknown; weeklyClassSlides?: unknown };
  /** Its end is missing. */
  truncated: boolean;
}

export const today = (): string => toDayText(new Date(currentTimeMs()));

/** One import at a time for each course. */
export const scheduleLock = (course: ZibObject): string => `${course.owner}:${course._id}:schedule`;

/** A failure has a text for people. `given`: what is known to stand in the source. */
export function analyzeCourseSchedule(
  course: ZibObject,
  source: ZibObject,
  given?: string,
): Promise<CourseScheduleAnalysis> {
  const refuse = () => {
    const reason = reasonAgainstReading([source, course]);
    if (reason) throw new Error(reason);
  };
  // Outside the lock, so a refusal does not wait for another import. It is thrown directly, not as
  // a rejected promise.
  refuse();
  return withLock(scheduleLock(course), async () => {
    // The source is filed before its text is known, so it stays in the course even when one of the
    // later errors ends the analysis.
    if (source.parent !== course._id) await source.setParent(course);
    await course.addSource(source);
    void recordUsage("CourseScheduleAnalysisStarted");
    const text = given ?? (await textOfSource(source));
    if (!text.trim()) {
      throw new Error(
        translate("No readable text was found. Try a text-based PDF, an HTML schedule, or paste the schedule text."),
      );
    }
    if (text.length > LONGEST_SCHEDULE) {
      throw new Error(translate("This schedule is too long. Choose a shorter source."));
    }
    // Whether reading is allowed can change while the text or the reply is awaited, so this is
    // asked again before the text is sent and before the reply is used.
    const stillMay = () => {
      if (reasonAgainstReading([source, course])) {
        throw new Error(translate("This schedule can no longer be analyzed."));
      }
    };
    stillMay();
    const heading = `Course: ${sharedName(course)}\nSource title: ${sharedName(source)}\n\n`;
    const reply = await askForDates(heading + text, "schedule", [source, course]);
    stillMay();
    return analysisOf(reply, source._id);
  });
}

/**
 * Without `recordedAt` the reference date is sent as "unknown", not as today.
 */
export function askForDates(
  text: string,
  extractionMode: "schedule" | "upcoming",
  about: AboutNotes,
  recordedAt?: Date,
): Promise<PromptReply> {
  return runAIPromptCallAsync({
    promptName: "extract_class_todos",
    promptVersion: 1,
    args: {
      text,
      today: today(),
      referenceDate: recordedAt ? toDayText(recordedAt) : "unknown",
      extractionMode,
      languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage(),
    },
    about,
    errorHandlers: silentAiErrors,
  });
}

function analysisOf({ fromCache, output, usage, wasCut }: PromptReply, sourceId: string): CourseScheduleAnalysis {
  const { truncated, value } = parseClassTodoReply(output, { fromCache, usage, sourceId });
  // No `today` is given to cleanItems, unlike in the search for upcoming dates: past items are
  // wanted here, and summaryOf counts them.
  const todos = cleanItems(value);
  const { scheduleKind, termEndDate, termEndDateEvidence, termStartDate, weeklyClassSlides } = value;
  return {
    summary: summaryOf(todos, sourceId),
    todos,
    weeklyClasses: (value.weeklyClasses ?? []).filter(({ days, title }) => title.trim() && days.length > 0),
    termStartDate: dayOrNull(termStartDate) ?? undefined,
    termEndDate: dayOrNull(termEndDate) ?? undefined,
    termEndDateEvidence: termEndDateEvidence ?? undefined,
    weekTopics: (value.weekTopics ?? []).filter(({ title, week }) => week > 0 && title.trim()),
    plan: { scheduleKind, weeklyClassSlides },
    truncated: truncated || wasCut,
  };
}

/**
 * Only items that are no lectures count as past or as suggestions. If today is 2027-10-12, exams
 * due on the 11th, on the 12th and without a day give pastItemCount 1, suggestionCount 2 and
 * undatedSuggestionCount 1.
 */
export function summaryOf(todos: readonly ScheduleItem[], sourceZibId: string): ScheduleSummary {
  const lectures = todos.filter(({ kind }) => kind === "lecture");
  const others = todos.filter(({ kind }) => kind !== "lecture");
  const past = others.filter(({ dueDate }) => dueDate && dueDate < today());
  // Undated items drop out, and day texts sort by date. With none left, firstDate and lastDate are
  // both undefined.
  const days = todos.flatMap(({ dueDate }) => dueDate ?? []).sort();
  return {
    sourceZibId,
    lectureCount: lectures.filter(({ dueDate }) => dueDate).length,
    suggestionCount: others.length - past.length,
    pastItemCount: past.length,
    undatedLectureCount: lectures.filter(({ dueDate }) => !dueDate).length,
    undatedSuggestionCount: others.filter(({ dueDate }) => !dueDate).length,
    firstDate: days[0],
    lastDate: days.at(-1),
  };
}
