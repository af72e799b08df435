/*
 * Has the heavy worker refresh the exams of the current knowledge base, and remembers when it last
 * asked so that throttled callers can skip it.
 */
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { getDateBucket } from "../learning_days.ts";

const refreshInWorker = registerHeavyFunction<[owner: string], void>("refreshExams", { mayRepeat: true });
const THROTTLE_MS = 5 * ONE_MINUTE_MS;
let lastCheck = { time: 0, dateBucket: "" };

/** Brings warnings and progress of all exams up to date. With `throttled`, once in five minutes is enough. */
export async function checkIfBehindOnExams({ throttled = false }: { throttled?: boolean } = {}): Promise<void> {
  // A new date bucket ends the pause early: asked again two minutes later but on the next learning
  // day, it runs.
  const isEarly = currentTimeMs() - lastCheck.time < THROTTLE_MS && lastCheck.dateBucket === getDateBucket();
  if (throttled && isEarly) return;
  lastCheck = { time: currentTimeMs(), dateBucket: getDateBucket() };
  await refreshInWorker(currentKnowledgeBaseId());
}
