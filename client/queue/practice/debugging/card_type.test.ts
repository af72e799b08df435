/*
 * Checks that an address, together with what was kept, is read as the expected state, and that
 * this state survives being written into the same address and read again.
 */
import { expect, test } from "vitest";
import { readCardTypeState, writeCardTypeState } from "./card_type.ts";

// In the first row 900 is above the maximum of 36 and x is no number, so both are dropped.
test.each([
  ["?question=24&answer=900&answerLine=x", "", { overrides: { question: 24 }, example: "", showAnswers: true }],
  ["?answers=false", "question=24", { overrides: {}, example: "", showAnswers: false }],
  ["?dark", "?question=24&example=list", { overrides: { question: 24 }, example: "list", showAnswers: true }],
])("%j, with %j kept", (address, kept, state) => {
  expect(readCardTypeState(address, kept)).toEqual(state);
  expect(readCardTypeState(writeCardTypeState(state, address))).toEqual(state);
});
