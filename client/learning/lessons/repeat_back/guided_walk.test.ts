import { expect, onTestFinished, test, vi } from "vitest";
import { failures } from "#client/runtime/needs.ts";
import { provide } from "#libs/shared/service.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { GuidedWalk } from "./guided_walk.ts";
import { applyGrades, applyOutlineEdits, emptyOutline, type FeynmanOutline } from "./outline.ts";
import { isSilenceReport } from "./silence_report.ts";

/** Whether a model can tell an answer from a question, and what it says. */
const ai = vi.hoisted(() => ({ isOn: false, decide: vi.fn() }));
vi.mock("#client/ai_calls/calls/decisions.ts", () => ({ runAIDecisionCallAsync: ai.decide }));
vi.mock("#client/ai_calls/calls/may_use_ai.ts", () => ({ isAnyPrivate: () => false }));
vi.mock("#client/settings/ai_features.ts", async (load) => {
  const original = await load<typeof import("#client/settings/ai_features.ts")>();
  return { ...original, enableAIFeatures: (feature: string) => ai.isOn && feature === original.AiFeature.FeynmanMode };
});

const preparation = {
  topics: [{ title: "Nucleus" }],
  targets: ["What does it hold?", "Where is it?"].map((question) => ({
    topic: "Nucleus",
    point: `${question}!`,
    question,
  })),
};
const said = applyOutlineEdits(
  { ...emptyOutline, preparation },
  { add: [{ topic: 1, text: "It is round" }], remove: [], edit: [] },
  1,
);

function begin(before: FeynmanOutline, points: string[] = []) {
  let outline = before;
  const answers: ((reply: string) => void)[] = [];
  const tutor = {
    ask: vi.fn(() => new Promise<string>((resolve) => answers.push(resolve))),
    ...{ sayLine: vi.fn(), stopSpeaking: vi.fn() },
    hasJustSaid: vi.fn(() => true),
    dispose: vi.fn(),
  };
  const onGoOn = vi.fn();
  const walk = new GuidedWalk({
    source: { zib: {}, section: { title: "The cell" } } as unknown as LessonSource,
    ...{ lessonKey: "", part: { title: "The cell", pages: [] }, points, tutor, onGoOn },
    read: () => outline,
    change: (next) => void (outline = next(outline)),
  });
  const state = () => walk.state.getNonReactive();
  return { walk, state, tutor, onGoOn, answer: (reply: string) => answers.at(-1)!(reply), outline: () => outline };
}

test("Before a check, all that is said belongs to the explanation", async () => {
  const { walk, tutor, outline } = begin(said);
  await walk.say("What is a nucleus?");
  expect(outline().nodes.at(-1)).toMatchObject({ kind: "bullet", text: "What is a nucleus?" });
  expect(tutor.ask).not.toHaveBeenCalled();
});

test("What was said before the window closed is written down the next time", async () => {
  const { walk, outline } = begin({ ...said, turns: [{ id: 1, text: "It holds the DNA" }] });
  await walk.prepare();
  expect(outline().nodes.map(({ text }) => text)).toEqual(["It is round", "It holds the DNA"]);
  expect(outline().writtenThrough).toBe(1);
});

test("What is said is kept while nobody knows yet whether it is a question", async () => {
  ai.isOn = true;
  onTestFinished(() => void (ai.isOn = false));
  let decide!: (reply: object) => void;
  ai.decide.mockReturnValueOnce(new Promise((resolve) => (decide = resolve)));
  const { walk, tutor, answer, outline } = begin(applyGrades(said, { marks: [], covered: [] }, 2));
  const texts = (of: FeynmanOutline) => of.nodes.filter(({ kind }) => kind === "bullet").map(({ text }) => text);
  const saying = walk.say("It holds the DNA");
  const afterClosing = begin(outline());
  await afterClosing.walk.prepare();
  expect(texts(afterClosing.outline())).toEqual(["It is round", "It holds the DNA"]);

  decide({ answers: { explains_material: { noul: 0 } } });
  await vi.waitFor(() => expect(tutor.ask).toHaveBeenCalled());
  answer("It does.");
  await saying;
  await walk.prepare();
  expect(texts(outline())).toEqual(["It is round"]);
});

