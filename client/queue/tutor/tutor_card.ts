import { hidesPrivate, isShared } from "#client/editor/note_views/shared_notes.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { readingAloud } from "#client/ui/needs.ts";
import type { Fuzziness } from "../card/answer_comparison.ts";
import { answerOfFace, plainLine } from "../card/card_text.ts";
import { ListCard } from "../card/list_card.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { readingOf } from "../card/spoken_card.ts";
import { isRight, type TypedAnswer } from "../card/typed_answer.ts";
import { queueTutor } from "../needs.ts";
import { queueSettings } from "../queue_settings.ts";

export type GradeWord = "forgot" | "hard" | "good" | "easy";

export interface Rating {
  /** What the tutor says to it. */
  word: string;
  /** Does nothing once the user has graded in another way. */
  apply(): void;
}

/** The card on screen as the tutor sees it. */
export interface TutorCard {
  zib: ZibObject;
  cardId: string;
  question: string;
  hint: string;
  answer: string;
  answerLineCount: number;
  /** Whether words can be compared with the answer. */
  isComparable: boolean;
  revealed: boolean;
  /** Reads the side that is shown. Nothing when that has no words. */
  readAloud?(): void;
  forgotScreen: boolean;
  studentAnswer?: string;
  result?: TypedAnswer;
  comparisonMode: Fuzziness;
  setComparisonMode(mode: Fuzziness): void;
  submit(texts: readonly string[]): void;
  /** Nothing before the answer is shown. Without a word it takes the grade that stands out. */
  rate(word?: GradeWord): Rating | "pick-a-grade" | undefined;
  /** For whoever only wants to see the next thing. */
  goOn(): void;
  /** Asks the AI anew. Only where it has not judged. */
  retryGrading?(): void;
  /** Where the tutor could not grade: the texts are compared here. */
  gradeOffline(texts: readonly string[], options?: { wasSpoken: boolean }): void;
}

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;
const gradeByWord: Record<GradeWord, Grade> = { forgot: AGAIN, hard: HARD, good: GOOD, easy: EASY };

/** Reactive. */
export function tutorCardOf(card: SpacedRepetitionBase): TutorCard {
  const { cardId, q } = card.item;
  const { face } = card;
  const result = card.typedAnswer;
  const reading = readingOf(card);
  const studentAnswer = result?.lines.map(({ typed }) => typed.trim()).filter(Boolean);
  return {
    zib: q,
    cardId,
    question: [
      textOf(
        q,
        face.question.flatMap((part) => (part.kind === "blank" ? ["____"] : part.text)),
      ),
      ...(card instanceof MultipleChoiceCard ? card.options.map(lineOf) : []),
    ].join("\n"),
    hint: face.hint ?? "",
    answer: textOf(q, answerOfFace(face)) || answerLinesOf(card).join("\n"),
    answerLineCount: card.numTypedAnswers,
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
      const sound = wasSpoken && soundFor(card.typedAnswer);
      if (sound) queueTutor().playSound(sound);
      void recordUsage("QueueTutorAnswerGraded");
    },
  };
}

function rate(card: SpacedRepetitionBase, word: GradeWord | undefined): Rating | "pick-a-grade" | undefined {
  if (!card.revealedAnswer) return undefined;
  if (!word && card.typedAnswer?.isChecking) return "pick-a-grade";
  const grade = word ? gradeByWord[word] : card.proposedGrade;
  const step = stepOf(card);
  return {
    word: wordFor(grade),
    // The card itself ignores answers once it has left the screen.
    apply: () => stepOf(card) === step && card.revealedAnswer && card.answerCard(grade),
  };
}

const stepOf = (card: SpacedRepetitionBase) => (card instanceof ListCard ? card.currentLine : undefined);

function wordFor(grade: Grade): string {
  if (grade === AGAIN) return translate("Not quite.");
  if (grade === HARD) return translate("Almost.");
  return grade === GOOD ? translate("Got it.") : translate("Perfect.");
}

/** Nothing for an answer that is not judged. */
function soundFor(result: TypedAnswer | undefined): "correct" | "wrong" | undefined {
  if (!result || result.isChecking || result.aiGradeUnavailable) return undefined;
  return result.lines.every(isRight) ? "correct" : "wrong";
}

function answerLinesOf(card: SpacedRepetitionBase): string[] {
  if (card instanceof MultipleChoiceCard) return card.options.filter((option) => card.isCorrect(option)).map(lineOf);
  return card instanceof OutlineQueueCard ? card.askedLines.map(({ zib }) => lineOf(zib)) : [];
}

const lineOf = (zib: ZibObject) => textOf(zib, plainLine(zib.key));

/** A model may read it, so private notes don't exist for it. */
function textOf(zib: ZibObject, text: Parameters<typeof toStringWithoutMedia>[0]): string {
  if (!isShared(zib)) return "";
  return toStringWithoutMedia(text, { knowledgeBaseId: zib.owner, hidesZib: hidesPrivate(zib.owner) }).trim();
}
