/*
 * Takes a written answer from typing to a verdict and renders that verdict. `check` sends the
 * trimmed draft to the grader, and the stage moves from "typing" to "checking"; a grade leads to
 * `finish`, a failure to "judging", where the student's own yes or no leads to `finish` as well.
 * From there a result goes through `leave` to the caller, unless `onMistake` keeps the student at
 * the field. While the field is active, it also registers itself with the player, so that text and
 * checking can be driven from outside. The result that comes out is what `AnswerResult` expects.
 */
import { type ReactElement, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { useDraft } from "../player/kept_text.ts";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";
import { gradeLessonAnswer, type LessonGrade } from "./grade_answer.ts";
import { findUnmatchedWords } from "./language_words.ts";
import { LessonText } from "./lesson_text.tsx";
import { GradeVerdict } from "./verdict.tsx";

/** An answer in the student's own words, and what became of it. */
export interface LessonFieldResult extends Partial<LessonGrade> {
  studentAnswer: string;
  /** Absent while nobody has judged it. */
  isRight?: boolean;
  /**
   * Set in place of `isRight` and a verdict when the question was left out, so a skipped result
   * says nothing about right or wrong.
   */
  skipped?: boolean;
}

interface AnswerFieldProps {
  question: string;
  correctAnswer: string;
  acceptedAnswers?: readonly string[];
  /** Several lines. */
  isLong?: boolean;
  /** Takes the focus. */
  isActive: boolean;
  onResult(result: LessonFieldResult): void;
  /** Called with a wrong answer in place of `onResult`, as long as it answers true. */
  onMistake?(result: LessonFieldResult): boolean;
}

/**
 * Asks for an answer and has it judged. Where nobody can judge it, the right one is shown and the student does. The caller shows the
 * question, and the result once there is one.
 */
export function AnswerField(props: AnswerFieldProps): ReactElement {
  const { question, correctAnswer, acceptedAnswers, isLong, isActive, onResult, onMistake } = props;
  const { source, noteActivity } = useLessonInPlay();
  // The draft is kept under the question's text. `typed` is for rendering, while `latest` is a
  // ref, which `check` reads so that it doesn't depend on the render it was created in.
  const { text: typed, latest, change } = useDraft(question);
  const [stage, setStage] = useState<"typing" | "checking" | "judging">("typing");
  // Holds the grading call under way, so that unmounting can abort it.
  const request = useRef<AbortController>(undefined);
  const yes = useRef<HTMLButtonElement>(null);
  useEffect(() => () => request.current?.abort(), []);

  // The draft is emptied before the result is handed over, or the old answer would be there again
  // when the same question is next asked.
  const leave = (result: LessonFieldResult) => {
    change("");
    onResult(result);
  };
  // Both the grader's verdict and the student's own end here. The stage goes back to "typing"
  // first: when `onMistake` answers true, `leave` is not called, and the field stays with its
  // draft, ready for another try.
  const finish = (result: LessonFieldResult) => {
    noteActivity({ isRight: result.isRight === true });
    setStage("typing");
    if (result.isRight || !onMistake?.(result)) leave(result);
  };
  const check = async () => {
    const studentAnswer = latest.current.trim();
    // Blank input is ignored, and so is a second submit while a grade is awaited or the student is
    // judging.
    if (!studentAnswer || stage !== "typing") return;
    setStage("checking");
    const { signal } = (request.current = new AbortController());
    // A rejected call becomes undefined here, which further down means "nobody could judge it" and
    // not "wrong".
    const grade = await gradeLessonAnswer({
      ...{ question, correctAnswer, acceptedAnswers, studentAnswer, signal },
      source: source.zib,
    }).catch(() => undefined);
    // An aborted call ends in the same undefined as a failed one. Without this check an unmounted
    // field would go on to change its stage.
    if (signal.aborted) return;
    // Only "correct" counts as right: "partially_correct" gives `isRight: false` and can therefore
    // still go to `onMistake`. The rest of the grade travels along for `AnswerResult`.
    if (grade) finish({ studentAnswer, isRight: grade.verdict === "correct", ...grade });
    else setStage("judging");
  };
  const inUse = usePlayer()?.answerField;
  // There is no dependency list on purpose of the closures: the object handed to the player holds
  // this render's text, stage and `check`, so it has to be replaced after each render.
  useLayoutEffect(() => {
    if (!isActive || !inUse) return;
    const isSelfJudged = stage === "judging";
    const own = {
      ...{ id: question, value: typed, busy: stage !== "typing", isSelfJudged, change },
      // It gets no focus by itself, or a second Enter would say yes unread.
      check: () => (isSelfJudged ? yes.current?.focus() : void check()),
    };
    inUse.current = own;
    // Cleared only if it is still this field's own entry. Another field may have registered in the
    // meantime, and its entry must stay.
    return () => {
      if (inUse.current === own) inUse.current = undefined;
    };
  });
  const judge = (isRight: boolean) =>
    finish({ studentAnswer: typed.trim(), isRight, verdict: isRight ? "correct" : "incorrect" });

  if (stage === "judging") {
    return (
      <div className="flex flex-col gap-3">
        <p className="text-base zq-clr-content-secondary">{typed}</p>
        <p className="text-base">
          <LessonText inline>{correctAnswer}</LessonText>
        </p>
        <div className="flex items-center gap-2">
          <span className="text-ui zq-clr-content-secondary">{translate("Did you get it right?")}</span>
          <Button ref={yes} onClick={() => judge(true)}>
            {translate("Yes")}
          </Button>
          <Button onClick={() => judge(false)}>{translate("Not quite")}</Button>
        </div>
      </div>
    );
  }
  const field = {
    "aria-label": translate("Your answer"),
    placeholder: translate("Your answer"),
    autoFocus: isActive,
    value: typed,
    onChange: change,
    disabled: stage === "checking",
  };
  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and loading the page anew.
        event.preventDefault();
        void check();
      }}
    >
      {isLong ? <TextArea rows={4} {...field} /> : <TextField size="large" {...field} />}
      <div className="flex gap-2">
        <Button type="submit" isLoading={stage === "checking"} disabled={!typed.trim()}>
          {translate("Check")}
        </Button>
        <Button kind="quiet" onClick={() => leave({ studentAnswer: "", isRight: false, verdict: "incorrect" })}>
          {translate("Show answer")}
        </Button>
      </div>
    </form>
  );
}

