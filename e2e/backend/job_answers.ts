/*
 * Plays long jobs for the test backend through a single address. A request without a `jobId`
 * starts a job and fixes its result at once; later requests with the id move it on step by step
 * until the result is handed out. Progress thus depends on how often the client asks, not on the
 * time that passes.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** How often a job tells of itself before it is done. */
const STEPS = 2;

interface Job {
  userId?: string;
  step: number;
  result: unknown;
}

/** Work that outlives a request. A test says with `reply` what a kind of job results in. */
export function jobAnswers(backend: TestBackend): Answers {
  const jobs = new Map<string, Job>();
  return {
    async "/long_polling_jobs"(call) {
      const { longPollingJob, jobId, input } = call.body;
      if (jobId === undefined) {
        // A kind with neither a prepared reply nor a usual result gives `undefined` and is refused
        // before a job exists.
        const result = backend.replyTo(longPollingJob, call, usualResult(longPollingJob, input));
        if (result === undefined) return { refuse: "VALIDATION_ERROR" };
        const id = randomUUID();
        jobs.set(id, { userId: call.userId, step: 0, result });
        return { body: { longPollingJob, jobId: id }, status: 202 };
      }
      const job = jobs.get(jobId);
      if (!job) return { refuse: "LONG_POLLING_JOB_NOT_FOUND" };
      // A job answers just the account that started it.
      if (job.userId !== call.userId) return { refuse: "FORBIDDEN" };
      await sleep(20);
      // With two steps, the first two questions get `running` with 0.5 and 1, and the third gets
      // the result.
      if (job.step === STEPS) return { body: { jobId, status: "done", result: job.result } };
      return { body: { jobId, status: "running", progress: ++job.step / STEPS } };
    },
  };
}

/** Each feature adds what its jobs result in. */
function usualResult(kind: string, input: any): unknown {
  if (kind === "file_conversion" || kind === "pdf_ocr") return { resultUrl: input?.url };
  if (kind === "audio_transcription") return { language: "en", turns: spokenTurns };
  if (kind === "grounded_school_utility") {
    return JSON.stringify({ suggestions: [{ className: "Biology", courseCode: "BIO 1" }] });
  }
  return undefined;
}

/**
 * Times count in milliseconds from the start: the third word of the second sentence begins at 3000
 * + 2 * 300 = 3600.
 */
const spokenTurns = ["A cell has a membrane.", "It lets water through."].map((transcript, index) => ({
  transcript,
  turn_order: index,
  end_of_turn: true,
  unixTimestampOfStartOfTurn: 0,
  words: transcript.split(" ").map((text, word) => ({ text, start: 3000 * index + 300 * word })),
}));
