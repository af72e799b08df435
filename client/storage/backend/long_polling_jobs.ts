import { dequal } from "dequal";
import { z } from "zod";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { callServerApi } from "./backend_request.ts";
import { inPlaceForLongRequest } from "./request_places.ts";

/** Work of the backend that outlives one request: the answer names a job, and the caller asks for its result later. */
export const LongPollingJobKind = {
  ActionsClickedHeatmap: "actions_clicked_heatmap",
  AudioTranscription: "audio_transcription",
  PdfToHtml: "pdf_to_html",
  SupportBackup: "support_backup",
  PdfOcr: "pdf_ocr",
  FileConversion: "file_conversion",
  YoutubeTranscript: "youtube_transcript",
  TranscriptSentenceNumbering: "transcript_sentence_numbering",
  PromptPipelineRun: "prompt_pipeline_run",
  GroundedSchoolUtility: "grounded_school_utility",
  InnerCircleInvitations: "inner_circle_invitations",
} as const;
export type LongPollingJobKind = (typeof LongPollingJobKind)[keyof typeof LongPollingJobKind];

const LONG_POLLING_JOBS_PATH = "/long_polling_jobs";
/** It still runs: ask again. */
export const LONG_POLLING_JOB_BUSY = "LONG_POLLING_JOB_BUSY";
const LONG_POLLING_JOB_TIMED_OUT = "LONG_POLLING_JOB_TIMED_OUT";
export const LONG_POLLING_JOB_NOT_FOUND = "LONG_POLLING_JOB_NOT_FOUND";

export interface LongPollingJobReply {
  longPollingJob: string;
  jobId: string;
}

/** How a job stands. The progress is the job's own. */
export interface LongPollingJobState {
  jobId: string;
  status: "running";
  progress?: unknown;
}

export interface JobOptions<Progress = unknown> {
  onProgress?(progress: Progress): void;
  /** Ends the waiting. The job itself goes on. */
  signal?: AbortSignal;
}

const started = z.object({ longPollingJob: z.string(), jobId: z.string() });
const answer = z.union([
  z.object({ status: z.literal("running"), progress: z.unknown() }),
  z.object({ status: z.literal("done"), result: z.unknown() }),
]);

const LONGEST_STANDSTILL_MS = 600_000;
const DELAYS_MS = [1000, 2000, 4000, 8000, 15_000];
const LONGEST_JOB_ID = 100;
const infoByValue = new WeakMap<object, LongPollingJobReply>();

/** Starts a job and answers its result. A job that fails is a `DomainError` with the job's code. */
export async function runLongPollingJob<Result = any>(
  longPollingJob: LongPollingJobKind,
  input: unknown,
  options: JobOptions<any> = {},
): Promise<Result> {
  const data = { longPollingJob, input };
  const { signal } = options;
  const { jobId } = await callServerApi(LONG_POLLING_JOBS_PATH, { method: "POST", data, schema: started, signal });
  return waitForLongPollingJob(longPollingJob, { jobId, status: "running", progress: 0 }, options);
}

/** Waits for a job that runs already. */
export async function waitForLongPollingJob<Result = any>(
  longPollingJob: string,
  { jobId, progress }: LongPollingJobState,
  { onProgress, signal }: JobOptions<any> = {},
): Promise<Result> {
  let lastChange = performance.now();
  let failures = 0;
  while (performance.now() - lastChange < LONGEST_STANDSTILL_MS) {
    try {
      // The backend answers when something has changed, or after a while.
      const data = { longPollingJob, jobId, progress };
      const ask = () => callServerApi(LONG_POLLING_JOBS_PATH, { method: "POST", data, schema: answer, signal });
      const state = await inPlaceForLongRequest(ask, signal);
      failures = 0;
      if (state.status === "done") {
        attachLongPollingJobInfo(state.result, { longPollingJob, jobId });
        return state.result as Result;
      }
      if (dequal(state.progress, progress)) continue;
      progress = state.progress;
      lastChange = performance.now();
      onProgress?.(progress);
    } catch (error) {
      signal?.throwIfAborted();
      if (!isLostAnswer(error)) throw error;
      await sleep(getLongPollingRetryDelayMs(failures++), signal);
    }
  }
  throw new DomainError(504, LONG_POLLING_JOB_TIMED_OUT, "The work of the server stands still.");
}

/** The job may well go on: the question did not get through, or its answer did not. */
function isLostAnswer(error: unknown): boolean {
  if (!(error instanceof DomainError)) return false;
  const isOfGateway = error.code === "UNKNOWN_ERROR" && error.transportStatusCode! >= 500;
  return isOfGateway || ["ERR_NETWORK", "ECONNABORTED", LONG_POLLING_JOB_BUSY].includes(error.code);
}

/** How long to wait before asking for the n-th time, counted from 0. Spread, so that many clients don't come at once. */
export function getLongPollingRetryDelayMs(attempt: number): number {
  return (DELAYS_MS[attempt] ?? DELAYS_MS.at(-1)!) * (0.5 + Math.random());
}

export function isLongPollingJobReply(value: unknown): value is LongPollingJobReply {
  const reply = value as Partial<LongPollingJobReply> | null | undefined;
  return typeof reply?.longPollingJob === "string" && typeof reply.jobId === "string";
}

/** Remembers with a result which job it came from, for reports. */
function attachLongPollingJobInfo(value: unknown, info: LongPollingJobReply): void {
  if (typeof value !== "object" || value === null) return;
  infoByValue.set(value, { ...info, jobId: info.jobId.slice(0, LONGEST_JOB_ID) });
}

export function getLongPollingJobInfo(value: unknown): LongPollingJobReply | undefined {
  return typeof value === "object" && value !== null ? infoByValue.get(value) : undefined;
}
