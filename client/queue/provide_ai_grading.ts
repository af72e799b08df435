import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { provide } from "#libs/shared/service.ts";
import { answerGrader } from "./needs.ts";

/** Apart from `provide_queue.ts`: what knows of backends is not in the page's first script. */
export function provideAiGrading(): void {
  provide(answerGrader, {
    isOffered: () => enableAIFeatures(AiFeature.FlashcardGrading),
    grade: async (...args) => (await import("./card/ai_grader.ts")).gradeTypedAnswerWithAi(...args),
  });
}
