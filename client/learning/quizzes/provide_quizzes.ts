import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { ExamPadFilledIcon } from "#client/ui/icons/icons.ts";

/** For windows, once at start-up. */
export function provideQuizzes(): void {
  const isOffered = () => enableAIFeatures(AiFeature.QuizQuestionGeneration);
  addCommands({
    quizFromText: {
      row: {
        name: "Generate AI Quiz",
        category: "AI Tools",
        quickCode: "quiz",
        when: [],
        icon: ExamPadFilledIcon,
        keywords: "practice exam test questions text paste",
      },
      action: {
        isOffered,
        run: async () => (await import("./from_text/text_exam_dialog.tsx")).openTextExamDialog(),
      },
    },
  });
}
