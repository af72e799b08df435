/*
 * Keeps the documents of a course's exams in step with the lectures that their stored ranges
 * cover. A sync reads the children of the course once, works out by day which lectures each exam
 * covers, and replaces the exam's documents only if every present one is known to come from the
 * course's lectures or schedules. The ids put there are written back into the range as coveredIds,
 * by which the next sync tells them from the user's own choice.
 */
import { dequal } from "dequal";
import { changeExamDocuments, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { classTodosOf } from "../schedule/class_todos.ts";
import { dayOfLecture } from "./course_items.ts";

/** Which lectures an exam asks about. As they get their files, these become part of the exam. */
export interface ExamCoverageRange {
  start: { type: "course_start" } | { type: "date"; date: string } | { type: "after_exam"; examZibId: string };
  end: { type: "exam_date" } | { type: "date"; date: string };
  /** What was put on the exam for it: lectures, and files that may have lost theirs since. */
  coveredIds?: readonly string[];
}

const { Exam, Lecture } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Exam;

export function setExamCoverageRange(exam: ZibObject, range: ExamCoverageRange): Promise<void> {
  return exam.setPowerupPropertyAsEnum(Exam, slots.LectureRange, JSON.stringify(range));
}

const coverageRangeOf = (exam: ZibObject): ExamCoverageRange | undefined =>
  exam.getPowerupPropertyJSON(Exam, slots.LectureRange) as ExamCoverageRange | undefined;

/** After lectures, their days or their files have changed. What the user has chosen for an exam stays. `moved`: a file that was one of them. */
export function syncCourseExamLectureRanges(course: ZibObject, moved?: ZibObject): Promise<void> {
  // One sync at a time for a course, because it reads ranges and sources first and writes them
  // later.
  return withLock(`examLectureRanges:${course._id}`, async () => {
    const children = await course.childrenZibAsync();
    const dayOfExam = (zib: ZibObject | undefined) => {
      const date = zib?.getExamDate();
      return date && toDayText(date);
    };
    // Lectures without a day count here too, although no range can cover them: finding one on an
    // exam is no sign of a choice.
    const materials = new Set(children.flatMap((zib) => (zib.hasPowerup(Lecture) ? [zib._id, ...filesOf(zib)] : [])));
    const lectures = children.flatMap((zib) => {
      const day = zib.hasPowerup(Lecture) ? dayOfLecture(zib) : undefined;
      return day ? [{ zib, day }] : [];
    });
    for (const exam of children) {
      const range = coverageRangeOf(exam);
      const examDay = dayOfExam(exam);
      if (!range || !examDay || exam.getPowerupProperty(Exam, slots.ExplicitMaterialSelection)) continue;
      const { start, end } = range;
      // If the earlier exam is gone or has no date, `before` is undefined and sets no limit.
      const before =
        start.type === "after_exam" ? dayOfExam(children.find(({ _id }) => _id === start.examZibId)) : undefined;
      // Day texts sort like the days themselves. After an exam on 2027-10-12, a range that ends
      // with an exam on 2027-11-09 takes lectures from 2027-10-13 to 2027-11-09, the exam day
      // included.
      const isCovered = (day: string) =>
        (start.type !== "date" || day >= start.date) &&
        (before === undefined || day > before) &&
        day <= (end.type === "date" ? end.date : examDay);
      const covered = lectures.filter(({ day }) => isCovered(day)).map(({ zib }) => zib);
      const toldBy = classTodosOf(course).todos.find(({ examZibId }) => examZibId === exam._id)?.sources ?? [];
      // A file just taken off its lecture, or a lecture that was removed, is missing from
      // `materials`; `moved` and coveredIds make up for that.
      const known = new Set([
        ...materials,
        moved?._id,
        ...(range.coveredIds ?? []),
        ...toldBy.map(({ zibId }) => zibId),
      ]);
      const present = await exam.getSourcesAsync();
      // Exams whose documents were chosen in an earlier version have no mark for that.
      if (present.every(({ _id }) => known.has(_id))) await coverLectures(exam, range, covered, present);
    }
  });
}

const filesOf = (lecture: ZibObject) =>
  lecture.getPowerupPropertyReferencedZibIds(Lecture, PowerupSlotCodes.Lecture.Materials);

async function coverLectures(
  exam: ZibObject,
  range: ExamCoverageRange,
  lectures: readonly ZibObject[],
  present: readonly ZibObject[],
): Promise<void> {
  const files = await getZibCollection(exam.owner).findManyAsync([...new Set(lectures.flatMap(filesOf))]);
  const wanted = [...lectures, ...files];
  // With nothing to cover, the documents stay as they are instead of being emptied.
  if (wanted.length === 0) return;
  const wantedIds = new Set(wanted.map(({ _id }) => _id));
  // Only the set of ids counts, so another order alone changes nothing.
  const isCovered = present.length === wantedIds.size && present.every(({ _id }) => wantedIds.has(_id));
  if (!isCovered) await changeExamDocuments(exam, wanted, { pauseUndoRedo: true });
  const coveredIds = [...wantedIds];
  if (!dequal(range.coveredIds, coveredIds)) {
    await writeGuarantee("examCoverage", { pauseUndoRedo: true }, () =>
      setExamCoverageRange(exam, { ...range, coveredIds }),
    );
  }
  // The date is set again only when the documents have changed, and only for an exam that has a
  // config.
  const [date, config] = [exam.getExamDate(), exam.getExamConfig()];
  if (!isCovered && date && config) await setExamDateForDeck(exam, date, config, "exam_content_changed");
}
