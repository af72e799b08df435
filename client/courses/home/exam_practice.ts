/*
 * Leads from an exam, or a whole course, to questions about it. prepareExamSession opens a popup
 * in which the materials are chosen, and its two callbacks go on either to a practice exam on
 * those materials or to a quiz on missed cards. The quiz can also be started directly, without the
 * popup. What is offered and how it is opened comes from examPractice().
 */
import { Cards } from "#client/cards/card/card_collection.ts";
import { allCardsOfExam } from "#client/cards/exams/exam_dates.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { examPractice } from "../needs.ts";
import { formatDay } from "../page/course_calendar.tsx";
import { dayOfLecture, learntShareOf } from "../record/course_items.ts";
import { materialsOfExam } from "../session/exam_session.ts";

/** Asks first what the exam covers, or what of a whole course. Answers false where there are no questions to ask. */
export async function prepareExamSession(examZib: ZibObject, way: { onBack?(): void } = {}): Promise<boolean> {
  // A single look, without making the caller depend on later changes.
  if (!Tracker.nonreactive(() => examPractice().isOffered())) return false;
  const materials = await materialsOfExam(examZib);
  // False lets the caller fall back to something else, such as the page of the exam.
  if (materials.all.length === 0) return false;
  const { openExamSessionPopup } = await import("../session/exam_session_popup.tsx");
  // The popup code is loaded after both checks, so a false answer costs no import. The exam and
  // its materials are spread after way and therefore win over fields of the same name.
  openExamSessionPopup({
    ...{ ...way, exam: examZib, materials },
    onContinue: (materialIds) => void practiseExam(examZib, materialIds),
    onMissed: () => void quizOnMissedCards(examZib),
  });
  // Says that the popup was opened, not that practice has begun.
  return true;
}

async function practiseExam(examZib: ZibObject, materialIds: readonly string[]): Promise<void> {
  // The lectures come from the sources of the exam, whatever was ticked in the popup. The choice
  // travels separately as materialIds.
  const covered = await examZib.getSourcesAsync();
  const lectures = covered.filter((zib) => zib.hasPowerup(BuiltInPowerupCode.Lecture));
  // Readiness goes from percent to a fraction: 40 becomes 0.4, and an unknown share counts as 0.
  examPractice().openPracticeExamPopup({
    examZib,
    lectures,
    coverageLabel: coverageOf(lectures, materialIds.length),
    materialIds,
    readiness: (learntShareOf(examZib) ?? 0) / 100,
  });
}

/** "3 lectures until Nov 5", or the number of files where no lecture is known. */
function coverageOf(lectures: readonly ZibObject[], materialCount: number): string {
  // Lectures without a day drop out here but still count below: three lectures of which two are
  // dated give "3 lectures until" the later of the two days.
  const days = lectures.flatMap((lecture) => dayOfLecture(lecture) ?? []).sort();
  const date = days.at(-1);
  if (lectures.length === 0) {
    return materialCount === 1
      ? translate("1 document")
      : translate("{{count, number}} documents", { count: materialCount });
  }
  const count =
    lectures.length === 1
      ? translate("1 lecture")
      : translate("{{count, number}} lectures", { count: lectures.length });
  return date ? translate("{{lectures}} until {{date}}", { lectures: count, date: formatDay(date) }) : count;
}

export async function quizOnMissedCards(examZib: ZibObject): Promise<void> {
  const cards = await Cards(examZib.owner).findManyAsync(await allCardsOfExam(examZib));
  // A card that has no such number yet counts as not missed.
  const missedIds = cards.filter(({ timesWrongInRow }) => (timesWrongInRow ?? 0) > 0).map(({ zibId }) => zibId);
  // Several cards can belong to one zib, so ids are made unique first: a, a, b asks for two.
  const missed = await getZibCollection(examZib.owner).findManyAsync([...new Set(missedIds)]);
  if (missed.length === 0) return void toast.info(translate("There is no card that you missed the last time."));
  examPractice().startMissedCardsQuiz(examZib, missed);
}
