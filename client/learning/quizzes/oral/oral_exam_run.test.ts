/*
 * Checks an `OralExamRun` against an examiner with prepared replies, and the helpers for topics,
 * outlines and addresses without a run. Most tests build an examiner, start a run, answer through
 * `give` and look at the run's state. To play a window that is closed and opened again, they build
 * another run from what the first one stored. `vi.waitFor` is used where a run works on after the
 * call that set it off.
 */
import { expect, test, vi } from "vitest";
import { notBegun } from "#client/records/learning_source.ts";
import { type OralExamTurn, outlineOf } from "./oral_exam_calls.ts";
import { type OralExaminer, OralExamRun, type StoredOralExam } from "./oral_exam_run.ts";
import { defaultOralExamSetup, fromQuery, toQuery } from "./oral_exam_tables.ts";
import { withOralAnswers } from "./oral_exam_topics.ts";

const question = (name: string) => ({ topic: name, stem: "", question: `What is ${name}?`, keyPoints: [] });
/**
 * Its `band` is inferred as a plain string, which is wider than the type of a grade; hence the
 * cast where it is returned.
 */
const grade = { band: "pass", score: 60, verdict: "Good", criteria: [], strengths: [], weaknesses: [], questions: [] };

/**
 * An examiner for two questions, ice and steam. Each call of `turn` takes the next entry of
 * `turns`, and an Error there makes the call fail, so the list has to match the order in which the
 * run asks, retries included.
 */
function examiner(turns: (OralExamTurn | Error)[]) {
  let stored: StoredOralExam | undefined;
  const calls = {
    plan: async () => ({ opening: "Hello.", questions: [question("ice"), question("steam")] }),
    turn: vi.fn<OralExaminer["turn"]>(async () => {
      const next = turns.shift()!;
      if (next instanceof Error) throw next;
      return next;
    }),
    map: vi.fn<OralExaminer["map"]>(async () => [["frozen"], ["hot"]]),
    grade: async () => grade as never,
    takeIntoTopics: vi.fn<OralExaminer["takeIntoTopics"]>(async () => {}),
    say: async () => {},
    stopSpeaking() {},
    store: async (exam: StoredOralExam) => {
      // A copy, as the device would keep one: what the run changes later must not show up in what
      // was stored earlier.
      stored = structuredClone(exam);
    },
  } satisfies OralExaminer;
  // `stored` is a function because the variable gets a new value with each `store`; returned
  // directly it would stay undefined.
  return { calls, stored: () => stored };
}

function give(run: OralExamRun, answer: string): Promise<void> {
  run.type(answer);
  return run.answer();
}

const moveOn: OralExamTurn = { decision: "move_on", say: "" };

test("an exam goes from question to question to its grade, and what was said can be gone on with", async () => {
  const setup = defaultOralExamSetup();
  // The follow-up keeps the exam at ice, the first `moveOn` leads to steam, and the second ends
  // the exam, as steam is the last question.
  const { calls, stored } = examiner([{ decision: "follow_up", say: "Why?" }, moveOn, moveOn]);
  const run = new OralExamRun(setup, calls);
  await run.start();
  await give(run, "Frozen water");
  expect(run.state()).toMatchObject({ stage: "answering", index: 0 });
  await give(run, "Cold");
  expect(run.state()).toMatchObject({ stage: "answering", index: 1 });

  // Built without `goOn`: the stored state alone has to be enough for giving the next answer.
  const later = new OralExamRun(setup, calls, stored());
  expect(later.state().questions?.[0]?.exchanges.map(({ text }) => text)).toEqual([
    "Hello.\n\nWhat is ice?",
    "Frozen water",
    "Why?",
    "Cold",
  ]);
  await give(later, "Hot water");
  expect(later.state()).toMatchObject({ stage: "graded", grade });
  expect(later.state().questions?.[1]?.exchanges.at(-1)?.text).toBe("Thank you, that concludes the exam.");
});

test("a question that was read is answered before the examiner has said all of it, but not the end of the exam", async () => {
  const { calls } = examiner([moveOn, moveOn]);
  // Speech in this test ends only when `stop` is called, either through `stopSpeaking` or by the
  // test. Each `say` puts its own resolve here.
  let stop = () => {};
  const spoken = { ...calls, say: () => new Promise<void>((resolve) => (stop = resolve)), stopSpeaking: () => stop() };
  const run = new OralExamRun(defaultOralExamSetup(), spoken);
  for (const [index, answer] of ["Frozen water", "Hot water"].entries()) {
    // Not awaited, since the speech stays open until something stops it.
    if (index === 0) void run.start();
    await vi.waitFor(() => expect(run.state()).toMatchObject({ stage: "speaking", index }));
    void give(run, answer);
  }
  await vi.waitFor(() => expect(run.state().questions?.[1]?.done).toBe(true));
  // The last question is done, but the closing words are still being spoken.
  await vi.waitFor(() => expect(run.state().stage).toBe("speaking"));
  await give(run, "And more");
  stop();
  await vi.waitFor(() => expect(run.state().stage).toBe("graded"));
  // The first question has its text and one answer; the second has these and the closing words.
  // "And more" was said during the closing and appears nowhere.
  expect(run.state().questions?.map(({ exchanges }) => exchanges.length)).toEqual([2, 3]);
});

