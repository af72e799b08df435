/*
 * Checks how the outline type shapes what is asked about a video, and how the tagged reply with
 * further answers is read. The steps that need a server are replaced by small functions, so only
 * the choice of lines and goals is tested.
 */
import { expect, test } from "vitest";
import { AiContext } from "./ai_context.ts";
import { getYoutubeTutorQuestionsOnServer, parseAdditionalRightAnswers } from "./video_questions.ts";

// The normal mode keeps both lines, the second indented by its level; the advanced mode drops the
// unimportant one.
test.each([
  ["normal", "- Cells\n  - They are small", "standardized_exam"],
  ["advanced", "- Cells", "thesis"],
] as const)("of a video in the mode %j, the questions are about %j", async (outlineType, outline, goal) => {
  const context = { userId: "userA", ip: null };
  const advancedGoals = { goal: "thesis", class_name: null, exam_name: null, what_to_learn: "all" };
  const reply = await getYoutubeTutorQuestionsOnServer(
    { videoId: "abc", outlineType, languageSpec: "", checkRemoveDupes: true },
    AiContext.fromRpcContext(context),
    context,
    {
      runProcedure: async (_, { videoId }) => ({ status: 200, data: { transcript: `of ${videoId}` } }),
      async parseTranscript(transcript) {
        expect(transcript).toBe("of abc");
        return [
          { text: "Cells", level: 0, isImportant: true },
          { text: "They are small", level: 1, isImportant: false },
        ];
      },
      advancedGoals,
      // Hands back what it was given, so that the outline and goal can be read from the result.
      generateQuestions: async ({ importantOutline, goals }) => [[importantOutline, goals.goal]],
    },
  );
  expect(reply.allSectionsTutorQuestions).toEqual([[outline, goal]]);
});

test("further right answers are read without repeats, also when the end is missing", () => {
  const output = "<REASONING>Synonyms.</REASONING><GOOD_ANSWERS>\nmitochondrion\n powerhouse\nmitochondrion";
  expect(parseAdditionalRightAnswers(output)).toEqual(["mitochondrion", "powerhouse"]);
  expect(() => parseAdditionalRightAnswers("<BAD_ANSWERS>none</BAD_ANSWERS>")).toThrow("BAD_ANSWERS");
});
