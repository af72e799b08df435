/*
 * Plays the server side of pipeline runs for tests. Starting a run stores it and sets off a loop
 * that takes one step at a time from its queue, patches the output and logs the change as an
 * event. Streams read that log at their own pace, so a run goes on without any reader, and several
 * readers can follow one run. Continue, status, trigger and cancel requests find the run by its id
 * in a map that belongs to one call of pipelineAnswers.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { applyPipelineOutputPatch, type OutputOperation } from "#client/ai_calls/runs/pipeline_output.ts";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import { runSteps } from "./admin_ai_answers.ts";
import { writtenFlashcards } from "./ai_answers.ts";
import { type Answers, refusal } from "./answers.ts";
import { lessonCalls, lessonSteps, quickOcclusionSteps } from "./lesson_answers.ts";
import { appliedQuestions, examStyleSteps } from "./quiz_answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** What a run does one after the other: changes of its output, or a stop after which it can go on. After a "pause" it keeps its name. */
export type RunStep = OutputOperation[] | "interrupt" | "pause";

/**
 * The steps are a queue that shrinks as the run works, while the events are a log that only grows.
 * Readers keep their own position in that log.
 */
interface Run {
  id: string;
  output: unknown;
  steps: RunStep[];
  status: "running" | "done" | "interrupted" | "cancelled";
  /**
   * The run that took over after an interrupt. Once set it stays, so asking twice to continue
   * gives the same id.
   */
  continuedAs?: Run;
  keepsName?: boolean;
  events: StreamEvent[];
  valueByCall: Map<string, unknown>;
}

const STEP_MS = 20;

/** What runs do when a test says nothing else. */
const stepsByPipeline: Record<string, (input: any) => RunStep[]> = {
  "ai-flashcards"({ args }) {
    // The draft arrives in ten growing pieces. With a length of 25 they end at 3, 5, 8, 10, 13 and
    // so on up to 25. Rounding up makes the last piece the whole draft, and a short draft just
    // repeats some lengths.
    const draft = writtenFlashcards(args ?? {});
    const lengths = Array.from({ length: 10 }, (_, i) => Math.ceil((draft.length * (i + 1)) / 10));
    return lengths.map((length) => [{ op: "set", path: ["draft"], value: draft.slice(0, length) }]);
  },
  "interactive-learn": (input) => lessonSteps(input),
  "interactive-learn-quick-occlusions": quickOcclusionSteps,
  "learn-pdf-exam-style-quiz": examStyleSteps,
};

/**
 * Runs that work on while nobody follows them. `reply(pipeline, steps)` says what they do, `reply(trigger, …)` what a trigger answers:
 * `{ ops, value }`.
 */
