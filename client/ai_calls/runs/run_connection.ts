import { z } from "zod";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { getDisabledAiFeatureMessage } from "#client/settings/ai_feature_tree.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { idInPath, NO_BACKEND, refuseWithoutBackend } from "#client/storage/backend/backend_request.ts";
import { BROKEN_STREAM, readEventStream, type StreamEvent } from "#client/storage/backend/event_stream.ts";
import { getLongPollingRetryDelayMs, LONG_POLLING_JOB_BUSY } from "#client/storage/backend/long_polling_jobs.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { type AboutNotes, isAnyPrivate, privateNotesRefusal, untilPrivacyIsKnown } from "../calls/may_use_ai.ts";
import { applyPipelineOutputPatch, type OutputOperation } from "./pipeline_output.ts";
import {
  getPromptPipelineFeature,
  PipelineError,
  pipelinePath,
  RUN_INTERRUPTED,
  requestFromPipeline,
  toPipelineFailure,
  toPipelineRequestError,
} from "./pipeline_requests.ts";
import { recordRun } from "./recent_runs.ts";
import { type RunState, RunStore } from "./run_store.ts";

/** What a new run begins with, or the run that is there already. */
export type RunOptions = (
  | { input: Record<string, unknown> /** The notes from which its texts come. */; about: AboutNotes }
  | { attachRunId: string }
) & {
  /** The lesson for which it runs. */
  lessonKey?: string;
};

/** Who wants an interrupted run to go on: the program does it once, a person as often as they like. */
export type ContinuedBy = "auto" | "user";

const TRIGGER_RETRY_DELAYS_MS = [2000, 4000, 8000, 15_000, 30_000, 60_000];
const LONGEST_BUSY_MS = 600_000;
/** So long it tries to follow a run without hearing of it. */
const LONGEST_LOSS_MS = 600_000;
const CANCEL_TIME_LIMIT_MS = 15_000;

const startedRun = z.object({ runId: z.string().min(1) });

/**
 * One run of a pipeline: long work of the backend that builds up one output. `start` or `runUntilDone` begins it; `store` has what is
 * known of it, and `stop` ends the following, not the run.
 */
export class PromptPipelineRunConnection {
  readonly store = new RunStore();
  readonly feature;
  private readonly detached = new AbortController();
  private readonly headers: Record<string, string>;
  /** Starts one run only, however often it is sent. */
  private readonly startId = crypto.randomUUID();
  private looping = false;
  /** Ends the request by which the run is followed now. */
  private controller = new AbortController();
  private continuing?: Promise<void>;
  private continuingBy?: ContinuedBy;
  private continueInterruptedBy: ContinuedBy = "auto";
  private readonly continueRequestedRunIds = new Set<string>();
  /** What triggers have set since the stream was asked for. Its snapshot may be older. */
  private setByTriggers: OutputOperation[] = [];
  /** What was copied for the present step, and may be changed. */
  private copies = new WeakSet<object>();

  constructor(
    readonly pipelineId: string,
    private readonly options: RunOptions,
  ) {
    this.feature = getPromptPipelineFeature(pipelineId);
    if ("attachRunId" in options) this.store.runId = options.attachRunId;
    const { lessonKey } = options;
    this.headers = lessonKey ? { "x-kessaro-lesson": lessonKey, "x-kessaro-lesson-mode": "lesson" } : {};
  }

  start(): void {
    if (this.looping || this.detached.signal.aborted) return;
    this.looping = true;
    recordRun(this.pipelineId, this.store);
    void this.follow();
  }

  /** Every wait rejects then. The run itself goes on at the backend. */
  stop(): void {
    this.detached.abort(new DOMException("The run is no longer followed.", "AbortError"));
  }

  /** Ends the run at the backend too. Never fails. */
  async cancel(): Promise<void> {
    const runId = await this.waitForRunId({ timeoutMs: CANCEL_TIME_LIMIT_MS }).catch(() => this.store.runId);
    // First, or whoever waits would hear of a failure.
    this.stop();
    const request = { data: { runId }, headers: this.headers, timeout: CANCEL_TIME_LIMIT_MS };
    if (runId) await requestFromPipeline(pipelinePath(this.pipelineId, "cancel"), request).catch(() => {});
  }

  /** Answers the whole output, and ends the connection in any case. */
  async runUntilDone(onChange?: () => void): Promise<unknown> {
    try {
      const end = this.waitFor(() => {
        onChange?.();
        return this.store.status === "done" ? { value: this.store.output } : undefined;
      });
      if (this.store.status === "running") this.start();
      return await end;
    } finally {
      this.stop();
    }
  }

