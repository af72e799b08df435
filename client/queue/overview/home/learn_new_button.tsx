/*
 * Shows a button that starts today's new cards of one exam, and nothing while the item is loading
 * or when none remain.
 */
import type { ReactElement } from "react";
import { getLearnedByExam, getLearnNewItem, progressOf } from "#client/cards/learning_plan/exam_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { learnNewCards, useLearningPlans } from "./new_exam_content.tsx";

/** Today's part of what is still to be learnt for the exam. */
export function LearnNewButton({ exam }: { exam: ZibObject }): ReactElement | null {
  const plans = useLearningPlans();
  // getLearnNewItem does not take plans, but the item must be worked out again when a plan changes
  // or a new day begins, and that is when this string differs.
  const item = useAsync(() => getLearnNewItem(exam), [exam, plans]);
  const count = useReactive(
    () => (item ? progressOf(item, getLearnedByExam(exam.owner), "day").remaining : 0),
    [item],
    "LearnNewButton",
  );
  if (count === 0) return null;
  return (
    <Button className="ms-auto" onClick={() => void learnNewCards(exam, count)}>
      {translate("Learn {{count, number}} new", { count })}
    </Button>
  );
}
