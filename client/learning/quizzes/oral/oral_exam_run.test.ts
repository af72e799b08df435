import { expect, test, vi } from "vitest";
import type { OralExamTurn } from "./oral_exam_calls.ts";
import { type OralExaminer, OralExamRun, type StoredOralExam } from "./oral_exam_run.ts";
import { defaultOralExamSetup, fromQuery, toQuery } from "./oral_exam_tables.ts";

const question = (name: string) => ({ topic: name, stem: "", question: `What is ${name}?`, keyPoints: [] });
const grade = { band: "pass", score: 60, verdict: "Good", criteria: [], strengths: [], weaknesses: [], questions: [] };

function examiner(turns: (OralExamTurn | Error)[]) {
  let stored: StoredOralExam | undefined;
  const calls = {
    plan: async () => ({ opening: "Hello.", questions: [question("ice"), question("steam")] }),
    turn: vi.fn<OralExaminer["turn"]>(async () => {
      const next = turns.shift()!;
      if (next instanceof Error) throw next;
      return next;
    }),
    grade: async () => grade as never,
    say: async () => {},
    stopSpeaking() {},
    store: async (exam: StoredOralExam) => {
      stored = structuredClone(exam);
    },
  } satisfies OralExaminer;
  return { calls, stored: () => stored };
}

const moveOn: OralExamTurn = { decision: "move_on", say: "" };

test("an exam goes from question to question to its grade, and what was said can be gone on with", async () => {
  const setup = defaultOralExamSetup();
  const { calls, stored } = examiner([{ decision: "follow_up", say: "Why?" }, moveOn, moveOn]);
  const run = new OralExamRun(setup, calls);
  await run.start();
  await run.answer("Frozen water");
  expect(run.state()).toMatchObject({ stage: "answering", index: 0 });
  await run.answer("Cold");
  expect(run.state()).toMatchObject({ stage: "answering", index: 1 });

  const later = new OralExamRun(setup, calls, stored());
  expect(later.state().questions?.[0]?.exchanges.map(({ text }) => text)).toEqual([
    "Hello.\n\nWhat is ice?",
    "Frozen water",
    "Why?",
    "Cold",
  ]);
  await later.answer("Hot water");
  expect(later.state()).toMatchObject({ stage: "graded", grade });
  expect(later.state().questions?.[1]?.exchanges.at(-1)?.text).toBe("Thank you, that concludes the exam.");
});

test("an examiner who can't be reached is asked again about the same answer", async () => {
  const { calls } = examiner([new Error("Gone"), { decision: "follow_up", say: "Why?" }]);
  const run = new OralExamRun(defaultOralExamSetup(), calls);
  await run.start();
  await run.answer("Frozen water");
  expect(run.state()).toMatchObject({ stage: "checking", error: "Gone" });
  run.retry();
  await vi.waitFor(() => expect(run.state().stage).toBe("answering"));
  expect(run.state().questions?.[0]?.exchanges.map(({ role }) => role)).toEqual(["examiner", "student", "examiner"]);
});

test("what the window was closed on goes on: the reply to an answer, and the grade", async () => {
  const setup = defaultOralExamSetup();
  const { calls, stored } = examiner([new Error("Gone"), moveOn, moveOn]);
  const run = new OralExamRun(setup, calls);
  await run.start();
  await run.answer("Frozen water");

  const second = new OralExamRun(setup, calls, stored());
  await second.goOn();
  expect(second.state()).toMatchObject({ stage: "answering", index: 1 });
  const grading = vi.spyOn(calls, "grade").mockRejectedValueOnce(new Error("Gone"));
  await second.answer("Hot water");
  expect(second.state()).toMatchObject({ stage: "grading", error: "Gone" });

  const third = new OralExamRun(setup, calls, stored());
  await third.goOn();
  expect(third.state()).toMatchObject({ stage: "graded", grade });
  expect(grading).toHaveBeenCalledTimes(2);
});

test("the clock of a question stands while the exam is on hold", async () => {
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  const run = new OralExamRun(defaultOralExamSetup(), examiner([moveOn]).calls);
  await run.start();
  now = 5000;
  run.hold(true);
  now = 600_000;
  run.hold(false);
  now = 601_000;
  expect(run.elapsedMs()).toBe(6000);
  vi.restoreAllMocks();
});

test("a set-up comes back from its address, and its focus is cut", () => {
  const setup = { ...defaultOralExamSetup(), focus: `${"x".repeat(600)} ` };
  expect(fromQuery(toQuery(setup))).toEqual({ ...setup, focus: "x".repeat(500) });
  expect(toQuery({ ...setup, focus: " " })).not.toHaveProperty("focus");
});
