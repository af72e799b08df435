/*
 * Tests which course, folder or source the rules about a source belong to, and how saved rules
 * reach the check of quiz questions. Each test starts from a fresh outline in which "biology" is a
 * course, and "semester" and "week 1" are folders.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { addCourseScopeRule, resolveCourseScope } from "./course_scope.ts";
import { getCourseRulesForQuiz } from "./quiz_rules.ts";

// A probability of 0.1 is below what counts as a match, so a question can be covered here only by
// the rule that was made from it.
vi.mock("#client/ai_calls/calls/decisions.ts", () => ({
  runAIDecisionCallAsync: async () => ({ answers: { covered: { noul: 0.1 } } }),
}));

const course = { applied_powerups: { [BuiltInPowerupCode.Class]: { v: true } } };
let find: (id: string) => ZibObject;

beforeEach(async () => {
  find = await openOutline(
    `
semester
  biology
    week 1
      chapter
  notes
    slides
alone`,
    { biology: course },
  );
  for (const id of ["semester", "week 1"]) await find(id).setIsFolder(true);
  // Rules are read and written through the collection of the current knowledge base, so it must be
  // the one that owns the outline.
  setCurrentKnowledgeBaseId(find("alone").owner);
});

// "notes" is neither folder nor course, so it is missing from the places of "slides". "semester"
// lies above the course and is missing for "chapter".
test.each([
  ["chapter", "biology", "course", ["chapter", "week 1", "biology"]],
  ["slides", "semester", "folder", ["slides", "semester"]],
  ["alone", "alone", "pdf", ["alone"]],
])("rules about %j belong to %j", async (source, courseId, kind, ruleZibIds) => {
  expect(await resolveCourseScope(find(source))).toEqual({ courseId, courseName: courseId, kind, ruleZibIds });
});

test("a quiz leaves out what the course does not ask for, until that is taken back", async () => {
  const scope = await resolveCourseScope(find("chapter"));
  const question = { question: "Who found it?", answer: "x" };
  const undo = addCourseScopeRule(scope, { text: " Names ", sourceQuestion: "Who found it?", source: "quiz" });
  addCourseScopeRule(scope, { text: "years", sourceQuestion: "", categoryId: "dates" });
  const rules = () => getCourseRulesForQuiz(find("chapter"));
  // Adding a rule returns before it is stored, hence the polling. The category replaces the text
  // "years" with its description.
  await expect.poll(async () => (await rules()).matchTexts).toEqual(["Names", "Questions that ask for dates or years"]);
  const { check, promptText } = await rules();
  expect(promptText).toContain("- Names\n- Questions");
  expect(await check([question, { question: "Why?", answer: "y" }])).toEqual([true, false]);

  undo();
  await expect.poll(async () => (await rules()).matchTexts).toEqual(["Questions that ask for dates or years"]);
  // The rules are fetched anew, since an earlier check keeps the rules that it was made with.
  expect(await (await rules()).check([question])).toEqual([false]);
});