test("an examiner who can't be reached is asked again about the same answer", async () => {
  const { calls } = examiner([new Error("Gone"), { decision: "follow_up", say: "Why?" }]);
  const run = new OralExamRun(defaultOralExamSetup(), calls);
  await run.start();
  await give(run, "Frozen water");
  // The stage stays at "checking", which tells `retry` apart from a new answer: there is still a
  // reply to fetch.
  expect(run.state()).toMatchObject({ stage: "checking", error: "Gone" });
  run.retry();
  await vi.waitFor(() => expect(run.state().stage).toBe("answering"));
  // One "student" only: the retry asks about the answer that is there already and doesn't add it
  // again.
  expect(run.state().questions?.[0]?.exchanges.map(({ role }) => role)).toEqual(["examiner", "student", "examiner"]);
});

test("whoever gets no hint can still answer", async () => {
  // The first error is for the hint, the second for its retry, and `moveOn` is for the answer.
  const { calls } = examiner([new Error("Gone"), new Error("Gone"), moveOn]);
  const run = new OralExamRun({ ...defaultOralExamSetup(), mode: "learn" }, calls);
  await run.start();
  await run.help("hint");
  run.retry();
  await vi.waitFor(() => expect(run.state()).toMatchObject({ stage: "answering", error: "Gone" }));
  await give(run, "Frozen water");
  // The answer that gets through also clears the error of the hint.
  expect(run.state()).toMatchObject({ stage: "answering", index: 1, error: undefined });
});

test("what the window was closed on goes on: the reply to an answer, and the grade", async () => {
  const setup = defaultOralExamSetup();
  const { calls, stored } = examiner([new Error("Gone"), moveOn, moveOn]);
  const run = new OralExamRun(setup, calls);
  await run.start();
  await give(run, "Frozen water");

  const second = new OralExamRun(setup, calls, stored());
  // The first run stored the answer without a reply, so going on asks for the reply first and uses
  // the first `moveOn`.
  await second.goOn();
  expect(second.state()).toMatchObject({ stage: "answering", index: 1 });
  // Fails once and then answers as before. The spy replaces the method on the shared `calls`, so
  // it also reaches `second`, which was built earlier.
  const grading = vi.spyOn(calls, "grade").mockRejectedValueOnce(new Error("Gone"));
  await give(second, "Hot water");
  expect(second.state()).toMatchObject({ stage: "grading", error: "Gone" });

  const third = new OralExamRun(setup, calls, stored());
  await third.goOn();
  expect(third.state()).toMatchObject({ stage: "graded", grade });
  // Once in `second`, where it failed, and once in `third`. The answers themselves aren't checked
  // again.
  expect(grading).toHaveBeenCalledTimes(2);
});

test("whoever leaves while the exam is being written hears its first question later", async () => {
  const setup = defaultOralExamSetup();
  const { calls, stored } = examiner([]);
  const run = new OralExamRun(setup, calls);
  const planned = run.start();
  // Ends the run while its plan is still being written. The plan and the bullet keys must be
  // stored all the same, or the wait below would never be over.
  run.end();
  await planned;
  await vi.waitFor(() => expect(stored()?.questions[0]?.bulletKeys).toBeDefined());
  const later = new OralExamRun(setup, calls, stored());
  await later.goOn();
  // Exactly one exchange: the question is neither lost nor asked twice.
  expect(later.state().questions?.[0]?.exchanges.map(({ text }) => text)).toEqual(["Hello.\n\nWhat is ice?"]);
});

test("a question on nothing but topics that were left out does not come, and the others count for their topics", async () => {
  const { calls } = examiner([moveOn]);
  const run = new OralExamRun(defaultOralExamSetup(), calls);
  await run.start();
  await vi.waitFor(() => expect(run.state().questions?.[1]?.bulletKeys).toEqual(["hot"]));
  run.leaveOut(new Set(["hot"]));
  // Each call replaces the set before it, so an empty set brings the question on steam back.
  run.leaveOut(new Set());
  expect(run.state().questions).toHaveLength(2);
  run.leaveOut(new Set(["hot"]));
  await give(run, "Frozen water");
  // One answer ends the exam, because the only other question is left out.
  expect(run.state()).toMatchObject({ stage: "graded", grade });
  await vi.waitFor(() => expect(calls.takeIntoTopics).toHaveBeenCalled());
  // Only the question on ice is counted; the one that was never asked must not touch its topic.
  expect(calls.takeIntoTopics.mock.calls[0]![0].map(({ bulletKeys }) => bulletKeys)).toEqual([["frozen"]]);
});