/** The verdict, with the right answer where the student's was another one. */
export function AnswerResult({
  question,
  result,
  correctAnswer,
  studentAnswer = <GradedWords {...result} text={result.studentAnswer} />,
  onOverride,
}: {
  question: string;
  result: LessonFieldResult;
  correctAnswer: string;
  /** The same words, marked. */
  studentAnswer?: ReactNode;
  /** The student knows better than the grader. */
  onOverride?(): void;
}): ReactElement {
  // A result without a verdict is shown as incorrect, whatever its `isRight` says.
  const { verdict = "incorrect", text } = result;
  const askTutor = usePlayer()?.askTutor;
  const isRight = verdict === "correct";
  // The `!` holds because the button that calls this is rendered only where `askTutor` exists.
  const explain = () =>
    askTutor!((tutor) => tutor.explainAnswer({ question, correctAnswer, studentAnswer: result.studentAnswer }));
  return (
    <GradeVerdict verdict={verdict}>
      {result.studentAnswer && !isRight && <p className="zq-clr-content-secondary">{studentAnswer}</p>}
      {result.rightPart && isPlain(correctAnswer) ? (
        <GradedWords text={correctAnswer} rightPart={result.rightPart} />
      ) : (
        <LessonText inline>{correctAnswer}</LessonText>
      )}
      {text && (
        <p className="mt-1 text-ui zq-clr-content-secondary">
          <LessonText inline>{text}</LessonText>
        </p>
      )}
      {!text && verdict === "partially_correct" && (
        <p className="mt-1 text-ui zq-clr-content-secondary">
          {translate("Some details were missing. Review the reference answer above.")}
        </p>
      )}
      {!isRight && (askTutor || (onOverride && result.studentAnswer)) && (
        <div className="-ms-2 mt-1 flex gap-1">
          {askTutor && (
            <Button kind="quiet" size="small" onClick={explain}>
              {translate("Explain")}
            </Button>
          )}
          {onOverride && result.studentAnswer && (
            <Button kind="quiet" size="small" onClick={onOverride}>
              {translate("I got it right")}
            </Button>
          )}
        </div>
      )}
    </GradeVerdict>
  );
}

/** Without formulas or other marks. */
const isPlain = (text: string) => !/[$\\*_`<[]/.test(text);

/** An answer in which the words are coloured that the grader has found right or wrong. */
function GradedWords({ text, rightPart, wrongPart }: { text: string } & Partial<LessonGrade>): ReactNode {
  if (!rightPart && !wrongPart) return text;
  // Both parts are compared with the same text, and the two lists are then read by one index, so
  // they must have an entry for the same word at the same place. A missing part is compared as an
  // empty one.
  const [right, wrong] = [rightPart, wrongPart].map((part = "") => findUnmatchedWords(text, part));
  // The wrong part is looked at first: a word found in both parts gets the danger colour, and a
  // word found in neither stays uncoloured.
  return right.map((word, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: words of one answer
    <span key={i} className={!wrong[i].isWrong ? "text-(--danger)" : !word.isWrong ? "text-(--success)" : ""}>
      {`${word.text} `}
    </span>
  ));
}
