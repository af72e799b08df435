/*
 * Tests the reward session and the upload of slices against a fake backend, a fake recorder and
 * fake timers. The tests set how long the recorder claims to have run, then check the phases and
 * which requests went out.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DomainError } from "#libs/shared/domain_error.ts";
import { RewardSession, uploadRecordingSlice } from "./reward_session.ts";

/**
 * vi.mock is moved above the imports, so the functions its factories use must be created by
 * vi.hoisted.
 */
const backend = vi.hoisted(() => ({ call: vi.fn(), put: vi.fn() }));
vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original<object>()),
  callServerApi: backend.call,
}));
vi.mock("#libs/shared/http_request.ts", async (original) => ({
  ...(await original<object>()),
  sendRequest: backend.put,
}));

/**
 * Lists the requests as the third piece of the path and the session id sent along, which is
 * undefined when a new session starts.
 */
const pathsAsked = () => backend.call.mock.calls.map(([path, { data }]) => [path.split("/")[2], data.sessionId]);
const stream = { getTracks: () => [] } as unknown as MediaStream;
let recordedMs: number;
/**
 * The recorder takes the value of recordedMs when it is made, so a test sets it before starting.
 */
const open = () => new RewardSession(() => ({ recordedMs, stop: async () => {} }));

beforeEach(() => {
  vi.useFakeTimers();
  backend.call.mockImplementation(async (path: string) => {
    if (path.endsWith("start")) return { sessionId: "s", segment: 1, recordedMs: 0 };
    return path.endsWith("done") ? { rewardGranted: true } : { signedUrl: "http://files" };
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
});

test("less than ten minutes is told for a moment, and the next recording is a session of its own", async () => {
  const session = open();
  // 9 minutes and 59 seconds, one second short of the 600,000 ms that count.
  recordedMs = 599_000;
  await session.startScreenRecording(stream, stream);
  const done = session.finishScreenRecording();
  // A second click while the first is at work: the list below still has a single "done".
  void session.finishScreenRecording();
  // The notice is there after 2.9 seconds and gone after 3.1.
  await vi.advanceTimersByTimeAsync(2900);
  expect(session.state.get().phase).toBe("endingEarly");
  await vi.advanceTimersByTimeAsync(200);
  await done;
  expect(session.state.get().phase).toBe("none");
  await session.startScreenRecording(stream, stream);
  expect(pathsAsked()).toEqual([
    ["start", undefined],
    ["done", "s"],
    ["start", undefined],
  ]);
});

test("ten minutes in two parts count, also when the first end has failed", async () => {
  const session = open();
  recordedMs = 300_000;
  await session.startScreenRecording(stream, stream);
  await session.pause();
  expect(session.state.get()).toMatchObject({ phase: "paused", baseRecordedMs: 300_000 });
  // The second part starts from the 300,000 ms of the first, and 300,000 more make exactly ten
  // minutes.
  backend.call.mockImplementationOnce(async () => ({ sessionId: "s", segment: 2, recordedMs: 300_000 }));
  await session.startScreenRecording(stream, stream);
  // The failed end leads back to "paused" with the session kept, so finishing again can succeed.
  backend.call.mockRejectedValueOnce(new Error("offline"));
  await session.finishScreenRecording();
  expect(session.state.get()).toMatchObject({ phase: "paused", sessionId: "s" });
  await session.finishScreenRecording();
  expect(session.state.get()).toMatchObject({ phase: "finished", result: { rewardGranted: true } });
});

test.each([
  [503, 3],
  [403, 1],
])("a slice that is refused with %i is sent %i times", async (status, times) => {
  backend.put.mockResolvedValue({ status });
  const fields = { sessionId: "s", segment: 1, index: 0 };
  // Attached before time moves on, so that the rejection finds a handler when it comes.
  const failed = expect(
    uploadRecordingSlice({ blob: new Blob(), durationMs: 1, speechMs: 0, fields }),
  ).rejects.toBeInstanceOf(DomainError);
  await vi.advanceTimersByTimeAsync(9000);
  await failed;
  expect(backend.put).toHaveBeenCalledTimes(times);
});
