import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { textOfSource } from "../files/text_of_source.ts";
import { isCourse } from "../record/course_items.ts";
import { classTodosOf, sourceKeyOf, storeClassTodos } from "./class_todos.ts";
import { mergeClassTodos } from "./merge_class_todos.ts";
import { askForDates, LONGEST_SCHEDULE, scheduleLock, today } from "./read_schedule.ts";
import { mayReadSchedules } from "./schedule_conditions.ts";
import { cleanItems, parseClassTodoReply } from "./schedule_reply.ts";

interface ExtractOptions {
  /** What it says, where that is known. */
  text?: string;
  /** One note can have several texts, such as a recording and its file. */
  sourceKey?: string;
  recordedAt?: Date;
}

/** Looks for dates in something new, and suggests them to its courses. Nobody waits for it. */
export function extractClassTodosIfEnabled(source: ZibObject, options: ExtractOptions = {}): void {
  if (!mayReadSchedules([source])) return;
  extractClassTodos__MAKES_AI_CALL__(source, options).catch((error) => {
    captureException(error, {
      extra: { what: "Course task extraction failed", zibId: source._id, owner: source.owner },
    });
    console.error("Failed to extract class todos", error);
    // One reason often stops several files.
    toast.error(translate("Could not find upcoming todos: {{error}}", { error: messageOf(error) }), {
      id: "classTodos",
    });
  });
}

/** True when a course of the source has what the source says. */
async function extractClassTodos__MAKES_AI_CALL__(
  source: ZibObject,
  { recordedAt, sourceKey = "file", text: given }: ExtractOptions = {},
): Promise<boolean> {
  if (!mayReadSchedules([source])) return false;
  const key = sourceKeyOf(source._id, sourceKey);
  const hasRead = (course: ZibObject) => classTodosOf(course).processedSources.includes(key);
  await withLock(`${source.owner}:${key}`, async () => {
    const courses = (await coursesOf(source)).filter((course) => !hasRead(course) && mayReadSchedules([course]));
    if (courses.length === 0) return;
    const text = given ?? (await textOfSource(source));
    if (!text.trim() || text.length > LONGEST_SCHEDULE || !mayReadSchedules([source])) return;
    const reply = await askForDates(text, "upcoming", [source], recordedAt);
    if (!mayReadSchedules([source])) return;
    const context = { fromCache: reply.fromCache, usage: reply.usage, sourceId: source._id };
    const items = cleanItems(parseClassTodoReply(reply.output, context).value, { today: today() });
    for (const known of courses) {
      const { _id, owner } = known;
      const store = async () => {
        const course = await getZibCollection(owner).findOneAsync(_id);
        if (!course || !mayReadSchedules([course, source])) return;
        await storeClassTodos(
          course,
          mergeClassTodos(classTodosOf(course), items, { sourceZibId: source._id, sourceKey }),
        );
      };
      // A schedule that is being stored would write over it.
      await withLock(scheduleLock(known), () => writeGuarantee("storeClassTodos", { pauseUndoRedo: true }, store));
    }
  });
  return (await coursesOf(source)).some(hasRead);
}

/** Those in which it lies, or a document that names it among its sources, such as the notes of a recording. */
async function coursesOf(source: ZibObject): Promise<ZibObject[]> {
  const documents = await source.documentsThisIsASourceOfAsync();
  const paths = await Promise.all([source, ...documents].map((zib) => zib.getAncestorsAsync()));
  return [...new Set(paths.flat())].filter(isCourse);
}
