/*
 * Shows how many cards of one exam are left to practise today, with buttons to learn new ones and
 * to start. The exam's due cards go through getQueueGoalDisplay, and the resulting count decides
 * both the heading and whether the practice button appears.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon } from "#client/ui/icons/icons.ts";
import { useCardCounts } from "../card_counts.ts";
import { practiseDocument } from "../document_practice.ts";
import { getQueueGoalDisplay } from "../goal/queue_goal.ts";
import { LearnNewButton } from "./learn_new_button.tsx";

/** An exam's part of the day. */
export function ExamToday({ exam }: { exam: ZibObject }): ReactElement {
  const { due } = useCardCounts(exam);
  // As subQueueId is the exam itself, this is the count for its part of the goal and can differ
  // from due. The hook's dependencies include due because it is a plain value here, which tracking
  // wouldn't notice.
  const count = useReactive(
    () => getQueueGoalDisplay({ knowledgeBaseId: exam.owner, numberOfCards: due, subQueueId: exam._id }).displayCount,
    [exam, due],
    "ExamToday",
  );
  return (
    <section className="flex min-h-9 flex-wrap items-center gap-2 text-ui">
      <h2 className="me-auto font-semibold">
        {count > 0
          ? translate("{{count, number}} cards to practise today", { count })
          : translate("Nothing is due now")}
      </h2>
      <LearnNewButton exam={exam} />
      {count > 0 && (
        <Button kind="primary" startEnhancer={LayersIcon} onClick={() => void practiseDocument(exam, "due")}>
          {translate("Practise {{count, number}}", { count })}
        </Button>
      )}
    </section>
  );
}
