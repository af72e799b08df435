/*
 * Replaces a few entries of two registered services with quiz screens and an opener for a question
 * reached from an email. The code behind each is loaded through a dynamic import, so calling the
 * provider does not load the quiz modules themselves.
 */
import { flashcardScreens } from "#client/queue/needs.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { learningScreens } from "../needs.ts";

/** The pages of exams. */
export function provideQuizPlace(): void {
  // The spread carries over the entries registered so far, so this must run after whatever
  // provides the rest.
  provide(learningScreens, {
    ...learningScreens(),
    // The ids change places on the way: the PDF comes first here, the quiz first in the call
    // below.
    async openStudyEmailQuestionFromEmail(learnPdfZibId, quizId, initialQuestionIndex) {
      const { openPracticeExamWithOptions } = await import("#client/learning/quizzes/open_quiz.ts");
      const options = { initialQuestionIndex, forceInitialQuestionIndex: true, fromEmail: true };
      openPracticeExamWithOptions(quizId, learnPdfZibId, options);
    },
    OralExamPage: lazyComponent(
      async () => (await import("#client/learning/quizzes/oral/oral_exam_page.tsx")).OralExamPage,
    ),
  });
  provide(flashcardScreens, {
    ...flashcardScreens(),
    LearnMCQPage: lazyComponent(
      async () => (await import("#client/learning/quizzes/learn_mcq/learn_mcq_page.tsx")).LearnMCQPage,
    ),
  });
}
