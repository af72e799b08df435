/*
 * Registers the quiz commands and the way to set up a practice exam, so that other parts of the
 * client can reach them. Names, icons and the checks for whether a command is offered exist from
 * start-up, while the dialogs and flows behind them are imported only when a command runs.
 * Commands that ask about a study plan find it through `sourceToAsk`, which prefers the given
 * document to the current source of the learning place.
 */
import { studyPlaces } from "#client/ai_agent/needs.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature, enableAIFeatures, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { AddFlashcardsIcon, ExamPadFilledIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { provide } from "#libs/shared/service.ts";
import { coursesOfSources, learningPlace } from "../needs.ts";

/** For windows, once at start-up. */
export function provideQuizzes(): void {
  // A function, so that the setting is read whenever a command is checked and not once at
  // start-up.
  const isOffered = () => enableAIFeatures(AiFeature.QuizQuestionGeneration);
  /** With a study plan there is something to ask about. A PDF is no document with lines, but stands on screen. */
  const sourceToAsk = ({ document }: { document?: ZibObject }) =>
    [document, Tracker.nonreactive(() => learningPlace().currentSource())].find(
      (source) => (source?.learn_pdf_generation ?? source?.learn_pdf_state)?.sectionOrder?.length > 0,
    );
  // The course on screen comes before the document. The result is undefined if there is neither.
  const placeFor = (document: ZibObject | undefined) => coursesOfSources().onScreen?.() ?? document;
  const hasSections = (lookup: { document?: ZibObject }) => isOffered() && sourceToAsk(lookup) !== undefined;
  // The spread keeps the other members of what `studyPlaces` gives at this moment; without it they
  // would be missing from the new object.
  provide(studyPlaces, {
    ...studyPlaces(),
    // The presence of `zibs` tells notes from other sources.
    async setUpPracticeExam(source) {
      const { openExamOfNotes, openTextExamDialog } = await import("./from_text/text_exam_dialog.tsx");
      if ("zibs" in source) await openExamOfNotes(source.zibs);
      else openTextExamDialog(source);
    },
  });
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
        opens: true,
        // No text is passed along, only the place.
        run: async ({ document }) =>
          (await import("./from_text/text_exam_dialog.tsx")).openTextExamDialog(undefined, placeFor(document)),
      },
    },
    cardsFromText: {
      row: {
        name: "Generate AI Flashcards",
        category: "AI Tools",
        quickCode: "aicards",
        when: [],
        icon: AddFlashcardsIcon,
        keywords: "cards text paste clipboard",
      },
      action: {
        isOffered: isMagicCopyPasteEnabled,
        opens: true,
        run: async ({ document }) =>
          (await import("./from_text/text_cards_dialog.tsx")).openTextCardsDialog(placeFor(document)),
      },
    },
    practiceQuiz: {
      row: {
        name: "New Practice Quiz",
        category: "AI Tools",
        quickCode: "pq",
        when: [],
        icon: ExamPadFilledIcon,
        keywords: "exam test questions sections",
      },
      action: {
        isOffered,
        opens: true,
        run: async (lookup) => {
          const { askForQuizSource, startNewQuiz } = await import("./setup/new_quiz.ts");
          const source = sourceToAsk(lookup);
          // This command is offered without a study plan too, so there may be no source, and then
          // the user is asked for one.
          if (source) await startNewQuiz(source._id);
          else askForQuizSource();
        },
      },
    },
    openQuestionSet: {
      row: {
        name: "Open Question Set…",
        category: "AI Tools",
        quickCode: "qset",
        when: [],
        icon: ExamPadFilledIcon,
        keywords: "question bank passages exam file import mcat",
        description: "Questions on passages, from a file",
      },
      action: { run: async () => (await import("./question_bank/open_question_set.ts")).openQuestionSetFile() },
    },
    learnByChoices: {
      row: {
        name: "Learn by Multiple Choice",
        category: "Flashcard Configuration",
        quickCode: "lmc",
        when: ["cards"],
        icon: ExamPadFilledIcon,
        keywords: "quiz rounds cards deck",
      },
      action: {
        isOffered: ({ document }) => document !== undefined,
        // The `!` relies on `isOffered`, which requires a document.
        run: ({ document }) => pages().open("LearnMCQ", { id: document!._id }),
      },
    },
    oralExam: {
      row: {
        name: "Oral Exam",
        category: "AI Tools",
        quickCode: "oral",
        when: [],
        icon: RecordLectureIcon,
        keywords: "viva speak examiner practice",
      },
      action: {
        isOffered: hasSections,
        // `hasSections` offers the command only where `sourceToAsk` finds a source. The source is
        // looked up again here, after the import, so it is the one that is current by then.
        run: async (lookup) => (await import("./setup/new_quiz.ts")).startOralExam(sourceToAsk(lookup)!),
      },
    },
  });
}
