/*
 * Draws one question and reports what is done with it. Nothing about the answer is kept here: what
 * is selected, typed and revealed comes in with the stored question, and each press or key goes
 * out through a callback, so a change shows only when the props come back changed. The one state
 * of its own is which options are struck out. A question takes one of three forms: a sentence with
 * blanks, a list of options, or a field for a typed answer, and the form also decides which keys
 * the frame listens to.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { DONT_KNOW_ANSWER_ID, type PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { CheckIcon, CloseIcon, StrikethroughSolidIcon } from "#client/ui/icons/icons.ts";
import { clozeChoicesOf, clozeOf } from "../questions/cloze_answer.ts";
import { gradeOfAnswer, type NormalizedExamQuestion, resultOf } from "../questions/exam_questions.ts";
import { letterOf, QuestionFrame } from "../questions/question_frame.tsx";
import { QuestionText } from "../questions/question_text.tsx";
import { ClozeSentence } from "../skin/cloze_sentence.tsx";
import { MarkableText } from "../skin/markable_text.tsx";
import { FreeResponseAnswerBar } from "./free_response_answer_bar.tsx";

interface QuestionViewProps {
  question: NormalizedExamQuestion;
  stored: PracticeExamQuestion;
  mode: "study" | "test";
  /** As on the screens of real exams: words can be marked, and answers that can't be right crossed out. Names its text. */
  passageId?: string;
  /**
   * Concerns only the typed answer: it is passed to the answer bar and the options ignore it.
   */
  isGrading: boolean;
  /** The dots of all questions. */
  progress: ReactNode;
  /**
   * Without it the row above the question is left out, and the course menu floats at the side of
   * the question instead.
   */
  topicTitle?: string;
  onSkipTopic?(): void;
  /** "Don't need to know this for my course". */
  courseMenu?: ReactNode;
  /**
   * Gets the id of an answer, or DONT_KNOW_ANSWER_ID from the last row.
   */
  onSelect(answerId: string): void;
  /** Of a sentence with blanks: what is chosen for each. */
  onFill(chosen: (number | null)[]): void;
  onType(text: string): void;
  /**
   * One callback for both, so the caller has to tell from the stored answer which of them is
   * meant.
   */
  onSubmitOrGiveUp(): void;
  onGradeAgain(): void;
  onMove(by: 1 | -1): void;
  /** Not given while the tutor can't be asked. */
  onExplain?(): void;
  nextLabel: string;
  onNext(): void;
}

