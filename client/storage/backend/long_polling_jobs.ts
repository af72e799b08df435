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

export const LONG_POLLING_JOBS_PATH = "/long_polling_jobs";
/** It still runs: ask again. */
export const LONG_POLLING_JOB_BUSY = "LONG_POLLING_JOB_BUSY";
export const LONG_POLLING_JOB_TIMED_OUT = "LONG_POLLING_JOB_TIMED_OUT";
export const LONG_POLLING_JOB_NOT_FOUND = "LONG_POLLING_JOB_NOT_FOUND";

export interface LongPollingJobReply {
  longPollingJob: string;
  jobId: string;
}

const DELAYS_MS = [1000, 2000, 4000, 8000, 15_000];
const LONGEST_JOB_ID = 100;
const infoByValue = new WeakMap<object, LongPollingJobReply>();

/** How long to wait before asking for the n-th time, counted from 0. Spread, so that many clients don't come at once. */
export function getLongPollingRetryDelayMs(attempt: number): number {
  return (DELAYS_MS[attempt] ?? DELAYS_MS.at(-1)!) * (0.5 + Math.random());
}

export function isLongPollingJobReply(value: unknown): value is LongPollingJobReply {
  const reply = value as Partial<LongPollingJobReply> | null | undefined;
  return typeof reply?.longPollingJob === "string" && typeof reply.jobId === "string";
}

/** Remembers with a result which job it came from, for reports. */
export function attachLongPollingJobInfo(value: unknown, info: LongPollingJobReply): void {
  if (typeof value !== "object" || value === null) return;
  infoByValue.set(value, { ...info, jobId: info.jobId.slice(0, LONGEST_JOB_ID) });
}

export function getLongPollingJobInfo(value: unknown): LongPollingJobReply | undefined {
  return typeof value === "object" && value !== null ? infoByValue.get(value) : undefined;
}
