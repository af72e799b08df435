import { useEffect, useState } from "react";
import { giveUpExamPlans } from "#client/cards/exams/exam_planner.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";

export interface PlanState<T> {
  /** The last one, also while the next is being worked out. */
  plan?: T;
  isComputing: boolean;
  hasFailed: boolean;
  retry(): void;
}

const LONGEST_WAIT_MS = 30_000;
/** An import, or a disk that takes nothing, may keep them for minutes. Who has waited once does not wait again at each answer. */
let areCardsLate = false;

/** Notes that were just pasted get their cards a moment later, and a plan without them would ask for too little each day. */
export async function untilCardsAreMade(): Promise<void> {
  if (areCardsLate) return;
  // Whoever makes them has told of a failure.
  const made = waitUntilFinishedAllConsumerJobs().catch(() => {});
  await orAfter(LONGEST_WAIT_MS, made, () => {
    areCardsLate = true;
    void made.then(() => {
      areCardsLate = false;
    });
  });
}

/**
 * Has a plan worked out whenever `key` changes; nothing without one. What nobody waits for any more is given up, and the worker
 * is free again.
 */
export function usePlan<T>(key: string | undefined, compute: (askedBy: string) => Promise<T>): PlanState<T> {
  const [state, setState] = useState<{ plan?: T; key?: string; hasFailed: boolean }>({ hasFailed: false });
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that `compute` reads
  useEffect(() => {
    if (key === undefined) return;
    const askedBy = generateId();
    let isWanted = true;
    setState(({ plan }) => ({ plan, hasFailed: false }));
    untilCardsAreMade()
      .then(() => compute(askedBy))
      .then(
        (plan) => isWanted && setState({ plan, key, hasFailed: false }),
        (error) => {
          if (!isWanted) return;
          captureException(error, { tags: { context: "examPlan" } });
          setState(({ plan }) => ({ plan, hasFailed: true }));
        },
      );
    return () => {
      isWanted = false;
      inBackground(giveUpExamPlans(askedBy));
    };
  }, [key, attempt]);
  return {
    plan: state.plan,
    isComputing: key !== undefined && state.key !== key && !state.hasFailed,
    hasFailed: state.hasFailed,
    retry: () => setAttempt((count) => count + 1),
  };
}