test("an answer that is half typed is there again after the window was closed", async () => {
  const { calls, stored } = examiner([moveOn]);
  const run = new OralExamRun(defaultOralExamSetup(), calls);
  await run.start();
  run.type("Frozen");
  // Typing alone doesn't store the draft. Until `store` has run, the draft counts as unwritten.
  expect(run.hasUnwritten()).toBe(true);
  await run.store();
  expect(run.hasUnwritten()).toBe(false);
  expect(new OralExamRun(defaultOralExamSetup(), calls, stored()).state().draft).toBe("Frozen");
});

test("a window that has only shown an exam does not take back what was answered in another one", async () => {
  const setup = defaultOralExamSetup();
  const { calls, stored } = examiner([moveOn]);
  await new OralExamRun(setup, calls).start();
  // Two windows on the same stored exam, both at the first question.
  const [answering, looking] = [0, 1].map(() => new OralExamRun(setup, calls, stored()));
  await Promise.all([answering!.goOn(), looking!.goOn()]);
  await give(answering!, "Frozen water");
  // If ending stored its state regardless, the older index 0 of this window would replace the 1
  // from the other.
  looking!.end();
  expect(stored()).toMatchObject({ index: 1 });
});

test("one weak answer is enough for a topic to come again, and half an answer changes nothing", () => {
  const outlineText = ["# Ice", "- Frozen", "- Light", "# Steam", "- Hot", "# Rain", "- Wet"];
  const section = { ...{ sectionId: "1", title: "", includedH1Sections: [1], headers: [] }, progress: notBegun };
  // The keys are the bullets in lower case. "frozen" and "light" both belong to Ice, so their
  // verdicts meet in one topic.
  const questions = [["frozen"], ["light"], ["hot"], ["wet"]].map((bulletKeys) => ({ bulletKeys }));
  const verdicts = ["strong", "weak", "strong", "partial"] as const;
  const after = withOralAnswers(
    { ...section, outlineText, outlineTextWithPages: outlineText },
    questions,
    { questions: verdicts.map((verdict, n) => ({ index: n + 1, verdict, note: "" })) },
    5,
  );
  // Ice has one strong and one weak answer: right 1, wrong 1, and the weak one decides. Steam has
  // one strong answer. Rain has only a partial one, which leaves no entry at all. The 5 passed in
  // comes back as `at`.
  expect(after.topicProgressTree?.subtopics.map((topic) => [topic.quiz_mastery, topic.quiz_history])).toEqual([
    ["got_wrong", [{ at: 5, right: 1, wrong: 1 }]],
    ["got_right", [{ at: 5, right: 1, wrong: 0 }]],
    ["not_practiced", []],
  ]);
});

test("an exam on some topics asks about nothing else, however many sections there are", () => {
  const sections = [["# Ice", "- Frozen"], ["# Steam", "- Hot", "- Wet"], ["# Rain"]].map((outlineText, n) => ({
    ...{ sectionId: `${n}`, sourceId: "s", title: "", includedH1Sections: [n], headers: [], progress: notBegun },
    outlineText,
    outlineTextWithPages: outlineText,
  }));
  // The heading stays with the chosen bullet, while "Wet" under the same heading is dropped.
  expect(outlineOf({ focusBulletKeys: ["hot"] }, { sections })).toEqual(["# Steam", "- Hot"]);
  // A focus that matches no bullet doesn't give an empty outline: the whole section is used.
  expect(outlineOf({ focusBulletKeys: ["gone"], sectionId: "0" }, { sections })).toEqual(["# Ice", "- Frozen"]);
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
  // 5000 ms before the hold and 1000 ms after it; the 595,000 ms between them don't count.
  expect(run.elapsedMs()).toBe(6000);
  vi.restoreAllMocks();
});

test("an examiner whose reply comes on hold is silent until the exam goes on", async () => {
  const { calls } = examiner([{ decision: "follow_up", say: "Why?" }]);
  const say = vi.fn(calls.say);
  const run = new OralExamRun(defaultOralExamSetup(), { ...calls, say });
  await run.start();
  const answered = give(run, "Frozen water");
  // Put on hold before the reply is in, so the reply arrives during the hold.
  run.hold(true);
  await vi.waitFor(() => expect(run.state().questions?.[0]?.exchanges.at(-1)?.text).toBe("Why?"));
  // Gives a `say` that might already be queued a chance to run, so that the next check doesn't
  // pass merely by being early.
  await Promise.resolve();
  expect(say).not.toHaveBeenCalledWith("Why?");
  run.hold(false);
  // Resolves only now, as answering lasts until the reply has been said.
  await answered;
  expect(say).toHaveBeenCalledWith("Why?");
});

test("a set-up comes back from its address, and its focus is cut", () => {
  const setup = { ...defaultOralExamSetup(), focus: `${"x".repeat(600)} ` };
  // 600 letters and a blank go in, and the first 500 letters come back.
  expect(fromQuery(toQuery(setup))).toEqual({ ...setup, focus: "x".repeat(500) });
  expect(toQuery({ ...setup, focus: " " })).not.toHaveProperty("focus");
});
