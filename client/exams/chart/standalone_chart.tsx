import { type ReactElement, useState } from "react";
import { examPlanner } from "#client/cards/exams/exam_planner.ts";
import { getDateBucket, getStartOfDay } from "#client/cards/learning_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { usePlan } from "../setup/use_plan.ts";
import type { PracticedDays } from "./chart_layout.ts";
import { ExamChart, type ExamChartProps } from "./exam_chart.tsx";

interface StandaloneExamChartProps {
  deck: ZibObject;
  size?: ExamChartProps["size"];
  /** Begins with the first day of the plan. */
  hasPast?: boolean;
}

/** How many cards were practised on each day since the exam was planned. */
async function loadPast(deck: ZibObject, since: number): Promise<PracticedDays> {
  const cards = await deck.allCardsInDeck({ onlyDueCards: false });
  const cardsPerDay = new Map<string, number>();
  for (const { history } of cards) {
    const answers = history.filter(({ date, score }) => date >= since && isGradeScore(score));
    for (const day of new Set(answers.map(({ date }) => getDateBucket(date)))) {
      cardsPerDay.set(day, (cardsPerDay.get(day) ?? 0) + 1);
    }
  }
  return { firstDay: getStartOfDay(since), cardsPerDay };
}

/** The plan of an exam. The user can mark days as missed, to see what would follow: nothing of it is kept. */
export function StandaloneExamChart({ deck, hasPast, size }: StandaloneExamChartProps): ReactElement | null {
  const [missedDays, setMissedDays] = useState<readonly string[]>([]);
  const config = useReactive(() => (deck.reactOnUpdates() ?? deck).getExamConfig(), [deck], "StandaloneExamChart");
  const shown = config && { ...config, suppressedPracticeDateStringsForPreview: missedDays };
  const { plan } = usePlan(shown && JSON.stringify([deck._id, shown]), (askedBy) =>
    examPlanner.schedule(deck._id, deck.owner, shown!, { askedBy }),
  );
  const since = hasPast ? config?.firstConfiguredAt : undefined;
  const past = useAsync(async () => (since ? loadPast(deck, since) : undefined), [deck, since]);
  // On the day of the exam nothing is planned any more.
  const hasCards = Object.values(plan?.practiceCountPerDay ?? {}).some((counts) => Object.keys(counts).length > 0);
  if (!config || !plan || (!hasCards && missedDays.length === 0)) return null;
  const toggle = (day: string) =>
    setMissedDays((days) => (days.includes(day) ? days.filter((each) => each !== day) : [...days, day]));
  return <ExamChart schedule={plan} {...{ config, missedDays, past, size }} onToggleMissedDay={toggle} />;
}
