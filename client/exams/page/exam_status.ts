import type { LearnNewStatus } from "#client/cards/learning_plan/exam_content.ts";
import { translate } from "#client/runtime/translate.ts";

export interface ExamStatusBadge {
  label: string;
  tooltip?: string;
  isWarning: boolean;
}

/** How the day stands: first what is due, then what is new. Only who has done both, and keeps to the plan, is on track. */
export function examStatusOf(dueReviews: number, newContent: LearnNewStatus | undefined): ExamStatusBadge {
  if (dueReviews > 0) return { label: translate("Study more today"), isWarning: true };
  if (!newContent?.isWarning) return { label: translate("On Track"), isWarning: false };
  const { kind, label, tooltip } = newContent;
  return { label: kind === "study_more_today" ? translate("Learn more today") : label, tooltip, isWarning: true };
}
