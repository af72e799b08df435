/*
 * Feeds `wordsForFailure` errors of several origins and checks which sentence a person gets to
 * read, from replies of a wrong shape to a missing connection and no error at all.
 */
import { expect, test, vi } from "vitest";
import { z } from "zod";
import { PipelineError } from "#client/ai_calls/runs/pipeline_requests.ts";
import { wordsForFailure } from "./failure_words.ts";

// The server's error must lose its own message with the status in it, while a plain `Error` keeps
// its message word for word.
test.each([
  ["a reply of another shape", z.object({}).safeParse([]).error, "The AI gave no answer that could be read."],
  [
    "a server's error",
    new PipelineError("Lesson request failed (HTTP 500): x", { status: 500 }),
    "AI could not answer. Please try again.",
  ],
  ["a silent server", new DOMException("signal timed out", "TimeoutError"), "AI took too long to answer."],
  ["no connection", new TypeError("Failed to fetch"), "Please check your internet connection."],
  ["a reason for people", new Error("No text content found in file"), "No text content found in file"],
  ["nothing known", undefined, "AI could not answer. Please try again."],
])("%s is told in words for people", (_, error, words) => {
  // The function logs what it is given, which would fill the output of the tests.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(wordsForFailure(error)).toContain(words);
});
