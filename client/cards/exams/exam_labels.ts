import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { getPracticedByScopeForTodayIncludingPending } from "../goals/daily_goal.ts";
import { getDateBucket } from "../learning_days.ts";
import { type LearnedByExam, type LearnNewItem, learnNewStatusOf } from "../learning_plan/exam_content.ts";
import type { ExamProgressSnapshot } from "./exam_check.ts";
import { getVisibleExamWarningForExam } from "./exam_warnings.ts";

/** How an exam stands, in one line. */
export interface ExamLabel {
  /** Of all answers that it takes until the exam. */
  percent: number;
  statusLabel: string;
  isWarning: boolean;
}

type ProgressFigures = Pick<
  ExamProgressSnapshot,
  | "computedAt"
  | "interactionsDoneAtComputation"
  | "interactionsDoneTodayAtComputation"
  | "estimatedRemainingInteractions"
>;

/** The snapshot is some hours old: what was answered since counts too, and what is due has to be done at least. */
export function examProgressPercent(snapshot: ProgressFigures, practicedToday: number, dueCards: number): number {
  const { estimatedRemainingInteractions, interactionsDoneAtComputation, interactionsDoneTodayAtComputation } =
    snapshot;
  const isOfToday = getDateBucket(snapshot.computedAt) === getDateBucket();
  const since = Math.max(0, practicedToday - (isOfToday ? interactionsDoneTodayAtComputation : 0));
  const done = interactionsDoneAtComputation + since;
  const remaining = Math.max(dueCards, estimatedRemainingInteractions - since);
  return done + remaining === 0 ? 0 : Math.round((100 * done) / (done + remaining));
}

interface CardsOfToday {
  due: number;
  /** Of the exam's part of the day. */
  remaining: number;
}

/** Reactive. `items`: what exams ask to be learnt for the first time. */
export function getExamLabel(
  deck: ZibObject,
  { due, remaining }: CardsOfToday,
  items: readonly LearnNewItem[],
  learned: LearnedByExam,
): ExamLabel {
  const { _id, owner } = deck;
  const snapshot = deck.getExamProgressSnapshot() as ExamProgressSnapshot | undefined;
  const practicedToday = (getPracticedByScopeForTodayIncludingPending(owner)[_id] ?? 0) + (learned.today[_id] ?? 0);
  const percent = snapshot ? examProgressPercent(snapshot, practicedToday, due) : 0;
  if (getVisibleExamWarningForExam(_id, "behind_on_schedule", owner)) {
    return { percent, statusLabel: translate("Needs attention"), isWarning: true };
  }
  // Only who has done the day's part is on track, as on the exam's own page.
  if (remaining > 0) return { percent, statusLabel: translate("Study more today"), isWarning: true };
  const own = items.filter((item) => item.deck._id === _id);
  const status = learnNewStatusOf(own, learned);
  return { percent, statusLabel: status?.label ?? translate("On track"), isWarning: !!status?.isWarning };
}
