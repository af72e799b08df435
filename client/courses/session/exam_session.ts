import { changeExamDocuments, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { isCourse, loadCourseItems } from "../record/course_items.ts";
import { classTodosOf } from "../schedule/class_todos.ts";

const { AIPracticeExam, AudioRecording, Exam, Lecture } = BuiltInPowerupCode;
const { ExplicitMaterialSelection } = PowerupSlotCodes.Exam;

export interface ExamMaterials {
  /** What can be studied for it, in the order of the lectures. */
  all: readonly ZibObject[];
  /** What it covers now. */
  chosenIds: readonly string[];
}

/** The files of its course, the lectures with notes of their own, and whatever else it covers. */
export async function materialsOfExam(exam: ZibObject): Promise<ExamMaterials> {
  await exam.getTinyGraphAsync();
  const covered = (await exam.getSourcesAsync()).filter(isMaterial);
  const course = await courseOfExam(exam);
  const items = course && (await loadCourseItems(course));
  const ids = items?.lectures.flatMap(({ fileIds, zib }) => (isMaterial(zib) ? [zib._id, ...fileIds] : fileIds)) ?? [];
  const ofLectures = await getZibCollection(exam.owner).findManyAsync([...new Set(ids)]);
  const all = [...new Set([...ofLectures, ...(items?.otherFiles ?? []), ...covered])].filter(
    // The quizzes that were made for it lie in the course too.
    (zib) => !zib.hasPowerup(AIPracticeExam),
  );
  const chosen = isCourse(exam)
    ? all.filter((material) => !isWithoutWords(material))
    : // One on a document asks about that first.
      all.filter((material) => material === exam || covered.includes(material));
  return { all, chosenIds: chosen.map(({ _id }) => _id) };
}

/** A lecture may only hold files together. */
const isMaterial = (zib: ZibObject): boolean => !zib.hasPowerup(Lecture) || zib.childrenZibNumberIds().length > 0;

const courseOfExam = async (exam: ZibObject): Promise<ZibObject | undefined> =>
  isCourse(exam) ? exam : (await exam.getAncestorsAsync()).findLast(isCourse);

/**
 * From now on the exam covers what was chosen. What the user has added to it in another way than by its lectures stays, and so does the
 * file from which the exam is known. One on a whole course stays on all of it.
 */
export async function continueExamSessionWithMaterials(exam: ZibObject, chosenIds: readonly string[]): Promise<void> {
  if (isCourse(exam)) return;
  const isCollection = exam.isExamCollectionOfDocuments();
  const chosen = await getZibCollection(exam.owner).findManyAsync(chosenIds.filter((id) => id !== exam._id));
  const present = await exam.getSourcesAsync();
  const { all } = await materialsOfExam(exam);
  const course = await courseOfExam(exam);
  const told = course && classTodosOf(course).todos.find(({ examZibId }) => examZibId === exam._id);
  const kept = present.filter((zib) => {
    // A document with an exam of its own was written from its sources.
    if (!isCollection || told?.sources.some(({ zibId }) => zibId === zib._id)) return true;
    // A lecture goes with its files.
    const fileIds = zib.getPowerupPropertyReferencedZibIds(Lecture, PowerupSlotCodes.Lecture.Materials);
    return !all.includes(zib) && (fileIds.length === 0 || fileIds.some((id) => chosenIds.includes(id)));
  });
  const next = [...kept.filter((zib) => !chosen.includes(zib)), ...chosen];
  const isSame = next.length === present.length && next.every((zib) => present.includes(zib));
  if (!isSame) await changeExamDocuments(exam, next);
  // The lectures decide no longer. On a document this would have its exam shown in place of its notes.
  if (isCollection) await exam.setPowerupPropertyAsEnum(Exam, ExplicitMaterialSelection, JSON.stringify(chosenIds));
  const config = exam.getExamConfig();
  // Its plan takes a while, and the questions don't wait for it.
  if (config && !isSame) inBackground(setExamDateForDeck(exam, config.examDate, config));
}

/** Why nobody can be asked about it yet. */
export const isWithoutWords = (material: ZibObject): boolean =>
  material.hasPowerup(AudioRecording) &&
  !material.getPowerupPropertyBoolean(AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript);
