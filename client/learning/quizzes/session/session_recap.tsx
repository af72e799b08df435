/*
 * Shows the end of a guided quiz and offers the ways on from it. SessionRecap groups the score by
 * topic, asks the tutor for a line once after mounting, and hands the results to
 * SessionQuizRecapCard. The follow-ups share what was missed: wrong questions become flashcards,
 * names of missed topics focus further questions, and their ids pick the targeted lesson. The AI
 * setting gates the tutor's line, further questions and the lesson, while flashcards are offered
 * without it.
 */
import { type ReactElement, type ReactNode, useEffect, useMemo, useState } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { isInteractiveLearnOn } from "#client/settings/experiments/feature_switches.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AddFlashcardsIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { ExamScore } from "../exam/exam_score.ts";
import { findSource } from "../exam/exam_store.ts";
import type { QuizTopics } from "../exam/section_topics.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { wordsFor } from "../writing/practice_exam_writer.ts";
import { saveMissedQuestionFlashcards, wordsForMadeCards } from "./missed_cards.ts";
import { writeMoreSessionQuizQuestions } from "./more_questions.ts";
import { isTooShortForRecap, recapTopics, writeSessionQuizRecap } from "./recap.ts";
import { SessionQuizRecapCard } from "./recap_card.tsx";

interface SessionRecapProps {
  examId: string;
  exam: PracticeExam;
  questions: readonly NormalizedExamQuestion[];
  score: ExamScore;
  topics: QuizTopics;
  /** Its first button is what is to be done next. */
  isMain: boolean;
  masteryCard?: ReactNode;
  /** Questions were added to this quiz. */
  onMoreQuestions(): void;
  onDone(): void;
}

const MORE_QUESTIONS = 5;

/** The end of a guided quiz: the tutor's words, and the way on to what was missed. */
export function SessionRecap({ exam, examId, questions, score, topics, ...props }: SessionRecapProps): ReactElement {
  const byTopic = useMemo(() => recapTopics(exam, score, topics), [exam, score, topics]);
  const hasTutor = useReactive(enableAIFeatures, [], "SessionRecap");
  // Lessons are written from the sections of a file.
  const hasLesson = useReactive(
    () => {
      // While no source is found here, isPdf is undefined and the whole expression is false, so no
      // lesson is offered.
      const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(exam.learnPdfZibId);
      const isPdf = source?.hasPowerup(BuiltInPowerupCode.UploadedFile);
      // The order matters: source is known to exist only once isPdf is true, and the non-null
      // assertion relies on that. A section that is absent from the learning content hides the
      // lesson as well.
      return (
        hasTutor &&
        isInteractiveLearnOn() &&
        !!isPdf &&
        getLearningContentReactive(source!).sections.has(exam.learnPdfSectionId)
      );
    },
    [hasTutor, exam.learnPdfZibId, exam.learnPdfSectionId],
    "SessionRecapLesson",
  );
  // Undefined until the request settles. An empty string means it settled without words: no tutor,
  // too short a quiz, no source, or a failure.
  const [line, setLine] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: said once, of the result as it was
  useEffect(() => {
    // Cleared on unmount, so that words which come later set no state. The request itself is not
    // cancelled by this.
    let isShown = true;
    const ask = async () => {
      // Both conditions are checked before the lookup, so a quiz without a tutor or with too few
      // questions asks for nothing.
      const source = hasTutor && !isTooShortForRecap(score) ? await findSource(exam.learnPdfZibId) : undefined;
      // With 7 right answers out of 10 the tutor is given "7/10".
      const result = `${score.correctCount}/${score.totalQuestions}`;
      return source ? writeSessionQuizRecap(source, result, byTopic) : "";
    };
    // The catch stands before the then, so a failed request ends as an empty string and still
    // settles the line. Nobody is told, as the recap works without it.
    void ask()
      .catch(() => "")
      .then((said) => isShown && setLine(said));
    return () => {
      isShown = false;
    };
  }, []);
  // The card's mastered list takes the opposite of this test, so each topic lands on exactly one
  // side.
  const missedTopics = byTopic.filter((topic) => topic.missed);
  // Results are looked up by the question's own index, not by its position in this list. Only
  // "wrong" counts; any other result makes no card.
  const missed = questions.filter(({ index }) => score.results[index] === "wrong");
  const saveCards = async () => {
    const count = await saveMissedQuestionFlashcards(exam, missed);
    // Undefined, zero and a count mean different things here: undefined ends without a message,
    // zero says that the cards exist already, and a count is announced.
    if (count === undefined) return;
    toast.success(count > 0 ? wordsForMadeCards(count) : translate("These questions are flashcards already."));
  };
  const askMore = async () => {
    try {
      const focus = missedTopics.map(({ name }) => name);
      // Missed topics "Osmosis" and "Diffusion" give the focus "Osmosis; Diffusion". With nothing
      // missed the joined text is empty and becomes undefined, so the request names no focus.
      const request = { count: MORE_QUESTIONS, focus: focus.join("; ") || undefined };
      if (await writeMoreSessionQuizQuestions(examId, exam, request)) props.onMoreQuestions();
    } catch (error) {
      toast.error(wordsFor(error));
    }
  };
  const learnMissed = async () => {
    try {
      // Looked up again at the press, since the source may have gone after the button was drawn.
      // The error thrown for that lands in the catch below, which shows its text.
      const source = await findSource(exam.learnPdfZibId);
      if (!source) throw new Error(translate("This material is no longer available."));
      // Loaded only when the button is pressed. A failed load ends in the same catch as a failed
      // lesson.
      const { openTargetedLesson } = await import("../../lessons/page/targeted_lesson.ts");
      await openTargetedLesson(source, exam.learnPdfSectionId, new Set(missedTopics.map(({ id }) => id)));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  return (
    <SessionQuizRecapCard
      isMain={props.isMain}
      zibbyLine={line}
      tooShort={isTooShortForRecap(score)}
      allCorrect={score.totalQuestions > 0 && score.correctCount === score.totalQuestions}
      mastered={byTopic.filter((topic) => !topic.missed)}
      missed={missedTopics.map(({ name }) => name)}
      masteryCard={props.masteryCard}
      onAnotherQuiz={hasTutor ? askMore : undefined}
      onTargetedLesson={hasLesson && missedTopics.length > 0 ? learnMissed : undefined}
      hideDone
      onDone={props.onDone}
      doneLabel={translate("Done")}
    >
      {missed.length > 0 && (
        <Button startEnhancer={AddFlashcardsIcon} onClick={() => void saveCards()}>
          {translate("Make flashcards of what I missed")}
        </Button>
      )}
    </SessionQuizRecapCard>
  );
}
