/*
 * Pins the exact wording in which slides, boards and exercises reach the tutor's model, so a
 * changed label or line break in those texts fails here. The slides come from one small lesson
 * read by readLesson, while boards and exercises are written in place. No model is called: the
 * results are compared as strings.
 */
import { expect, test } from "vitest";
import { readLesson } from "#client/records/lessons/lesson.ts";
import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import {
  describeBoardColumns,
  describeLessonSlidesOverview,
  describeSlidesForTutor,
  describeYourTurnActivity,
  stripMarkTags,
} from "./lesson_text_for_tutor.ts";

const { slides } = readLesson(smallestLesson)!.lesson;

test("The tutor's model gets the lesson in the form that its prompts know", () => {
  // JSON.stringify escapes line breaks inside values, so the split gives exactly the header and
  // one line of JSON.
  const [header, json] = describeSlidesForTutor([slides[2]], 3).split("\n");
  expect(header).toBe("SLIDE 3: Check");
  expect(JSON.parse(json)).toMatchObject({ kind: "check", isApplicationQuestion: false, check: { correctIndex: 0 } });
  const overview = describeLessonSlidesOverview(slides);
  expect(overview).toMatch(/^# Lesson slides\n\n4 slides\. Only teaching prose/);
  expect(overview).toContain("## Slide 2: The nucleus\nThe nucleus holds the DNA.\n(1 question)");
  expect(overview).not.toContain("In the wall");
});

// In the last case a tspan splits the first label and the second is blank: one becomes "a b", the
// other is dropped. The empty text still keeps its own line.
test.each([
  [[], "(none)"],
  [[{ title: "A", text: " one\n two " }], "COLUMN 2: A\none two"],
  [
    [{ title: "A", text: "", figureSvg: "<svg><text x='1'>a <tspan>b</tspan></text><text> </text></svg>" }],
    "COLUMN 2: A\n\nFigure labels: a b",
  ],
])("The boards %j are told as %j", (columns, text) => {
  expect(describeBoardColumns(columns, 2)).toBe(text);
});

test("What the student is to do is told by the first exercise there is", () => {
  const slide = slides[0];
  const wayOfThinking = { applyCase: "A frog", applyQuestion: "Why?", caseSvg: undefined, points: [] };
  const specialist = {
    kind: "estimate_first",
    question: "How long",
    unit: "m",
    lowest: 0,
    highest: 1,
    answer: 1,
  } as const;
  // Both exercises are set, and wayOfThinking wins.
  expect(describeYourTurnActivity({ ...slide, wayOfThinking, specialist })).toBe(
    "YOUR TURN: the student uses the method on a new case.\nCase: A frog\nQuestion: Why?",
  );
  expect(describeYourTurnActivity({ ...slide, specialist })).toMatch(/Question: How long \(in m\)$/);
  expect(describeYourTurnActivity(slide)).toBeUndefined();
  expect(stripMarkTags('a <MARK class="x">b\nc</mark> d')).toBe("a b\nc d");
});
