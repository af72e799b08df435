/*
 * Finds out from a syllabus which course it belongs to, and prepares the form for a new one. The
 * text is shortened and given to an AI prompt, whose reply is put into a fixed shape; only a
 * school named with confidence is then looked up, along with its classes. That lookup may already
 * create the school, whereas a class is created only by createSyllabusClass. A school that cannot
 * be resolved becomes null, but failures of reading, of the prompt and of the suggestions reach
 * the caller.
 */
import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { jsonOfReply } from "#client/ai_calls/replies/partial_json.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  type ClassRecord,
  type ClassSuggestion,
  createClass,
  createInstitution,
  formatClassLabel,
  getCanonicalClassSuggestions,
  getExistingClassFromError,
  type Institution,
  listInstitutionClasses,
  searchInstitutions,
  suggestClassesForSchool,
  suggestedInstitutionOf,
} from "../classes/class_platform.ts";
import { normalizeText, readSyllabusFileText } from "../files/file_text.ts";

/**
 * Missing, null and blank all become null, so later code can use ?? and plain truth tests.
 */
const text = z
  .string()
  .nullish()
  .transform((value) => value?.trim() || null);
/**
 * Lenient towards the reply: an unknown confidence such as "medium" becomes null, and then "low"
 * if there is a school. Only a literal false says that it is no course document, and only a
 * literal true that it lists lectures, so a missing answer lets the syllabus through without a
 * schedule.
 */
const identityReply = z
  .object({
    schoolAsWritten: text,
    school: text,
    schoolConfidence: z.enum(["low", "high"]).nullish().catch(null),
    courseName: text,
    courseCode: text,
    term: text,
    instructor: text,
    isCourseDocument: z.unknown(),
    hasLectureSchedule: z.unknown(),
  })
  .partial({ isCourseDocument: true, hasLectureSchedule: true })
  .transform((reply) => ({
    ...reply,
    schoolConfidence: reply.school ? (reply.schoolConfidence ?? "low") : null,
    isCourseDocument: reply.isCourseDocument !== false,
    hasLectureSchedule: reply.hasLectureSchedule === true,
  }));
/** Whose syllabus it is. */
export type SyllabusCourseIdentity = z.infer<typeof identityReply>;

/** What the form for a new course begins with. */
export interface SyllabusPrefill {
  /**
   * Null for pasted text.
   */
  file: File | null;
  text: string;
  courseName: string;
  courseCode: string;
  school: { name: string; asWritten: string | null; isConfident: boolean } | null;
  institution: Institution | null;
  existingClass: ClassRecord | null;
  /** As the school calls it. */
  suggestedClass: ClassSuggestion | null;
  classContext: string;
  /** Nothing where nobody could read it. */
  hasLectureSchedule?: boolean;
}

export type SyllabusImport = { kind: "rejected"; message: string } | { kind: "found"; prefill: SyllabusPrefill };
export type SyllabusProgress = { stage: "reading" } | { stage: "finding"; course: string; school: string };

/** A failure of the call itself rejects: the form then opens empty, with the file. */
export async function analyzeSyllabusInput(
  input: { file: File } | { text: string },
  onProgress: (progress: SyllabusProgress) => void,
): Promise<SyllabusImport> {
  onProgress({ stage: "reading" });
  const file = "file" in input ? input.file : null;
  const content = "file" in input ? await readSyllabusFileText(input.file) : normalizeText(input.text);
  const reject = (message: string): SyllabusImport => ({ kind: "rejected", message });
  if (!content) {
    return reject(
      translate("We couldn’t read any text in that file. Try a text-based PDF, or paste the syllabus text."),
    );
  }
  const identity = await extractSyllabusCourseIdentity(content);
  const { courseCode, courseName, hasLectureSchedule, school, schoolAsWritten, schoolConfidence } = identity;
  if (!identity.isCourseDocument) {
    return reject(translate("That doesn’t look like a syllabus. Upload your course syllabus instead."));
  }
  // One of the two is enough; the code comes first in the progress message.
  const course = courseCode ?? courseName;
  if (!course) {
    return reject(translate("We couldn’t find the course name in that syllabus. Upload one that names the course."));
  }
  const isConfident = schoolConfidence === "high";
  const prefill: SyllabusPrefill = {
    file,
    text: content,
    courseName: courseName ?? "",
    courseCode: courseCode ?? "",
    school: school ? { name: school, asWritten: schoolAsWritten, isConfident } : null,
    institution: null,
    existingClass: null,
    suggestedClass: null,
    classContext: classContextOf(identity),
    hasLectureSchedule,
  };
  // For an unsure school, or one without its written form, nothing is looked up or created, and
  // the form begins with what the syllabus says.
  if (!school || !isConfident || !schoolAsWritten) return { kind: "found", prefill };
  onProgress({ stage: "finding", course, school });
  const institution = await resolveSyllabusSchool(school);
  const existingClass = institution && (await findClass(institution, prefill));
  const { classContext } = prefill;
  // Suggestions are asked for only without an existing class, but also where the school could not
  // be resolved.
  const [suggestedClass = null] = existingClass ? [] : await suggestClassesForSchool({ school, classContext });
  return { kind: "found", prefill: { ...prefill, institution, existingClass, suggestedClass } };
}