/** One question as a card, with its options or a field for the answer, and the way on. */
export function QuestionView(props: QuestionViewProps): ReactElement {
  const { mode, passageId, question, stored } = props;
  // Decided before the type: a question with blanks is drawn as a sentence even when its type is
  // multiple choice.
  const cloze = clozeOf(stored);
  const text = <QuestionText className="font-semibold text-xl">{question.questionText}</QuestionText>;
  const options = [...question.answers.map(({ id }) => id), DONT_KNOW_ANSWER_ID];
  // Guards everything that belongs to a list: the rows, the option keys of the frame and the hint
  // on letters.
  const isChoice = question.type === "multiple_choice" && !cloze;
  // Struck answers are remembered by id and not by position. They are not stored with the exam, so
  // they last only as long as this view is mounted.
  const [struckIds, setStruckIds] = useState<ReadonlySet<string>>(new Set());
  // Strikes an option out, or takes that back if it was struck already.
  const strikeOut = (id: string) => {
    // Works on a copy, because React would see no change if the same set were handed back.
    const others = new Set(struckIds);
    // The delete returns true only if the id was in the set. From {b}, striking b leaves the set
    // empty, while striking c finds nothing to delete and gives {b, c}.
    if (!others.delete(id)) others.add(id);
    setStruckIds(others);
  };
  // What is typed has a field of its own until the answer is shown.
  const takesKeys = isChoice || !!stored.answerRevealed;

  return (
    <QuestionFrame
      // A press on the other mode leaves the keys to its button.
      name={`${question.id} ${mode}`}
      takesKeys={takesKeys}
      optionIds={isChoice ? options : []}
      onChoose={props.onSelect}
      onMove={props.onMove}
      onNext={props.onNext}
      className="mx-auto max-w-[720px] px-4 pt-4 pb-10"
    >
      {/* While questions are being written, its rows grow upwards, and no option moves away from the pointer. */}
      <div className="flex min-h-19 flex-col justify-end [@media(max-height:700px)]:min-h-9">{props.progress}</div>
      <div className="rounded-lg border px-9 pt-7 pb-6 shadow-10 zq-clr-background-elevated @max-[560px]:px-5">
        {!props.topicTitle && <span className="float-end ms-3 -mt-1">{props.courseMenu}</span>}
        {props.topicTitle && (
          <div className="mb-2 flex items-center gap-4 text-sm zq-clr-content-secondary">
            <span className="min-w-0 flex-1 truncate">{props.topicTitle}</span>
            {props.courseMenu}
            {props.onSkipTopic && (
              <button
                type="button"
                className="shrink-0 font-medium hover:zq-clr-content-primary"
                onClick={props.onSkipTopic}
              >
                {translate("Skip this topic")}
              </button>
            )}
          </div>
        )}
        {cloze ? (
          <ClozeSentence
            question={cloze}
            chosen={clozeChoicesOf(stored)}
            isRevealed={!!stored.answerRevealed}
            onChoose={props.onFill}
          />
        ) : passageId ? (
          <MarkableText passageId={passageId} questionId={question.id} mode={mode}>
            {text}
          </MarkableText>
        ) : (
          text
        )}
        {cloze ? null : isChoice ? (
          <div role="radiogroup" aria-label={translate("Answers")} className="-mx-4 mt-6 flex flex-col">
            {question.answers.map(({ id, isCorrect, text }, n) => (
              <AnswerOption
                key={id}
                letter={letterOf(n)}
                isSelected={stored.selectedAnswerId === id}
                isRevealed={!!stored.answerRevealed}
                isCorrect={isCorrect}
                onSelect={() => props.onSelect(id)}
                isStruck={struckIds.has(id)}
                onStrike={passageId && !stored.answerRevealed ? () => strikeOut(id) : undefined}
              >
                <QuestionText isOption>{text}</QuestionText>
              </AnswerOption>
            ))}
            <AnswerOption
              letter={letterOf(question.answers.length)}
              isSelected={stored.selectedAnswerId === DONT_KNOW_ANSWER_ID}
              isRevealed={!!stored.answerRevealed}
              isCorrect={false}
              onSelect={() => props.onSelect(DONT_KNOW_ANSWER_ID)}
            >
              <span className="zq-clr-content-secondary">{translate("I don't know")}</span>
            </AnswerOption>
          </div>
        ) : (
          <div className="mt-5">
            <FreeResponseAnswerBar
              question={question}
              mode={mode}
              answerText={stored.freeResponseAnswer ?? ""}
              isAnswerRevealed={!!stored.answerRevealed}
              isFinished={false}
              isGrading={props.isGrading}
              grade={gradeOfAnswer(stored)}
              isUngraded={resultOf(stored, question.index) === "ungraded"}
              onGradeAgain={props.onGradeAgain}
              onAnswerChange={props.onType}
              onSubmitOrGiveUp={props.onSubmitOrGiveUp}
            />
          </div>
        )}
      </div>
      <div className="mt-4 flex flex-wrap items-center justify-end gap-2">
        <div className="mr-auto flex items-center gap-1.5 text-sm zq-clr-content-secondary @max-[560px]:hidden">
          {isChoice && (
            <span className="mr-2">
              {translate("<first></first> to <last></last> answer", {
                first: () => <KeyHint key="first" keys="A" />,
                last: () => <KeyHint key="last" keys={letterOf(question.answers.length)} />,
              })}
            </span>
          )}
          <KeyHint keys="ArrowLeft" /> <KeyHint keys="ArrowRight" /> {translate("move")}
        </div>
        {props.onExplain && stored.answerRevealed && (
          <Button size="large" onClick={props.onExplain}>
            {translate("Show Explanation")}
          </Button>
        )}
        <Button size="large" kind="primary" shortcut={takesKeys ? "Enter" : undefined} onClick={props.onNext}>
          {props.nextLabel}
        </Button>
      </div>
    </QuestionFrame>
  );
}

