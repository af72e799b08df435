/*
 * Works out how long a mock exam may take and counts that time down on the screen. The timer keeps
 * no time itself: it polls the clock it is given and compares it with the limit.
 */
import { type ReactElement, useEffect } from "react";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { usePolling } from "#client/ui/hooks/use_polling.ts";
import type { ExamClock } from "../exam/exam_clock.ts";
import { getQuizExamCatalog } from "../writing/exam_catalog.ts";
import { examStyleKey } from "../writing/quiz_options.ts";

const SECONDS_PER_QUESTION = 90;

/** As long as the exam gives for so many questions. `count`: without those that are left out. */
export function limitOfMockExam({ generationOptions: { examStyle } }: PracticeExam, count: number): number {
  // Without a style, or with one that the catalog doesn't have, 90 seconds count for each
  // question: 10 questions give 900,000 ms, a quarter of an hour.
  const entry = getQuizExamCatalog().find(({ style }) => examStyle && examStyleKey(style) === examStyleKey(examStyle));
  return (entry?.secondsPerQuestion ?? SECONDS_PER_QUESTION) * count * 1000;
}

interface SessionMockExamTimerProps {
  clock: ExamClock;
  limitMs: number;
  /** Once, when nothing is left. */
  onTimeUp(): void;
}

export function SessionMockExamTimer({ clock, limitMs, onTimeUp }: SessionMockExamTimerProps): ReactElement {
  // Rounded up, so that 400 ms still show as one second and zero means that nothing is left.
  const secondsLeft = () => Math.ceil((limitMs - clock.elapsedMs()) / 1000);
  const text = usePolling(() => minutesAndSeconds(secondsLeft()), 200);
  const isLate = usePolling(() => secondsLeft() < 60, 200) ?? false;
  const end = useLatestRef(onTimeUp);
  const isUp = text === "0:00";
  // Runs when `isUp` changes, not at each poll. The ref keeps a new callback from running it
  // again.
  useEffect(() => {
    if (isUp) end.current();
  }, [isUp, end]);
  return (
    <span role="timer" className={`flex gap-1.5 tabular-nums ${isLate ? "zq-clr-content-danger" : ""}`}>
      <span className="text-sm">{translate("Time left")}</span>
      <strong className="font-semibold">{text}</strong>
    </span>
  );
}
