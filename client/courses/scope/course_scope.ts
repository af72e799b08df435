/*
 * Finds out where the rules about a source belong, reads the rules that count for it, and adds or
 * takes back single rules. Resolving a scope walks up the parents of the source. Reading then uses
 * all of its places, while a new rule is stored at the course, folder or source that the scope
 * names. Changes run through one queue, so each works on what the one before it has stored.
 */
import { sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { CourseScopeRule } from "#client/ui/registries/course_scope.ts";
import { isCourse } from "../record/course_items.ts";

/** To what a rule about a source belongs: its course, else its folder, else the source itself. */
export interface CourseScope {
  /**
   * Despite the name, the id of a folder or of the source itself where no course is above.
   */
  courseId: string;
  courseName: string;
  /**
   * "pdf" stands for the source itself, also when it is no uploaded file.
   */
  kind: "course" | "folder" | "pdf";
  /** Whose rules count for the source, the nearest first. */
  ruleZibIds: readonly string[];
}

const { INTERACTIVE_LEARN_SCOPE_RULES: RULES } = ZibFieldKeys;
const LONGEST_RULE = 1000;
const LONGEST_QUESTION = 8000;

export async function resolveCourseScope(source: ZibObject): Promise<CourseScope> {
  const above: ZibObject[] = [];
  // A parent that was already seen ends the walk, so a circle of parents can't keep it running.
  for (let zib = await source.parentZibAsync(); zib && !above.includes(zib); zib = await zib.parentZibAsync()) {
    above.push(zib);
    // Folders above the nearest course don't count.
    if (isCourse(zib)) break;
  }
  const places = above.filter((zib) => zib.isFolder() || isCourse(zib));
  const course = places.find(isCourse);
  // A course wins over a nearer folder: a chapter in the folder "week 1" of "biology" belongs to
  // "biology", though the rules of "week 1" count as well.
  const place = course ?? places[0] ?? source;
  const kind = course ? "course" : place === source ? "pdf" : "folder";
  return {
    courseId: place._id,
    courseName: sharedName(place).trim() || placeholderOf(kind, source),
    kind,
    ruleZibIds: [source, ...places].map(({ _id }) => _id),
  };
}

function placeholderOf(kind: CourseScope["kind"], source: ZibObject): string {
  if (kind === "course") return translate("this course");
  if (kind === "folder") return translate("this folder");
  return source.hasPowerup(BuiltInPowerupCode.UploadedFile) ? translate("this PDF") : translate("this source");
}

const rulesOf = (zib: ZibObject): readonly CourseScopeRule[] => (zib[RULES] as CourseScopeRule[] | undefined) ?? [];

/** Reactive. */
export function rulesInForce({ ruleZibIds }: CourseScope): CourseScopeRule[] {
  return getZibCollection(currentKnowledgeBaseId())
    .findManyAsyncReactive([...ruleZibIds])
    .flatMap(rulesOf);
}

type RuleChange = (rules: readonly CourseScopeRule[]) => readonly CourseScopeRule[];
/**
 * The catch at its end keeps the queue going: after a rejected promise, no later change would run.
 */
let lastWrite: Promise<unknown> = Promise.resolve();

/** One after the other in the whole page: a rule and its undoing never cross. */
function updateCourseScopeRules(zibIds: readonly string[], change: RuleChange): void {
  lastWrite = lastWrite
    .then(() => writeRules(zibIds, change))
    .catch((error) => console.error("Saving a course rule failed", error));
}

function writeRules(zibIds: readonly string[], change: RuleChange): Promise<void> {
  return writeGuarantee("updateCourseScopeRules", async () => {
    for (const id of zibIds) {
      // Read only when its turn has come, so that the change starts from the latest rules.
      const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(id);
      const rules = zib && [...change(rulesOf(zib))];
      // A change that alters nothing, such as a second undo, writes nothing.
      if (rules && JSON.stringify(rules) !== JSON.stringify(rulesOf(zib))) await zib.update({ [RULES]: rules });
    }
  });
}

/** Answers what takes it back. */
export function addCourseScopeRule({ courseId }: CourseScope, given: CourseScopeRule): () => void {
  const rule = {
    ...given,
    text: given.text.trim().slice(0, LONGEST_RULE),
    sourceQuestion: given.sourceQuestion.slice(0, LONGEST_QUESTION),
  };
  // Rules have no id, so their JSON text identifies them. It leaves out undefined fields, such as
  // a missing lessonKey.
  const isIt = JSON.stringify(rule);
  updateCourseScopeRules([courseId], (rules) => [...rules, rule]);
  return () =>
    updateCourseScopeRules([courseId], (rules) => {
      // Of equal rules the last one goes and the earlier stay. If none is found the index is -1,
      // and the filter keeps them all.
      const index = rules.findLastIndex((each) => JSON.stringify(each) === isIt);
      return rules.filter((_, at) => at !== index);
    });
}
