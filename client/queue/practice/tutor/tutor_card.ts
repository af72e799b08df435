/*
 * Makes a flat record of a card in practice for the tutor: question and answer as text, the state
 * of the typed answer, and functions that act on the card. The plain fields are read when the
 * record is built, while the functions work on the live card, so a caller needs a new record to
 * see a change. Giving a grade takes two steps: rate picks it and the words of reply, and apply
 * submits it if the card still stands where it did.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type GradeWord, gradeOf, grades } from "#client/records/grades.ts";
import type { GradeName } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { readingAloud } from "#client/ui/needs.ts";
import type { TutorCard, TutorRating } from "#client/ui/registries/tutor_card.ts";
import type { Fuzziness } from "../../queue_settings.ts";
import { queueSettings } from "../../queue_settings.ts";
import { answerOfFace, plainLine, textForAi } from "../card/card_text.ts";
import { ListCard } from "../card/list_card.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isAnswerShared, readingOf } from "../card/spoken_card.ts";
import { isRight, type TypedAnswer } from "../card/typed_answer.ts";
import { queueTutor } from "../needs.ts";

/** With what only practice itself asks of it. */
interface PractisedCard extends TutorCard {
  /**
   * Left out while the answer is still being checked, though the student's text may already be
   * there.
   */
  result?: TypedAnswer;
  comparisonMode: Fuzziness;
  setComparisonMode(mode: Fuzziness): void;
  /** Asks the AI anew. Only where it has not judged. */
  retryGrading?(): void;
  /** Where the tutor could not grade: the texts are compared here. */
  gradeOffline(texts: readonly string[], options?: { wasSpoken: boolean }): void;
}

/** Reactive. */
export function tutorCardOf(card: SpacedRepetitionBase): PractisedCard {
  const { cardId, q } = card.item;
  const { face } = card;
  const result = card.typedGrading.answerForAi;
  const reading = readingOf(card);
  // Blank lines fall away: " paris " and "" leave just "paris". If nothing is left, the record has
  // no student answer instead of an empty one.
  const studentAnswer = result?.lines.map(({ typed }) => typed.trim()).filter(Boolean);
  return {
    zib: q,
    cardId,
    question: [
      textForAi(
        q,
        face.question.flatMap((part) => (part.kind === "blank" ? ["____"] : part.text)),
      ),
      ...(card instanceof MultipleChoiceCard ? card.options.map(lineOf) : []),
    ].join("\n"),
    hint: face.hint ?? "",
    answer: textForAi(q, answerOfFace(face)) || answerLinesOf(card).join("\n"),
    answerLineCount: card.numTypedAnswers,
    isAnswerShared: isAnswerShared(card),
    isComparable: card.hasComparableAnswer,
    revealed: card.revealedAnswer,
    readAloud: reading.texts.length > 0 ? () => readingAloud().read(reading) : undefined,
    forgotScreen: card.inForgotModeScreen,
    studentAnswer: studentAnswer?.join("\n") || undefined,
    result: result?.isChecking ? undefined : result,
    comparisonMode: queueSettings.typeInAnswerFuzziness.get(),
    setComparisonMode: (mode) => void queueSettings.typeInAnswerFuzziness.set(mode),
    submit: (texts) => card.checkTypedAnswer(texts),
    rate: (word) => rate(card, word),
    goOn: () => card.goOn(),
    retryGrading: card.typedGrading.canAskAi ? () => card.typedGrading.askAi(true) : undefined,
    gradeOffline(texts, { wasSpoken } = { wasSpoken: false }) {
      card.checkTypedAnswer(texts, { isOffline: true });
      // Has to follow the check, since it reads the result which that leaves on the card. Typed
      // answers stay silent.
      const sound = wasSpoken && soundFor(card.typedAnswer);
      if (sound) queueTutor().playSound(sound);
      void recordUsage("QueueTutorAnswerGraded");
    },
  };
}

/**
 * Gives no rating before the answer is revealed. After that a given word decides the grade, and
 * without one the card's own proposal does.
 */
function rate(card: SpacedRepetitionBase, word: GradeWord | undefined): TutorRating | "pick-a-grade" | undefined {
  if (!card.revealedAnswer) return undefined;
  // While the check is running the proposal isn't used, so the caller is told that a grade must be
  // picked. A given word doesn't have to wait.
  if (!word && card.typedAnswer?.isChecking) return "pick-a-grade";
  const grade = word ? grades.find((each) => each.word === word)!.score : card.proposedGrade;
  // Remembered for apply. If a list card has moved from its first line to its second in the
  // meantime, a rating made for the first does nothing and doesn't grade the second.
  const step = stepOf(card);
  return {
    word: translate(replies[gradeOf(grade).name]),
    // The card itself ignores answers once it has left the screen.
    apply: () => stepOf(card) === step && card.revealedAnswer && card.answerCard(grade),
  };
}

/**
 * Only list cards have steps. For other cards both sides of the comparison are undefined and thus
 * equal, which leaves the decision to the remaining checks.
 */
const stepOf = (card: SpacedRepetitionBase) => (card instanceof ListCard ? card.currentLine : undefined);

/**
 * Kept in English and translated on use, so a change of wording here also changes the text that is
 * looked up.
 */
const replies: Readonly<Record<GradeName, string>> = {
  AGAIN: "Not quite.",
  HARD: "Almost.",
  GOOD: "Got it.",
  EASY: "Perfect.",
};

/** Nothing for an answer that is not judged. */
function soundFor(result: TypedAnswer | undefined): "correct" | "wrong" | undefined {
  if (!result || result.isChecking || result.aiGradeUnavailable) return undefined;
  // One wrong line is enough: two right out of three still sound wrong.
  return result.lines.every(isRight) ? "correct" : "wrong";
}

/**
 * Used when the face of the card gives no answer text. Multiple choice gives its right options, a
 * list its current line, an outline the lines it asks; other cards give nothing, so their answer
 * stays empty.
 */
function answerLinesOf(card: SpacedRepetitionBase): string[] {
  if (card instanceof MultipleChoiceCard) return card.options.filter((option) => card.isCorrect(option)).map(lineOf);
  // The others are still to be asked.
  if (card instanceof ListCard) return card.currentLine ? [lineOf(card.currentLine.zib)] : [];
  return card instanceof OutlineQueueCard ? card.askedLines.map(({ zib }) => lineOf(zib)) : [];
}

const lineOf = (zib: ZibObject) => textForAi(zib, plainLine(zib.key));