test("Without a plan the points of a lesson are asked for one by one, and no question tells its point", async () => {
  const told = { topic: "The cell", point: "It holds the DNA", question: "It holds the DNA" };
  const before = { ...emptyOutline, preparation: { topics: [{ title: "The cell" }], targets: [told], fallback: true } };
  const { walk, outline } = begin(before, ["It holds the DNA", "It is round"]);
  await walk.prepare();
  const asked = applyGrades(outline(), { marks: [], covered: [] }, 2);
  expect(asked.nodes.map(({ text }) => text)).toEqual(["What else belongs to “The cell”?"]);
  expect(asked.preparation!.targets).toHaveLength(2);
});

test("After it the student answers, asks back, or goes on; only answers become lines", async () => {
  const { walk, state, tutor, onGoOn, answer, outline } = begin(
    applyGrades(said, { marks: [{ id: "b1", mark: "right" }], covered: [] }, 2),
  );
  const { nodes } = outline();
  expect(state()).toMatchObject({ step: "q2", line: "What does it hold?" });

  const asking = walk.say("What is a nucleus?");
  answer("The middle of a cell.");
  await asking;
  expect(state()).toMatchObject({ step: "q2", answer: "The middle of a cell.", requests: 0 });

  const late = walk.say("How large is it?");
  await walk.say("ok, next");
  answer("Small.");
  await late;
  expect(tutor.stopSpeaking).toHaveBeenCalled();
  expect(state()).toMatchObject({ step: "q3", line: "Where is it?", answer: undefined });
  expect(outline().nodes).toBe(nodes);

  await walk.say("In the middle");
  expect(outline().nodes.at(-1)).toMatchObject({ text: "In the middle", parent: "q3" });
  await walk.say("let's go on");
  await walk.say("It has a wall of its own");
  expect(outline().nodes.at(-1)).toMatchObject({ text: "It has a wall of its own", topic: 1 });
  expect([state().step, onGoOn.mock.calls.length]).toEqual(["next", 0]);
  await walk.say("continue");
  expect(onGoOn).toHaveBeenCalledOnce();
});

test("What the student skips is not asked for, until they take that back", () => {
  const { walk, state, outline } = begin(
    applyGrades(said, { marks: [{ id: "b1", mark: "wrong", explanation: "It is oval." }], covered: [] }, 2),
  );
  expect(state()).toMatchObject({ step: "q2", line: "It is oval. Say this part again, correctly." });
  walk.leaveOut("b1", true);
  expect(state()).toMatchObject({ step: "q3", line: "What does it hold?" });
  walk.leaveOut("q3", true);
  expect(state().step).toBe("q4");
  walk.leaveOut("b1", false);
  walk.leaveOut("q4", true);
  expect(state().step).toBe("q2");
  expect(outline().nodes[0]).toMatchObject({ id: "b1", hidden: false });
});

test("The tutor's own voice is no explanation and doesn't go on by itself, but the student's word for it is always heard", () => {
  const { walk } = begin(said);
  const heard = ["The middle of a cell.", "say continue to go on", "Continue"];
  expect(heard.map((words) => walk.isEcho(words))).toEqual([true, true, false]);
});

test("A question that nobody could answer says so, whatever was answered before", async () => {
  const { walk, state, tutor, answer } = begin(applyGrades(said, { marks: [], covered: [] }, 2));
  const asking = walk.say("What is a nucleus?");
  answer("The middle of a cell.");
  await asking;
  tutor.ask.mockRejectedValueOnce(new Error("offline"));
  onTestFinished(provide(failures, { report: vi.fn() }));
  await walk.say("How large is it?");
  expect(state()).toMatchObject({ answer: undefined, line: expect.stringContaining("could not answer") });
});

test.each([
  ["(waits for the student)", true],
  ["[no response]", true],
  ["... silence ...", true],
  ["Silence is what you hear in space.", false],
  ["(see page 3)", false],
  ["…", false],
])("%s tells only that nothing is said: %s", (reply, isOne) => {
  expect(isSilenceReport(reply)).toBe(isOne);
});
