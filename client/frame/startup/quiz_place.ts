/*
 * Provides the quiz pages, a way into an exam from an e-mail, a reader for the text of files and
 * the voice of the oral exam. Pages, reader and voice are imported when first used. The voice
 * returns at once with a promise for its end and a way to stop it, while the speech module is
 * still loading.
 */
import { examinerVoice } from "#client/learning/quizzes/oral/needs.ts";
import { examFiles } from "#client/learning/quizzes/setup/needs.ts";
import { flashcardScreens } from "#client/queue/needs.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { learningScreens } from "../needs.ts";

/** The pages of exams, the texts of former ones, and the voice that asks in an oral one. */
export function provideQuizPlace(): void {
  // Spreads what is there first: the lesson pages are provided under this same service and have to
  // survive.
  provide(learningScreens, {
    ...learningScreens(),
    async openStudyEmailQuestionFromEmail(learnPdfZibId, quizId, initialQuestionIndex) {
      const { openPracticeExamWithOptions } = await import("#client/learning/quizzes/open_quiz.ts");
      // The question named by the link is forced, so that it is the one asked for and not merely a
      // suggestion.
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
  provide(examinerVoice, { say });
  provide(examFiles, {
    readText: async (file) => (await import("#client/courses/files/file_text.ts")).readSyllabusFileText(file),
  });
}

function say(text: string): { ended: Promise<void>; stop(): void } {
  let stop = () => {};
  const ended = new Promise<void>((resolve) => {
    stop = resolve;
    void import("#client/audio/speech/device_voice.ts").then(({ speakOnDevice }) => {
      const speech = speakOnDevice(text, { onEnd: () => resolve(), isPrivate: true });
      // Stopping resolves the promise itself, so whoever awaits the end goes on whether or not
      // onEnd is called as well. Resolving a second time has no effect.
      stop = () => {
        speech.stop();
        resolve();
      };
    });
  });
  // Wrapped in a function because the variable is given another function once the speech has
  // begun; handing out its present value would keep the old one.
  return { ended, stop: () => stop() };
}
