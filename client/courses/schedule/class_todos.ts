import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";

/** What a course has to do with days, as a schedule or another source has named it. Days and times are texts: "2027-10-12", "09:00". */
export interface ScheduleItem {
  title: string;
  /** The words of the source that name it. */
  evidence: string;
  dueDate: string | null;
  dueTime: string | null;
  endTime: string | null;
  kind?: ClassTodoKind;
  /** Of an exam. */
  coverage?: ExamCoverage | null;
}

export type ClassTodoKind = "lecture" | "exam" | "task";

/** Which lectures an exam asks about. */
export interface ExamCoverage {
  /** The title of the exam after which they begin. */
  startsAfterExam?: string | null;
  fromDate?: string | null;
  toDate?: string | null;
}

export interface ClassTodo extends ScheduleItem {
  id: string;
  /** Every source that named it, each once. */
  sources: readonly { zibId: string; evidence: string }[];
  status: "pending" | "added" | "dismissed";
  /** What was made of it. */
  examZibId?: string;
  calendarZibId?: string;
  taskZibId?: string;
}

export interface ScheduleSummary {
  sourceZibId: string;
  /** Lectures with a day. */
  lectureCount: number;
  /** Others that have no day, or one from today on. */
  suggestionCount: number;
  pastItemCount: number;
  undatedLectureCount: number;
  undatedSuggestionCount: number;
  firstDate?: string;
  lastDate?: string;
}

/** All that was found for a course. */
export interface ClassTodosRecord {
  todos: readonly ClassTodo[];
  /** What was read already, so that it is not read again. */
  processedSources: readonly string[];
  scheduleImport?: ScheduleSummary & { addedEventCount?: number };
  /** Of the last import that found anything. */
  scheduleSourceZibId?: string;
}

const { Class } = BuiltInPowerupCode;
const { ExtractedTodos } = PowerupSlotCodes.Class;

/** Reactive. */
export function classTodosOf(course: ZibObject): ClassTodosRecord {
  const stored = course.getPowerupPropertyJSON(Class, ExtractedTodos) as Partial<ClassTodosRecord> | undefined;
  return { ...stored, todos: stored?.todos ?? [], processedSources: stored?.processedSources ?? [] };
}

export function storeClassTodos(course: ZibObject, record: ClassTodosRecord): Promise<void> {
  return course.setPowerupPropertyAsEnum(Class, ExtractedTodos, JSON.stringify(record));
}

export const sourceKeyOf = (sourceZibId: string, key = "file"): string => `${sourceZibId}:${key}`;

export function classTodoId({ dueDate, dueTime, title }: ScheduleItem): string {
  return JSON.stringify([title.toLowerCase().replace(/\s+/g, " ").trim(), dueDate, dueTime]);
}

export const isSameTitle = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();
