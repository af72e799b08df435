import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";

/** Where follow-ups stand that came when the student had gone on: behind these questions. */
export type FollowUpAnchors = ReadonlyMap<number, number>;

/**
 * The questions by their places in the exam, as they are asked: each follow-up behind its question. What was taken out is not
 * among them, nor are its follow-ups.
 */
export function questionOrder(
  questions: readonly PracticeExamQuestion[],
  anchors: FollowUpAnchors = new Map(),
): number[] {
  const isAsked = (index: number) => !!questions[index] && !questions[index].removedByCourseRule;
  const all = questions.map((_, index) => index).filter(isAsked);
  const followUps = all.filter((index) => questions[index]!.followUpOf !== undefined);
  const behind = (index: number): number[] => [
    ...followUps.filter((each) => questions[each]!.followUpOf === index && !anchors.has(each)),
    ...followUps.filter((each) => anchors.get(each) === index && isAsked(questions[each]!.followUpOf!)),
  ];
  const withFollowUps = (index: number): number[] => [index, ...behind(index).flatMap(withFollowUps)];
  return all.filter((index) => questions[index]!.followUpOf === undefined).flatMap(withFollowUps);
}

/** For a follow-up that has come now. Nothing when it can stand right behind its question. It never parts questions on one case. */
export function anchorOfFollowUp(
  questions: readonly PracticeExamQuestion[],
  order: readonly number[],
  followUp: number,
  current: number,
): number | undefined {
  const main = questions[followUp]?.followUpOf;
  const [mainAt, currentAt] = [order.indexOf(main ?? -1), order.indexOf(current)];
  if (mainAt < 0 || currentAt <= mainAt) return undefined;
  let at = currentAt;
  const setOf = (place: number) => questions[order[place] ?? -1]?.questionSet?.id;
  while (setOf(at) !== undefined && setOf(at + 1) === setOf(at)) at++;
  return order[at];
}

/**
 * Where going to a question leads: the stages of a case are answered in their order, so an earlier one that is still open comes
 * first.
 */
export function reachableQuestion(
  questions: readonly PracticeExamQuestion[],
  index: number,
  isAnswered: (index: number) => boolean,
): number {
  const set = questions[index]?.questionSet;
  if (set?.kind !== "case") return index;
  const earlier = questions
    .map(({ questionSet }, each) => ({
      each,
      position: questionSet?.id === set.id ? questionSet.position : set.position,
    }))
    .filter(({ each, position }) => position < set.position && !isAnswered(each));
  return earlier.sort((one, other) => one.position - other.position)[0]?.each ?? index;
}
