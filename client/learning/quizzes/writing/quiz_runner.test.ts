/*
 * Stores a quiz that has a source text but no questions, then resumes it twice, before and after
 * its note becomes private. The question writer is mocked, so what is tested is the decision to
 * write, not the writing.
 */
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { AI_PRACTICE_EXAM_SECTION_ID } from "#client/records/practice_exam.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { learnPdfPageStoreTextPracticeExamData } from "../exam/exam_operations.ts";
import { resumeIfNobodyWrites } from "./quiz_runner.ts";
import { writeQuestions } from "./write_questions.ts";

vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));
vi.mock("#client/settings/account/accounts.ts", async (original) => ({
  ...(await original()),
  // Resuming gives up for somebody signed out, before it looks at any notes.
  isSignedOut: () => false,
}));
vi.mock("./write_questions.ts", () => ({ writeQuestions: vi.fn() }));

test("the rest of a quiz on notes is written, unless they have become private", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("quiz\nnote");
  setCurrentKnowledgeBaseId(zib("quiz").owner);
  await zib("quiz").setSources([zib("note")]);
  // The source text makes the resume look up the notes behind the quiz and spares it reading pages
  // or sections.
  const details = { learnPdfZibId: "quiz", learnPdfSectionId: AI_PRACTICE_EXAM_SECTION_ID, sourceText: "Ice floats." };
  const examId = await learnPdfPageStoreTextPracticeExamData("Quiz", [], details);
  await resumeIfNobodyWrites(examId, "quiz");
  expect(writeQuestions).toHaveBeenCalledOnce();
  await zib("note").addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  await resumeIfNobodyWrites(examId, "quiz");
  // Calls add up over the test, so still one means the second resume wrote nothing.
  expect(writeQuestions).toHaveBeenCalledOnce();
});
