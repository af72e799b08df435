import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { provide } from "#libs/shared/service.ts";
import { answerGrader } from "./practice/needs.ts";

/** Apart from `provide_queue.ts`: what knows of backends is not in the page's first script. */
export function provideAiGrading(): void {
  provide(answerGrader, {
    isOffered: (zib) => mayUseAi([zib], AiFeature.FlashcardGrading),
    grade: async (...args) => (await import("./practice/card/ai_grader.ts")).gradeTypedAnswerWithAi(...args),
  });
}
