/*
 * Sends one question about a lesson to the pipeline's backend and checks what comes back. The
 * caller names the call and passes a zod schema as `result`; the schemas below are plain values of
 * that kind. Nothing is kept between calls.
 */
import { z } from "zod";
import { pipelinePath, requestFromPipeline } from "#client/ai_calls/runs/pipeline_requests.ts";
import { LESSON_PIPELINE, refusePrivate } from "./lesson_run.ts";
import type { LessonSource } from "./lesson_source.ts";

interface LessonCall<Schema> {
  /** From which the texts come. */
  source: LessonSource;
  lessonKey: string;
  args: unknown;
  result: Schema;
  signal?: AbortSignal;
}

/** Small questions about a lesson, outside of its runs. */
export async function callForLesson<Schema extends z.ZodType>(
  name: string,
  { source, lessonKey, args, result, signal }: LessonCall<Schema>,
): Promise<z.output<Schema>> {
  // Comes before the request is built, so for a private source nothing is sent and the promise
  // rejects.
  refusePrivate(source.zib);
  const headers = { "x-kessaro-lesson": lessonKey, "x-kessaro-lesson-mode": "lesson" };
  const request = { data: { lessonKey, args }, headers, signal };
  const answer = await requestFromPipeline(pipelinePath(LESSON_PIPELINE, "calls", name), request);
  // The inner parse takes the answer out of its `{ result }` envelope, the outer one checks it
  // with the caller's schema. Either throws if the shape does not fit, so callers have to expect a
  // rejection here too.
  return result.parse(z.object({ result: z.unknown() }).parse(answer).result);
}

export const LessonFocus = z.object({
  /** Keys of topics. */
  skip: z.array(z.string()),
  focus: z.array(z.string()),
  /** What was asked for and is not in the section. */
  missing: z.array(z.string()),
});

const text = z.string();

export const RepeatBackPlan = z.object({
  topics: z.array(z.object({ title: text })),
  targets: z.array(z.object({ topic: text, point: text, question: text, hint: text.optional() })),
  fallback: z.boolean().optional(),
});

/**
 * The bare `text` in `add` and `edit` is both the name of the field and its schema.
 */
export const RepeatBackEdits = z.object({
  add: z.array(z.object({ topic: z.number().optional(), under: text.optional(), text })),
  remove: z.array(text),
  edit: z.array(z.object({ id: text, text })),
});

export const RepeatBackGrades = z.object({
  marks: z.array(
    z.object({
      id: text,
      mark: z.enum(["right", "almost", "wrong"]),
      fix: text.optional(),
      page: z.number().optional(),
      explanation: text.optional(),
      wrongParts: z.array(text).optional(),
      rightParts: z.array(text).optional(),
    }),
  ),
  /** Points of the plan that were said. */
  covered: z.array(text),
});
