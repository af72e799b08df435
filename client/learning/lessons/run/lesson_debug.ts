import { z } from "zod";
import { pipelinePath, requestFromPipeline, toPipelineRequestError } from "#client/ai_calls/runs/pipeline_requests.ts";
import { idInPath } from "#client/storage/backend/backend_request.ts";
import { readEventStream } from "#client/storage/backend/event_stream.ts";
import { LESSON_PIPELINE } from "./lesson_run.ts";

/*
 * What support needs to find out what has gone wrong with a lesson. Nothing of it is shown.
 */

/** The calls that the backend has recorded for it. */
async function getLessonCalls(lessonKey: string): Promise<unknown[]> {
  const answer = await requestFromPipeline(pipelinePath(LESSON_PIPELINE, "lesson-calls"), { data: { lessonKey } });
  return z.object({ calls: z.array(z.unknown()) }).parse(answer).calls;
}

const Snapshot = z.object({
  output: z.looseObject({ triggerDebugNodesByKey: z.unknown() }),
  debug: z.looseObject({ nodes: z.array(z.unknown()).catch([]) }).optional(),
});

/** What the steps of its run have said. Only the beginning of the stream is read. */
async function readLessonRunSnapshot(runId: string): Promise<object | undefined> {
  const reading = new AbortController();
  let found: object | undefined;
  const stream = readEventStream(pipelinePath(LESSON_PIPELINE, "runs", idInPath(runId), "stream"), {
    data: {},
    headers: {},
    signal: reading.signal,
    failureOf: toPipelineRequestError,
    onEvent(event) {
      const read = event.t === "snapshot" ? Snapshot.safeParse(event).data : undefined;
      if (!read) return;
      found = { triggers: read.output.triggerDebugNodesByKey, steps: read.debug?.nodes };
      reading.abort();
    },
  });
  await stream.catch((error) => {
    if (!found) throw error;
  });
  return found;
}

/** As much as there is: a report goes out without it too. */
export async function describeLessonForSupport(lessonKey: string, runId: string | undefined): Promise<string> {
  const [calls, run] = await Promise.all([
    getLessonCalls(lessonKey).catch(() => []),
    runId ? readLessonRunSnapshot(runId).catch(() => undefined) : undefined,
  ]);
  return JSON.stringify({ calls, run });
}