interface AnswerOptionProps {
  letter: string;
  isSelected: boolean;
  /**
   * Once true, colours tell right from wrong, and the selection alone no longer has a ground of
   * its own.
   */
  isRevealed: boolean;
  isCorrect: boolean;
  onSelect(): void;
  isStruck?: boolean;
  onStrike?(): void;
  children: ReactNode;
}

/**
 * Draws one row. Look, mark and spoken text all follow from the three flags, so they can't
 * disagree.
 */
export function AnswerOption({ letter, isSelected, isRevealed, isCorrect, ...props }: AnswerOptionProps): ReactElement {
  // The right option is marked on revealing even if another was chosen.
  const isRight = isRevealed && isCorrect;
  // Only the chosen option can be wrong. Suppose A is right and B was chosen: A turns right, B
  // wrong, and C is neither and just fades.
  const isWrong = isRevealed && isSelected && !isCorrect;
  // The order matters: right comes first, then the selection before revealing. A revealed option
  // that is not right gets no ground, so a wrong choice is told by its mark, and the hover colour
  // is left to options that can still be chosen.
  const ground = isRight
    ? "zq-clr-background-success"
    : isSelected && !isRevealed
      ? "zq-clr-background-accent"
      : isRevealed
        ? ""
        : "hover:zq-clr-background-secondary";
  // The strike button stands beside the option and not in it, since a button may not hold another
  // one. The option is only aria-disabled once revealed: it keeps the focus and a press still
  // calls onSelect, so what such a press does is up to the caller.
  return (
    <div
      className={`group flex items-center rounded-md ${ground} ${isRevealed && !isRight && !isWrong ? "zq-clr-content-secondary" : ""}`}
    >
      {/* biome-ignore lint/a11y/useSemanticElements: an option holds formulas and pictures */}
      <button
        type="button"
        role="radio"
        aria-checked={isSelected}
        aria-disabled={isRevealed}
        // From then on its words are there to be read.
        data-explained={isRevealed || undefined}
        onClick={props.onSelect}
        className="flex min-h-12 min-w-0 flex-1 items-center gap-3 px-4 py-2.5 text-start text-base"
      >
        <OptionMark letter={letter} mark={isRight ? "right" : isWrong ? "wrong" : isSelected ? "chosen" : "none"} />
        <span className={`min-w-0 flex-1 ${props.isStruck ? "line-through opacity-60" : ""}`}>{props.children}</span>
        {(isRight || isWrong) && (
          <span className="sr-only">
            {isRight ? translate("Right answer") : translate("Your answer, which is wrong")}
          </span>
        )}
      </button>
      {props.onStrike && (
        <IconButton
          icon={StrikethroughSolidIcon}
          size="small"
          label={props.isStruck ? translate("Undo strike out") : translate("Strike out")}
          isActive={props.isStruck}
          className={`me-3 ${props.isStruck ? "" : "opacity-0 focus-visible:opacity-100 group-hover:opacity-100"}`}
          onClick={props.onStrike}
        />
      )}
    </div>
  );
}

/**
 * An option has exactly one of these. AnswerOption tests right and wrong before chosen, so a
 * revealed choice never keeps the plain chosen look.
 */
export type Mark = "right" | "wrong" | "chosen" | "none";

/**
 * The Record type makes the compiler ask for a look whenever a mark is added.
 */
const looksOfMark: Record<Mark, string> = {
  right: "bg-(--success) zq-clr-content-on-accent",
  wrong: "bg-(--danger) zq-clr-content-on-accent",
  chosen: "bg-(--content-accent) zq-clr-content-on-accent",
  none: "border border-(--content-tertiary) zq-clr-content-secondary",
};

export function OptionMark({ letter = "", mark }: { letter?: string; mark: Mark }): ReactElement {
  // Hidden from screen readers, which get the same from aria-checked and the hidden text of the
  // option. An icon takes the letter's place for right and wrong; chosen and none keep the letter,
  // or stay empty when none is given.
  return (
    <span
      aria-hidden
      className={`grid size-[22px] shrink-0 place-items-center rounded-full font-medium text-sm ${looksOfMark[mark]}`}
    >
      {mark === "right" ? <CheckIcon size={13} /> : mark === "wrong" ? <CloseIcon size={13} /> : letter}
    </span>
  );
}