export function pipelineAnswers(backend: TestBackend): Answers {
  const runs = new Map<string, Run>();
  const runIdsByStart = new Map<string, string>();

  const begin = (output: unknown, steps: RunStep[]) => {
    const run: Run = { id: randomUUID(), output, steps, status: "running", events: [], valueByCall: new Map() };
    runs.set(run.id, run);
    // Not awaited, so the id is answered at once while the run works on in the background.
    void work(run);
    return run;
  };

  return {
    "/prompt_pipelines/:pipeline/runs"(call) {
      const { startId } = call.body;
      // A start that is sent again with the same startId gets the run that it already has, not a
      // second one.
      if (!runIdsByStart.has(startId)) {
        const usual = stepsByPipeline[call.params.pipeline]?.(call.body.input) ?? [];
        const steps = backend.replyTo(call.params.pipeline, call, usual) as RunStep[];
        // The steps are copied because the run shifts them out of its array. Without the copy, a
        // list that a test holds on to would be emptied by the first run.
        runIdsByStart.set(startId, begin({}, [...steps]).id);
      }
      return { body: { runId: runIdsByStart.get(startId) } };
    },
    "/prompt_pipelines/:pipeline/runs/:run/continue"({ params }) {
      const run = runs.get(params.run);
      if (!run) return { refuse: "NOT_FOUND" };
      if (run.keepsName) {
        if (run.status === "interrupted") {
          // The status has to change before the loop is started, as the loop checks it at once and
          // would end. It also keeps a second request from starting a second loop.
          run.status = "running";
          void work(run);
        }
        return { body: { runId: run.id } };
      }
      // The new run begins with the output so far and takes over the same array of steps, from
      // which the finished ones and the interrupt are already gone.
      run.continuedAs ??= begin(run.output, run.steps);
      return { body: { runId: run.continuedAs.id } };
    },
    "/prompt_pipelines/:pipeline/runs/:run/status"({ params }) {
      const run = runs.get(params.run);
      if (!run) return { refuse: "NOT_FOUND" };
      const status = run.status === "running" || run.status === "done" ? run.status : "failed";
      return { body: { status, interrupted: run.status === "interrupted", inputsExpired: false } };
    },
    "/prompt_pipelines/:pipeline/runs/:run/stream"({ params }) {
      const run = runs.get(params.run);
      return run ? { events: follow(run) } : { refuse: "NOT_FOUND" };
    },
    async "/prompt_pipelines/:pipeline/runs/:run/triggers"(call) {
      const run = runs.get(call.params.run);
      const { callId, name } = call.body;
      if (!run) return { refuse: "NOT_FOUND" };
      if (run.status === "interrupted") return { refuse: "PROMPT_PIPELINE_RUN_INTERRUPTED" };
      // The answer is kept by callId, so a trigger that is sent again gets the same value and its
      // operations are not applied twice.
      if (!run.valueByCall.has(callId)) {
        const { ops, value } = backend.replyTo(name, call, {}) as { ops?: OutputOperation[]; value?: unknown };
        run.valueByCall.set(callId, { ops, value });
        if (ops) change(run, ops);
      }
      const { ops, value } = run.valueByCall.get(callId) as { ops?: OutputOperation[]; value?: unknown };
      // The caller gets the operations here, and whoever follows the run gets them from its event
      // log too.
      return { events: [...(ops ? [{ t: "ops", ops }] : []), { t: "done", value }] };
    },
    "/prompt_pipelines/:pipeline/cancel"({ body }) {
      const run = runs.get(body.runId);
      if (run) run.status = "cancelled";
      return { body: {} };
    },
    "/prompt_pipelines/:pipeline/images": () => ({ body: { imageId: randomUUID() } }),
    "/prompt_pipelines/:pipeline/calls/:name"(call) {
      const { name } = call.params;
      return { body: { result: backend.replyTo(name, call, lessonCalls[name]?.(call.body.args)) } };
    },
    "/prompt_pipelines/:pipeline/lesson-calls": () => ({ body: { calls: [] } }),
    "/prompt_pipelines/:pipeline/pdf-quiz-application": ({ body }) => ({ body: { questions: appliedQuestions(body) } }),
  };
}

async function work(run: Run): Promise<void> {
  while (run.status === "running") {
    await sleep(STEP_MS);
    // A stop is taken out of the queue like any other step. With [a, "pause", b] the loop applies
    // a, ends at the pause, and begins with b when it is started again. An empty queue means that
    // the run is done.
    const step = run.steps.shift();
    if (step === "interrupt" || step === "pause") {
      run.status = "interrupted";
      run.keepsName = step === "pause";
    } else if (step) change(run, step);
    else run.status = "done";
  }
}

function change(run: Run, ops: OutputOperation[]): void {
  run.output = applyPipelineOutputPatch(run.output, ops);
  run.events.push({ t: "ops", ops });
}

/** All there is, then what comes. */
async function* follow(run: Run): AsyncGenerator<StreamEvent> {
  // The position and the snapshot are taken with no await between them. So what the snapshot holds
  // is not sent again, and what comes later is not missed.
  let sent = run.events.length;
  yield { t: "snapshot", runId: run.id, output: run.output, debug: { nodes: runSteps } };
  while (true) {
    // The log is emptied before the status is looked at, so the last changes go out ahead of the
    // closing event.
    while (sent < run.events.length) yield run.events[sent++];
    if (run.status === "done") return yield { t: "done" };
    if (run.status !== "running") {
      const code = run.status === "interrupted" ? "PROMPT_PIPELINE_RUN_INTERRUPTED" : "CANCELLED";
      return yield { t: "failed", error: refusal(code).body.error };
    }
    await sleep(STEP_MS / 4);
  }
}
