/*
 * Runs prompt and decision calls against a mocked backend, to see how failed attempts are repeated
 * and when a developer's stub answers instead. The first test moves fake time forward and reads
 * the attempts from `aiCallRecords`; the second counts what reaches the two backend functions.
 * Records, timers and mocks are shared by the module, so they are reset between the tests.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { readEventStream } from "#client/storage/backend/event_stream.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { aiCallRecords } from "./call_records.ts";
import { aiCallStubs } from "./call_stubs.ts";
import { runAIDecisionCallAsync } from "./decisions.ts";
import { runAIPromptCallAsync } from "./prompt_runner.ts";

vi.mock("./refuse_call.ts", () => ({ refuseIfAiIsOff() {} }));
vi.mock("#client/settings/ai_features.ts", () => ({ enableAIFeatures: () => true }));
vi.mock("#client/storage/backend/event_stream.ts", () => ({ readEventStream: vi.fn() }));
// The other exports stay real, for `decisions.ts` also takes `idInPath` from here.
vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original()),
  refuseWithoutBackend() {},
  callServerApi: vi.fn(),
}));

const call = { promptName: "explain", promptVersion: 1, args: { word: "liver", level: 2 }, about: "no note" as const };
// Records are written only while the panel counts as open, and the tests read the attempts from
// them.
Object.assign(UserDataStore.devToolsOpen, { get: () => true });
const statuses = () => aiCallRecords.getNonReactive().map(({ outcome }) => outcome.status);

beforeEach(() => {
  vi.useFakeTimers();
  aiCallRecords.set([]);
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => vi.useRealTimers();
});

test("a call that failed for the moment waits before the next attempt, and can be given up meanwhile", async () => {
  vi.mocked(readEventStream).mockRejectedValue(new DomainError(0, "ERR_NETWORK", "Offline"));
  const giveUp = new AbortController();
  const start = currentTimeMs();
  // Caught at once, so that giving up yields the reason as a value and not an unhandled rejection.
  const reply = runAIPromptCallAsync({ ...call, signal: giveUp.signal }).catch((reason) => reason);
  await vi.advanceTimersByTimeAsync(400);
  // Newest first: the failed attempt keeps its own record, and the next has one before it is sent.
  // Its timestamp lies ahead, at the time it is due.
  expect(statuses()).toEqual(["waiting-to-retry", "error"]);
  expect(aiCallRecords.getNonReactive()[0]!.timestamp).toBeGreaterThanOrEqual(start + 1000);
  // 1100 ms have now passed, so the second attempt has run and failed too, and a third is waiting.
  await vi.advanceTimersByTimeAsync(700);
  expect(statuses()).toEqual(["waiting-to-retry", "error", "error"]);
  giveUp.abort("enough");
  expect(await reply).toBe("enough");
  expect(statuses()).toEqual(["aborted", "error", "error"]);
  // The third attempt was given up while it waited and never reached the stream.
  expect(readEventStream).toHaveBeenCalledTimes(2);
});

test("what a developer wrote answers the calls that it was written for, and the backend the others", async () => {
  // The reset also clears the two calls counted in the test before; otherwise the check that
  // nothing was called would fail.
  vi.mocked(readEventStream).mockReset().mockResolvedValue({ t: "done" });
  aiCallStubs.set([
    { promptName: "explain", params: { word: "*", level: 2 }, response: "An organ" },
    { promptName: "is_question", params: {}, response: '{ "question": { "noul": 0.9 } }' },
  ]);
  const onMessage = vi.fn();
  expect(await runAIPromptCallAsync({ ...call, onMessage })).toMatchObject({ output: "An organ", wasCut: false });
  expect(onMessage).toHaveBeenCalledWith({ output: "An organ" });
  expect(readEventStream).not.toHaveBeenCalled();
  // The stub takes any word but only level 2, so level 3 goes to the backend.
  await runAIPromptCallAsync({ ...call, args: { word: "liver", level: 3 } });
  expect(readEventStream).toHaveBeenCalledOnce();

  const decision = { promptName: "is_question", feature: "SummarizePdf", args: {}, about: "no note" as const } as never;
  // A decision's stub is parsed as JSON and must fit the schema of real answers, with `noul` from
  // 0 to 1.
  expect(await runAIDecisionCallAsync(decision)).toEqual({ answers: { question: { noul: 0.9 } } });
  expect(callServerApi).not.toHaveBeenCalled();
});
