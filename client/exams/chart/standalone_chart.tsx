import { type ReactElement, useState } from "react";
import { examPlanner } from "#client/cards/exams/exam_planner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { usePlan } from "../setup/use_plan.ts";
import { ExamChart, type ExamChartProps } from "./exam_chart.tsx";

interface StandaloneExamChartProps {
  deck: ZibObject;
  size?: ExamChartProps["size"];
}

/** The plan of an exam. The user can mark days as missed, to see what would follow: nothing of it is kept. */
export function StandaloneExamChart({ deck, size }: StandaloneExamChartProps): ReactElement | null {
  const [missedDays, setMissedDays] = useState<readonly string[]>([]);
  const config = useReactive(() => (deck.reactOnUpdates() ?? deck).getExamConfig(), [deck], "StandaloneExamChart");
  const shown = config && { ...config, suppressedPracticeDateStringsForPreview: missedDays };
  const { plan } = usePlan(shown && JSON.stringify([deck._id, shown]), (askedBy) =>
    examPlanner.schedule(deck._id, deck.owner, shown!, { askedBy }),
  );
  // On the day of the exam nothing is planned any more.
  const hasCards = Object.values(plan?.practiceCountPerDay ?? {}).some((counts) => Object.keys(counts).length > 0);
  if (!config || !plan || (!hasCards && missedDays.length === 0)) return null;
  const toggle = (day: string) =>
    setMissedDays((days) => (days.includes(day) ? days.filter((each) => each !== day) : [...days, day]));
  return <ExamChart schedule={plan} config={config} missedDays={missedDays} onToggleMissedDay={toggle} size={size} />;
}
