import { expect, test } from "vitest";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/durations.ts";
import { simulateExam } from "./exam_simulation.ts";
import { type CardToPlan, prepareCard } from "./prepared_card.ts";

const now = new Date(2026, 0, 5, 10).getTime();
const scheduler = { schedulerType: SchedulerType.FSRS };

function exam(cards: CardToPlan[], days: number, config: Record<string, unknown> = {}) {
  return {
    examId: "exam",
    config: normalizeExamConfig(config, new Date(2026, 0, 5 + days, 12)),
    scheduler,
    cards: cards.map((card) => prepareCard(card, scheduler)),
    now,
    reviewStartDay: days - Math.floor(Math.min(21, Math.max(1, days / 3))),
  };
}
const reviewed = (count: number, lastDaysAgo: number, dueInDays: number): CardToPlan[] =>
  Array.from({ length: count }, (_, i) => ({
    _id: `${dueInDays}-${String(i).padStart(5, "0")}`,
    history: [
      { date: now - (lastDaysAgo + 3) * ONE_DAY_MS, score: RepetitionScore.GOOD },
      { date: now - lastDaysAgo * ONE_DAY_MS, score: RepetitionScore.GOOD },
    ],
    nextTime: now + dueInDays * ONE_DAY_MS,
  }));

test("look", async () => {
  for (const [name, cards, days, config] of [
    ["300 overdue 60d 30-45", reviewed(300, 30, -10), 60, { dailyGoalRangeMin: 43 }],
    [
      "1500 new 60d",
      Array.from({ length: 1500 }, (_, i) => ({ _id: `n${i}`, history: [], nextTime: now })),
      60,
      { dailyGoalRangeMin: 80 },
    ],
    ["30 of which 12 after", [...reviewed(10, 10, 0), ...reviewed(8, 1, 5), ...reviewed(12, 1, 40)], 20, {}],
  ] as const) {
    const t = performance.now();
    const input = exam([...cards], days, config);
    const run = await simulateExam(input);
    const per = Array.from({ length: days }, (_, d) => run.answers.filter((a) => a.day === d).length);
    console.log(
      name,
      per.join(" "),
      "out",
      run.daysOutOfRange.join(),
      "placed",
      run.placedInReview,
      Object.values(run.nextDateToStorePerCard)
        .map((x) => x.dayNumber)
        .join(),
      "never",
      run.neverPracticed.length,
      "stale",
      run.answers.filter((a) => a.isAfterStale).length,
      Math.round(performance.now() - t),
      "ms",
    );
  }
  expect(1).toBe(1);
});
