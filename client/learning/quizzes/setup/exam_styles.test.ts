/*
 * Checks the ways a quiz gets its exam style: from an uploaded exam, a search by name, exams in
 * the same course, and a switch from one exam to another. The model call is mocked for the whole
 * file, so a test that reaches it first sets the reply and then looks at the parsed result or at
 * the arguments of the last call. The course of a source is supplied through provide.
 */
import { expect, test, vi } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { type CourseOfSource, coursesOfSources } from "../../needs.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import {
  buildQuizOptionsFromStyle,
  choiceOfClass,
  firstSelection,
  type QuizStyleChoice,
  searchQuizExamStyles,
  uploadQuizExampleExam,
  withChoice,
} from "./exam_styles.ts";

// Vitest hoists this above the imports, so exam_styles.ts already gets the fake when it loads.
vi.mock("../../plan/pipeline/learning_prompt.ts", () => ({ runLearningPrompt: vi.fn() }));

/**
 * The reply has to be set before the upload starts, because the upload asks the model as soon as
 * the text is read. An empty object will do for the source, which is merely passed on to the
 * mocked call.
 */
const upload = (text: string, output: string) => {
  vi.mocked(runLearningPrompt).mockResolvedValue({ output } as Awaited<ReturnType<typeof runLearningPrompt>>);
  return uploadQuizExampleExam({} as ZibObject, new File([text], "finals.txt"));
};

test("a former exam gives its manner and its text, and one that can't be read says so in plain words", async () => {
  const { exampleText, style } = await upload(
    "1. Why does ice float?\n",
    '{"examName":"Finals","setStructure":"none"}',
  );
  // The reply's "none" falls back to "single" and the absent style guide to an empty text, so
  // neither makes the exam unreadable.
  expect(style).toEqual({ kind: "custom", title: "Finals", styleGuide: "", setStructure: "single" });
  expect(exampleText).toBe("1. Why does ice float?");
  await expect(upload("1. Why?", "<html>")).rejects.toThrow("Could not read this exam.");
  // Here the reply would parse, but blank text is turned down before the model is asked.
  await expect(upload(" ", '{"examName":"Finals"}')).rejects.toThrow("Could not read this exam.");
});

test("a search for an exam tells the course, and no private note after which it is called", async () => {
  const zib = await openOutline("course\n  source\ndiary", {
    course: { [ZibFieldKeys.KEY]: ["Biology ", { i: "q", _id: "diary" }] },
    diary: { [ZibFieldKeys.APPLIED_POWERUPS]: { k: { v: true } } },
  });
  provide(coursesOfSources, { courseOf: () => ({ folder: zib("course") }) as CourseOfSource });
  vi.mocked(runLearningPrompt).mockResolvedValue({ output: '{"exams":[]}' } as never);
  await searchQuizExamStyles(zib("source"), "Finals");
  const { args } = vi.mocked(runLearningPrompt).mock.lastCall![1];
  // The name keeps its trailing space: the reference to the diary is left out and the text before
  // it stays as it was.
  expect(args).toEqual({ query: "Finals", courseName: "Biology " });
});

test("exams that lie in the same course are an example, without a search", () => {
  const file = (_id: string, classification: string, isPrivate = false) =>
    ({
      _id,
      [ZibFieldKeys.LEARN_PDF_CLASSIFICATION]: { classification },
      getHasAncestorWithPrivatePowerup: () => isPrivate,
      hasPowerup: () => false,
    }) as unknown as ZibObject;
  const source = file("source", "PAST_EXAM");
  // One file for each ground of exclusion: the source itself, a file of another class, and a past
  // exam that is private.
  const files = [source, file("notes", "LECTURE_NOTES"), file("diary", "PAST_EXAM", true)];
  const inCourse = (all: ZibObject[]) =>
    provide(coursesOfSources, { courseOf: () => ({ files: all }) as unknown as CourseOfSource });
  inCourse(files);
  expect(choiceOfClass(source)).toBeUndefined();
  inCourse([...files, file("finals", "PAST_EXAM")]);
  const choice = choiceOfClass(source);
  // The kind must be set to "realistic", since firstSelection starts with recall, which would drop
  // the exam's options.
  const options = buildQuizOptionsFromStyle({ ...firstSelection(), kind: "realistic", choice });
  expect(options).toMatchObject({ examExampleZibIds: ["finals"], examStyle: { title: "My class’s style" } });
});

test("another exam brings its kinds of questions and says so, and the same one leaves those that were picked", () => {
  const exam = (key: string): QuizStyleChoice => ({
    ...{ key, label: key, formats: ["best_answer", "cause", "comparison"] },
    style: { kind: "custom", title: key, setStructure: "single" },
  });
  const other = withChoice({ ...firstSelection(), formats: ["calculation"] }, exam("Finals"));
  expect(other).toMatchObject({ formats: ["best_answer", "cause"], areFormatsUpdated: true });
  // The user's own pick differs from the exam's first two formats, so a reset would show.
  const picked = { ...other, formats: ["comparison"] };
  expect(withChoice(picked, exam("Finals"))).toMatchObject({ formats: ["comparison"], areFormatsUpdated: false });
});
