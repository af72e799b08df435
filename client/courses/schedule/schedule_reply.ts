/*
 * Turns the text of an AI reply into schedule items. `parseClassTodoReply` strips code fences,
 * parses the JSON, repairs it if its end is missing, limits the number of items and checks the
 * shape; `cleanItems` then brings days, times and titles into one form. Damage is kept local where
 * possible: an unfit entry is dropped, a lost end sets `truncated`, and only a reply without a
 * usable whole throws. Errors from parsing and checking carry diagnostics made of lengths, kinds
 * and field names.
 */
import { z } from "zod";
import type { AiUsage } from "#client/ai_calls/calls/ai_call.ts";
import { stripCodeFences } from "#client/ai_calls/replies/partial_json.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ScheduleItem } from "./class_todos.ts";
import { endAfter, normalizeTime } from "./times.ts";

/** Reads what AI has found in a schedule: foreign text, which may have been cut off. */

const text = z.string().nullish();
/**
 * A missing title or evidence, or a kind outside the three, costs the whole item. Coverage that
 * does not fit only becomes null, and the item stays.
 */
const readItem = z.object({
  title: z.string(),
  evidence: z.string(),
  dueDate: text,
  dueTime: text,
  endTime: text,
  kind: z.enum(["lecture", "exam", "task"]),
  coverage: z.object({ startsAfterExam: text, fromDate: text, toDate: text }).nullish().catch(null),
});
const readWeeklyClass = z.object({ title: z.string(), days: z.array(z.string()), startTime: text, endTime: text });
const readWeekTopic = z.object({ week: z.number(), title: z.string() });

/** Single entries that do not fit are left out, and the others count. */
function listOf<T>(entry: z.ZodType<T>) {
  // A failed `safeParse` has no `data`, so the entry turns into an empty list, which `flatMap`
  // removes. Three entries with a bad second one give two.
  return z.array(z.unknown()).transform((values) => values.flatMap((value) => entry.safeParse(value).data ?? []));
}

const extraction = z.object({
  todos: listOf(readItem),
  weeklyClasses: listOf(readWeeklyClass).nullish(),
  weekTopics: listOf(readWeekTopic).nullish(),
  termStartDate: text,
  termEndDate: text,
  termEndDateEvidence: text,
  scheduleKind: z.unknown().optional(),
  weeklyClassSlides: z.unknown().optional(),
});
export type CourseScheduleExtraction = z.infer<typeof extraction>;

export interface WeeklyClass {
  title: string;
  days: readonly string[];
  startTime?: string | null;
  endTime?: string | null;
}

export interface ParsedReply {
  value: CourseScheduleExtraction;
  /** Something at its end is missing. */
  truncated: boolean;
}

/** For error reports. Nothing of what the schedule says. */
export interface ReplyContext {
  fromCache?: boolean;
  usage?: AiUsage;
  sourceId?: string;
}

const MOST_ITEMS = 500;
const LONGEST_REPLY = 1_048_576;

export function parseClassTodoReply(reply: string, context: ReplyContext = {}): ParsedReply {
  if (reply.length > LONGEST_REPLY) {
    throw new Error(translate("The schedule response is too large. Try a smaller schedule."));
  }
  const json = stripCodeFences(reply);
  let root: unknown;
  let truncated = false;
  try {
    try {
      root = JSON.parse(json);
    } catch (error) {
      // Tried only after a plain parse has failed, so an intact reply is never marked as
      // truncated. If there is nothing to repair, the first error is the one that is reported.
      const repaired = closeCutJson(json);
      if (repaired === undefined) throw error;
      root = JSON.parse(repaired);
      truncated = true;
    }
  } catch (error) {
    throw withDiagnostics(error, { parseStage: "parse-json", rootKind: "unparsed" }, reply, context);
  }
  const todos = (root as { todos?: unknown } | null)?.todos;
  if (Array.isArray(todos) && todos.length > MOST_ITEMS) {
    root = { ...(root as object), todos: todos.slice(0, MOST_ITEMS) };
    truncated = true;
  }
  const checked = extraction.safeParse(root);
  if (checked.success) return { value: checked.data, truncated };
  // The code of an issue and its top field are enough for a report. A root that is null has an
  // empty path, which gives "other".
  const issues = checked.error.issues.slice(0, 32).map(({ code, path }) => `${code} ${knownField(path[0])}`);
  const facts = { parseStage: "validate-reply", rootKind: kindOf(root), truncated, issues };
  throw withDiagnostics(checked.error, facts, reply, context);
}

/** What is whole of a reply that was cut off: everything up to the last item of a list that had ended. */
function closeCutJson(json: string): string | undefined {
  // Holds the openers not yet closed, outermost first. `found` moves on with each object that ends
  // directly inside a list.
  const open: string[] = [];
  let found: { end: number; closers: string } | undefined;
  let isInText = false;
  for (let at = 0; at < json.length; at++) {
    const sign = json[at]!;
    if (isInText) {
      // Skips the escaped sign, so that an escaped quote does not end the text.
      if (sign === "\\") at++;
      else if (sign === '"') isInText = false;
    } else if (sign === '"') isInText = true;
    else if (sign === "{" || sign === "[") open.push(sign);
    else if (sign === "}" || sign === "]") {
      open.pop();
      if (sign === "}" && open.at(-1) === "[") found = { end: at + 1, closers: open.map(closerOf).reverse().join("") };
    }
  }
  return found && json.slice(0, found.end) + found.closers;
}

const closerOf = (opener: string) => (opener === "{" ? "}" : "]");

/** `today` leaves out what is past. */
export function cleanItems({ todos }: CourseScheduleExtraction, { today }: { today?: string } = {}): ScheduleItem[] {
  return todos.flatMap((item) => {
    if (!item.title.trim() || !item.evidence.trim()) return [];
    const dueDate = dayOrNull(item.dueDate);
    // Days written as year, month, day compare correctly as text. An item without a valid day is
    // kept, since it cannot be known to be past.
    if (today && dueDate && dueDate < today) return [];
    const dueTime = normalizeTime(item.dueTime);
    return [{ ...item, title: item.title.trim(), dueDate, dueTime, endTime: endAfter(dueTime, item.endTime) }];
  });
}

/** The 30th of February is no day. */
export const dayOrNull = (day: string | null | undefined): string | null => (day && parseDayText(day) ? day : null);

const knownFields = Object.keys(extraction.shape);
const knownField = (name: unknown) => (knownFields.includes(String(name)) ? String(name) : "other");

function kindOf(value: unknown): string {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : typeof value;
}

/**
 * Adds the facts to the thrown error itself, so its type and stack survive. Anything thrown that
 * is no Error is wrapped first.
 */
function withDiagnostics(thrown: unknown, facts: object, reply: string, context: ReplyContext): Error {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown));
  const { fromCache, sourceId = "", usage } = context;
  return Object.assign(error, {
    diagnostics: {
      ...facts,
      replyLength: reply.length,
      fromCache,
      model: usage?.model?.slice(0, 80),
      finishReason: usage?.finishReason?.slice(0, 80),
      sourceId: /^[\w-]{1,100}$/.test(sourceId) ? sourceId : undefined,
    },
  });
}