const WHOLE = 20_000;
const PART = 10_000;
const STEP = 2_000;
const courseMarkers =
  /\b(course|syllabus|instructor|professor|semester|credits?|office hours|prerequisites?|lectures?|exams?|midterm|grading|textbook|university|college|school)\b/gi;

/** The beginning, and of the rest what speaks most of a course. */
export function excerptOfSyllabus(content: string): string {
  if (content.length <= WHOLE) return content;
  const rest = content.slice(PART);
  // The score of -1 lets the first window win even without a single marker; on a tie the earlier
  // one stays.
  let best = { window: "", score: -1 };
  // Windows overlap by 8,000 characters, so a word cut by one stands whole in another, and the
  // last reaches the end. Of 38,000 characters the rest has 28,000, and the starts run from 0 to
  // 18,000.
  for (let start = 0; start < Math.max(1, rest.length - (PART - STEP)); start += STEP) {
    const window = rest.slice(start, start + PART);
    const score = window.match(courseMarkers)?.length ?? 0;
    if (score > best.score) best = { window, score };
  }
  return `${content.slice(0, PART)}\n\n[…]\n\n${best.window}`;
}

async function extractSyllabusCourseIdentity(content: string): Promise<SyllabusCourseIdentity> {
  const { output } = await runAIPromptCallAsync({
    promptName: "extract_course_identity_from_syllabus",
    promptVersion: 2,
    args: { text: excerptOfSyllabus(content) },
    // The file is on its way into the notes.
    about: "no note",
    errorHandlers: silentAiErrors,
  });
  // A reply that does not fit the shape throws here, which rejects the whole analysis.
  return identityReply.parse(jsonOfReply(output));
}

function classContextOf({ courseCode, courseName, instructor, term }: SyllabusCourseIdentity): string {
  return [
    courseName && `Course name from syllabus: ${courseName}`,
    courseCode && `Course code from syllabus: ${courseCode}`,
    term && `Term: ${term}`,
    instructor && `Instructor: ${instructor}`,
  ]
    .filter(Boolean)
    .join("\n");
}

/** Null when the school is neither there nor taken. */
async function resolveSyllabusSchool(name: string): Promise<Institution | null> {
  try {
    // The await keeps a rejection inside this try. A refusal may carry an existing school, which
    // is taken, or another name, which is tried once; failing that, the first refusal is logged.
    return await findOrCreateSchool(name);
  } catch (refusal) {
    const suggested = suggestedInstitutionOf(refusal);
    if (suggested.existing) return suggested.existing;
    try {
      if (suggested.name) return await findOrCreateSchool(suggested.name);
    } catch {
      // Told below.
    }
    console.error("Could not resolve the syllabus school", refusal);
    return null;
  }
}

async function findOrCreateSchool(name: string): Promise<Institution> {
  const found = await searchInstitutions(name);
  // Only an equal name counts, apart from case and outer spaces; a merely similar hit leads to a
  // new school.
  const isIt = (other: Institution) => other.name.trim().toLowerCase() === name.trim().toLowerCase();
  return found.find(isIt) ?? createInstitution(name);
}

async function findClass(
  { _id }: Institution,
  { courseCode, courseName }: SyllabusPrefill,
): Promise<ClassRecord | null> {
  // Both sides go through formatClassLabel, so that code and name are compared in the same form.
  const wanted = formatClassLabel({ className: courseName, courseCode }).toLowerCase();
  // A list that fails to load counts as no match, and the import goes on to the suggestions.
  const classes = await listInstitutionClasses(_id, courseCode || courseName).catch(() => []);
  return classes.find((each) => formatClassLabel(each).toLowerCase() === wanted) ?? null;
}

/** Null when the school does not take it: the course does without. */
export async function createSyllabusClass(
  institutionId: string,
  wanted: ClassSuggestion,
  classContext: string,
): Promise<ClassRecord | null> {
  const create = ({ className, courseCode }: ClassSuggestion) =>
    createClass({ institutionId, className, courseCode, classContext });
  try {
    return await create(wanted);
  } catch (refusal) {
    // An existing class wins over a canonical suggestion. Of the suggestions only the first is
    // tried, and only once; if that is refused too, the result is whatever class the second
    // refusal names.
    const existing = getExistingClassFromError(refusal);
    const [canonical] = getCanonicalClassSuggestions(refusal);
    if (existing) return existing;
    if (canonical) return create(canonical).catch(getExistingClassFromError);
    console.error("Could not create the syllabus course", refusal);
    return null;
  }
}
