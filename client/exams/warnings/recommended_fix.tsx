/*
 * Draws a chart of an exam's schedule as it is beside the one that the recommended fix would give.
 * The deck is looked up reactively, its config forms the key for the planning, and the result goes
 * to the chart as a whole.
 */
import type { ReactElement } from "react";
import { examPlanner } from "#client/cards/exams/exam_planner.ts";
import { computeExamSchedulerWarningFixOptions } from "#client/cards/exams/warning_fixes.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ExamChart } from "../chart/exam_chart.tsx";
import { usePlan } from "../setup/use_plan.ts";

const SIZE = { width: 520, height: 72 };

/** The days to come with what "Catch up" adds to them. Nothing until that is worked out. */
export function RecommendedFix({ examId, owner }: { examId: string; owner: string }): ReactElement | null {
  const deck = useReactive(
    () => getZibCollection(owner).findOneAsyncReactive(examId),
    [examId, owner],
    "RecommendedFix",
  );
  return deck ? <FixChart deck={deck} /> : null;
}

function FixChart({ deck }: { deck: ZibObject }): ReactElement | null {
  const config = useReactive(() => (deck.reactOnUpdates() ?? deck).getExamConfig(), [deck], "FixChart");
  // The key holds the content of the config, so a changed config is planned anew. The assertions
  // on `config` below rely on nothing being planned while the key is undefined.
  const { plan } = usePlan(config && JSON.stringify([deck._id, config]), async (askedBy) => {
    const { recommendedAction } = await computeExamSchedulerWarningFixOptions(deck, config!, { askedBy });
    // Without a recommendation there is no plan, and the chart is left out.
    if (!recommendedAction) return undefined;
    const scheduleOf = (each: typeof recommendedAction.config) =>
      examPlanner.schedule(deck._id, deck.owner, each, { askedBy });
    // One after the other: the second schedule starts only when the first is done.
    const [baseline, schedule] = [await scheduleOf(config!), await scheduleOf(recommendedAction.config)];
    return { baseline, schedule, config: recommendedAction.config };
  });
  return plan ? (
    <div className="basis-full pt-4">
      <ExamChart {...plan} size={SIZE} />
    </div>
  ) : null;
}
