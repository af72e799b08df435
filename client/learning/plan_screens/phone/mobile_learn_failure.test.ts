/*
 * Runs the classifier over a table of failures, each row giving what was thrown, the context, the
 * fields expected and a piece of the message.
 */
import { expect, test } from "vitest";
import { classifyMobileLearnFailure } from "./mobile_learn_failure.ts";

test.each([
  [
    { type: "offline" },
    "server-transcription",
    { isOffline: true, isSourceEmpty: false },
    "needs server transcription",
  ],
  [Object.assign(new Error("x"), { type: "offline" }), undefined, { isOffline: true }, "AI learning material"],
  [new Error("No text content found in file"), undefined, { isSourceEmpty: true }, "no text"],
  [new Error("The file is damaged."), undefined, { isSourceEmpty: false }, "The file is damaged."],
  ["broken", undefined, { isSourceEmpty: false }, "We couldn't prepare this source."],
] as const)("%j is told in words for people", (failure, context, kind, words) => {
  // `toMatchObject` lets a row name just the fields that matter to it, and `toContain` needs only
  // a fragment, so the rest of a sentence can be reworded freely.
  const told = classifyMobileLearnFailure(failure, context);
  expect(told).toMatchObject(kind);
  expect(told.message).toContain(words);
});