  /** Nothing when the run is done without a name, or when it takes too long. */
  async waitForRunId({ signal, timeoutMs }: { signal?: AbortSignal; timeoutMs?: number } = {}) {
    const limit = timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs);
    const signals = [signal, limit].filter((given) => given !== undefined);
    try {
      return await this.waitFor(() => {
        const { runId, status } = this.store;
        return runId || status === "done" ? { value: runId || undefined } : undefined;
      }, AbortSignal.any(signals));
    } catch (error) {
      if (!limit?.aborted || error !== limit.reason) throw error;
      return this.store.runId || undefined;
    }
  }

  /** Lets an interrupted run go on. The backend gives it a new id. */
  continueInterrupted(by: ContinuedBy, runId = this.store.runId): Promise<void> {
    if (this.continuing) {
      if (by === "auto" || this.continuingBy === "user") return this.continuing;
      this.continueInterruptedBy = "user";
      return this.continuing.catch(() => this.continueInterrupted("user", runId));
    }
    this.continuingBy = by;
    this.continuing = this.continueInterruptedOnce(by, runId).finally(() => {
      this.continuing = undefined;
    });
    return this.continuing;
  }

  private async continueInterruptedOnce(by: ContinuedBy, runId: string): Promise<void> {
    this.detached.signal.throwIfAborted();
    if (!runId) throw new Error(translate("The run has not started yet."));
    if (this.store.runId && this.store.runId !== runId) return;
    const { error } = this.store;
    if (by === "auto" && ((error && !error.retryable) || this.continueRequestedRunIds.has(runId))) throw error;
    this.continueInterruptedBy = by;
    this.continueRequestedRunIds.add(runId);
    if (this.store.status === "failed") this.store.followAgain();
    if (this.looping) this.controller.abort();
    else this.start();
    // It may also come to its end under the old name.
    const hasEnded = () => !this.looping && this.store.status === "done";
    await this.waitFor(() => (this.store.runId !== runId || hasEnded() ? { value: undefined } : undefined));
  }

  /** Has the run do something more, and answers what comes of it. Repeats what may pass. */
  async runTrigger(trigger: string, args: unknown, signal?: AbortSignal, by: ContinuedBy = "auto"): Promise<unknown> {
    const callId = crypto.randomUUID();
    const ends = AbortSignal.any([this.detached.signal, ...(signal ? [signal] : [])]);
    let hasContinued = false;
    let firstBusyAt: number | undefined;
    let busyWaits = 0;
    const goOn = async (runId?: string) => {
      hasContinued = true;
      await this.continueInterrupted(by, runId);
      ends.throwIfAborted();
    };
    for (let attempt = 0; ; ) {
      ends.throwIfAborted();
      if (!hasContinued && this.store.error?.code === RUN_INTERRUPTED) await goOn();
      this.refuseIfSwitchedOff();
      const { runId } = this.store;
      try {
        return await this.runTriggerOnce(trigger, args, callId, ends);
      } catch (error) {
        ends.throwIfAborted();
        const refused = error instanceof PipelineError ? error : undefined;
        if (!hasContinued && refused?.code === RUN_INTERRUPTED) {
          await goOn(runId);
          continue;
        }
        if (refused?.code === LONG_POLLING_JOB_BUSY) {
          firstBusyAt ??= performance.now();
          if (performance.now() - firstBusyAt < LONGEST_BUSY_MS) {
            await sleep(getLongPollingRetryDelayMs(busyWaits++), ends);
            continue;
          }
        }
        const isLast = attempt >= TRIGGER_RETRY_DELAYS_MS.length;
        if (isLast && !refused?.sentryReported) {
          const message = `Prompt pipeline trigger failed: ${error instanceof Error ? error.message : error}`;
          reportErrorToSentry(message, { tags: { pipelineId: this.pipelineId, trigger } });
        }
        if (isLast || (refused && !refused.retryable)) throw error;
        await sleep(TRIGGER_RETRY_DELAYS_MS[attempt++], ends);
      }
    }
  }

  private async runTriggerOnce(name: string, args: unknown, callId: string, signal: AbortSignal): Promise<unknown> {
    await this.waitForRunId({ signal });
    const done = await this.readStream("triggers", { callId, name, args }, signal, ({ t, ops }) => {
      if (t !== "ops") return;
      this.setByTriggers.push(...ops);
      this.store.change({ output: this.withOperations(this.store.output, ops) });
    });
    return done.value;
  }

  /** Asks for the run's stream until it has ended. A lost line is no failure: the next stream begins with all there is. */
  private async follow(): Promise<void> {
    let lostSince: number | undefined;
    for (let failures = 0; !this.detached.signal.aborted; failures++) {
      this.controller = new AbortController();
      const signal = AbortSignal.any([this.detached.signal, this.controller.signal]);
      try {
        await this.findRun(signal);
        this.setByTriggers = [];
        let hasSnapshot = false;
        await this.readStream("stream", {}, signal, (event) => {
          failures = 0;
          lostSince = undefined;
          // What comes before it belongs to an output that is not here.
          hasSnapshot ||= event.t === "snapshot";
          if (hasSnapshot) this.take(event);
        });
        return this.endFollowing({ status: "done" });
      } catch (error) {
        // Nobody follows any more, or somebody lets the run go on.
        if (signal.aborted) continue;
        lostSince ??= performance.now();
        const failure = finalFailure(error, performance.now() - lostSince);
        if (failure) return this.endFollowing({ status: "failed", error: failure });
        // The loop sees by itself that it was stopped.
        await sleep(getLongPollingRetryDelayMs(failures), signal).catch(() => {});
      }
    }
  }

  /** Whoever hears of the end may want the run to go on at once. */
  private endFollowing(end: Partial<RunState>): void {
    this.looping = false;
    this.store.change(end);
  }

  /** Starts the run, or lets it go on, where that is still to be done. */
  private async findRun(signal: AbortSignal): Promise<void> {
    const { runId } = this.store;
    const isToContinue = this.continueRequestedRunIds.has(runId);
    if (runId && !isToContinue) return;
    refuseWithoutBackend();
    this.refuseIfSwitchedOff();
    const request = { headers: this.headers, signal };
    let answer: unknown;
    if (isToContinue) {
      const data = { by: this.continueInterruptedBy };
      answer = await requestFromPipeline(this.runPath("continue"), { ...request, data });
    } else {
      const { input, about } = this.options as { input: unknown; about: AboutNotes };
      await untilPrivacyIsKnown(about);
      if (isAnyPrivate(about)) {
        throw new PipelineError(privateNotesRefusal(), { code: "feature-disabled" });
      }
      const data = { startId: this.startId, input };
      answer = await requestFromPipeline(pipelinePath(this.pipelineId, "runs"), { ...request, data });
    }
    this.store.change({ runId: startedRun.parse(answer).runId });
  }

  private refuseIfSwitchedOff(): void {
    if (Tracker.nonreactive(() => enableAIFeatures(this.feature))) return;
    throw new PipelineError(getDisabledAiFeatureMessage(this.feature), { code: "ai-disabled" });
  }

  private take({ t, output, debug, ops }: StreamEvent): void {
    if (t === "snapshot") this.store.change({ output: this.withOperations(output, this.setByTriggers), debug });
    else if (t === "ops") this.store.change({ output: this.withOperations(this.store.output, ops) });
    else if (t === "debug") this.store.change({ debug });
  }

  private withOperations(output: unknown, operations: OutputOperation[]): unknown {
    return applyPipelineOutputPatch(output, operations, this.copies);
  }

  private async readStream(
    what: string,
    data: unknown,
    signal: AbortSignal,
    onEvent: (event: StreamEvent) => void,
  ): Promise<StreamEvent> {
    const batch = (takeEvents: () => void) => {
      this.copies = new WeakSet();
      this.store.changeTogether(takeEvents);
    };
    const answer = { data, headers: this.headers, signal, onEvent, batch, failureOf: toPipelineRequestError };
    try {
      return await readEventStream(this.runPath(what), answer);
    } catch (error) {
      throw error instanceof DomainError && !clientCodes.includes(error.code) ? toPipelineFailure(error) : error;
    }
  }

  private runPath(what: string): string {
    return pipelinePath(this.pipelineId, "runs", idInPath(this.store.runId), what);
  }

  /** Answers what `read` finds, now or after a change. Rejects when the run fails, the connection stops or the signal fires. */
  private waitFor<T>(read: () => { value: T } | undefined, signal?: AbortSignal): Promise<T> {
    const ends = AbortSignal.any([this.detached.signal, ...(signal ? [signal] : [])]);
    return new Promise<T>((resolve, reject) => {
      const check = () => {
        try {
          ends.throwIfAborted();
          const found = read();
          if (found) settle(() => resolve(found.value));
          else if (this.store.status === "failed") settle(() => reject(this.store.error));
        } catch (error) {
          settle(() => reject(error));
        }
      };
      const unsubscribe = this.store.subscribe(check);
      const settle = (end: () => void) => {
        unsubscribe();
        ends.removeEventListener("abort", check);
        end();
      };
      ends.addEventListener("abort", check);
      check();
    });
  }
}

/** Failures that the backend knows nothing of. */
const clientCodes = [BROKEN_STREAM, "ERR_NETWORK", "ECONNABORTED", NO_BACKEND];

/** Nothing for a failure after which the run can still be followed. */
function finalFailure(error: unknown, lostMs: number): PipelineError | undefined {
  if (error instanceof PipelineError && (!error.retryable || error.code === RUN_INTERRUPTED)) return error;
  const message = messageOf(error);
  if (error instanceof DomainError && error.code === NO_BACKEND)
    return new PipelineError(message, { code: NO_BACKEND });
  if (error instanceof z.ZodError) return new PipelineError(message);
  // Later it may go on.
  return lostMs < LONGEST_LOSS_MS ? undefined : new PipelineError(message, { status: 503 });
}
