/*
 * Shows the question of a slide and hands it to the view for its kind of check. Each view reads
 * and writes its own activity state under a shared key, so whether it shows the input or the
 * outcome follows from what is stored. Choosing, sorting and arranging are judged here and
 * reported together with completion. Typed answers are judged by the answer field, and a thought
 * experiment is only completed. Help tools stay below the question until the slide is done.
 */
import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { type CheckOf, type LessonCheck, questionOf } from "#client/records/lessons/lesson_check.ts";
import { getLessonCheckKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useActivity, useCompletion, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { AnswerField, AnswerResult, type LessonFieldResult } from "./answer_field.tsx";
import { answerOf, type CheckActivity, checkActivityKey } from "./check_answers.ts";
import { ChoiceQuestion } from "./choice_question.tsx";
import { Comparison } from "./comparison.tsx";
import { LanguagePractice } from "./language_practice.tsx";
import { LessonText } from "./lesson_text.tsx";
import { QuestionTools } from "./question_tools.tsx";
import { GradeVerdict } from "./verdict.tsx";

/** The question of a slide. It waits: the lesson goes on without an answer too. */
export function LessonQuestion({ slide, isActive }: { slide: LessonSlide; isActive: boolean }): ReactElement | null {
  const { check } = slide;
  const { isDone } = useCompletion(slide);
  if (!check) return null;
  // Another question at the same place has another state.
  const key = getLessonCheckKey(slide);
  // The key makes React mount everything anew for another question, so no local state is carried
  // over. Blanks are written with escaped underscores, because Markdown would take bare ones for
  // formatting.
  return (
    <section
      key={key}
      data-test="Interactive Learn Question"
      className="rounded-lg border p-6 pb-4 shadow-10 zq-clr-background-elevated"
    >
      <h2 className="text-pretty font-semibold text-lg">
        <LessonText inline>{questionOf(check).replaceAll("___", " \\_\\_\\_\\_\\_ ")}</LessonText>
      </h2>
      <Answer slide={slide} check={check} activityKey={checkActivityKey(slide)} isActive={isActive} />
      {!isDone && check.type !== "thought_experiment" && (
        <QuestionTools
          question={questionOf(check)}
          options={check.type === "multiple_choice" ? check.options : undefined}
          correctAnswer={answerOf(check)}
          explanation={check.explanation}
        />
      )}
    </section>
  );
}

export interface AnswerProps<Type extends LessonCheck["type"] = LessonCheck["type"]> {
  slide: LessonSlide;
  check: CheckOf<Type>;
  activityKey: string;
  isActive: boolean;
}

/**
 * The narrowed check is passed again after the spread, since the switch narrows the variable but
 * not props.check. Every kind needs a case that returns an element; under strict checks the
 * compiler complains about a kind that is left out.
 */
function Answer(props: AnswerProps): ReactElement {
  const { check } = props;
  switch (check.type) {
    case "multiple_choice":
      return <Choice {...props} check={check} />;
    case "classify_examples":
      return <Classification {...props} check={check} />;
    case "arrange_steps":
      return <Arrangement {...props} check={check} />;
    case "fill_blank":
      return <Typed {...props} correctAnswer={check.answer} acceptedAnswers={check.acceptedAnswers} />;
    case "application_response":
      return <Typed {...props} correctAnswer={check.referenceAnswer} isLong />;
    case "language_practice":
      return <LanguagePractice {...props} check={check} />;
    case "thought_experiment":
      return <ThoughtExperiment {...props} check={check} />;
  }
}

/** Marks the question as answered. */
function useAnswered(slide: LessonSlide): (isRight: boolean) => void {
  const { noteActivity } = useLessonInPlay();
  const { complete } = useCompletion(slide);
  // For answers that are right or wrong as a whole. The outcome is noted first, then the slide is
  // completed.
  return (isRight) => {
    noteActivity({ isRight });
    complete();
  };
}

function Choice({ slide, check, activityKey, isActive }: AnswerProps<"multiple_choice">): ReactElement {
  // Null stands for no choice yet. Zero is a real one, the first option, so the value must be
  // tested with ?? and not for truthiness.
  const [chosen, setChosen] = useActivity<CheckActivity["multiple_choice"]>(activityKey, null);
  const answered = useAnswered(slide);
  return (
    <ChoiceQuestion
      check={check}
      chosen={chosen ?? undefined}
      isActive={isActive}
      onChoose={(index) => {
        setChosen(index);
        answered(index === check.correctIndex);
      }}
    />
  );
}

function Typed({
  slide,
  check,
  activityKey,
  isActive,
  correctAnswer,
  acceptedAnswers,
  isLong,
}: AnswerProps & { correctAnswer: string; acceptedAnswers?: readonly string[]; isLong?: boolean }): ReactElement {
  // Null shows the field, a result shows the outcome and the explanation.
  const [result, setResult] = useActivity<LessonFieldResult | null>(activityKey, null);
  const { complete } = useCompletion(slide);
  return (
    <div className="my-4">
      {result ? (
        <AnswerResult question={questionOf(check)} result={result} correctAnswer={correctAnswer} />
      ) : (
        <AnswerField
          {...{ correctAnswer, acceptedAnswers, isLong, isActive }}
          question={questionOf(check)}
          onResult={(given) => {
            // The result is stored before completing. Unlike the choices, nothing is noted here
            // about right or wrong.
            setResult(given);
            complete();
          }}
        />
      )}
      {result && <LessonText className="mt-3 text-base">{check.explanation ?? ""}</LessonText>}
    </div>
  );
}

function Classification({ slide, check, activityKey }: AnswerProps<"classify_examples">): ReactElement {
  const { categories, examples } = check;
  // Holds one entry per example, at the same place: the index of the chosen category, or null
  // while it is open.
  const [{ chosen, isChecked }, setState] = useActivity<CheckActivity["classify_examples"]>(activityKey, {
    chosen: examples.map(() => null),
  });
  const answered = useAnswered(slide);
  // Worked out on each render from the stored choices, so the verdict needs no state. An open
  // example is null, which equals no category index.
  const isAllRight = examples.every(({ category }, i) => category === chosen[i]);
  return (
    <div className="my-4 flex flex-col gap-3">
      {examples.map(({ text, category }, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: examples keep their places
        <div key={i} className="flex flex-wrap items-center justify-between gap-2">
          <LessonText inline>{text}</LessonText>
          {isChecked ? (
            <span className={chosen[i] === category ? "text-(--success)" : "text-(--danger)"}>
              {categories[category]}
            </span>
          ) : (
            <SegmentedControl
              theme="pill"
              aria-label={text}
              segments={categories.map((label, value) => ({ value, label }))}
              value={chosen[i]}
              onSelect={(next) => setState({ chosen: chosen.map((before, place) => (place === i ? next : before)) })}
            />
          )}
        </div>
      ))}
      {isChecked ? (
        <GradeVerdict verdict={isAllRight ? "correct" : "incorrect"}>
          <LessonText>{check.explanation ?? ""}</LessonText>
        </GradeVerdict>
      ) : (
        <Button
          className="self-start"
          disabled={chosen.includes(null)}
          onClick={() => {
            // Replaces the whole state, so chosen has to be repeated. From then on the controls
            // give way to the right categories, coloured by whether the student had them, and the
            // choices stay as they are.
            setState({ chosen, isChecked: true });
            answered(isAllRight);
          }}
        >
          {translate("Check")}
        </Button>
      )}
    </div>
  );
}

/** The steps are pressed in their order. */
function Arrangement({ slide, check, activityKey }: AnswerProps<"arrange_steps">): ReactElement {
  const { steps } = check;
  // Holds step indexes in the order of pressing. The right order is that of the steps, so a right
  // answer reads 0, 1, 2 and so on.
  const [chosen, setChosen] = useActivity<CheckActivity["arrange_steps"]>(activityKey, []);
  const answered = useAnswered(slide);
  // There is no button for checking: the press that places the last step also ends the question.
  const isChecked = chosen.length === steps.length;
  // Always the same mixture, which is not the right one.
  const mixed = steps.map((_, i) => i).sort((a, b) => murmurHash3(steps[a]) - murmurHash3(steps[b]));
  // Sorting by a hash of the text gives the same order on each render, where a random one would
  // jump about. Should it come out as 0, 1, 2, it is reversed to 2, 1, 0, so that two or more
  // steps never start out solved.
  const shown = mixed.every((step, i) => step === i) ? mixed.toReversed() : mixed;
  // Also true for an unfinished row that is right so far, so it is read only once all steps are
  // placed.
  const isRight = chosen.every((step, i) => step === i);
  const choose = (step: number) => {
    // Pressing a step again takes it out, and the later ones move up: from 2, 0, 1 a press on 0
    // leaves 2, 1.
    const next = chosen.includes(step) ? chosen.filter((each) => each !== step) : [...chosen, step];
    setChosen(next);
    // Judges next, because chosen is still the row from before this press.
    if (next.length === steps.length) answered(next.every((each, i) => each === i));
  };
  // Once checked, the steps stand in their right order but keep the student's numbers. After
  // pressing 1, 0, 2 the list reads 2, 1, 3 from top to bottom, which shows what was swapped.
  return (
    <div className="my-4">
      {!isChecked && <p className="text-ui zq-clr-content-secondary">{translate("Press the steps in their order.")}</p>}
      <ol className="-mx-3 my-2">
        {(isChecked ? steps.map((_, i) => i) : shown).map((step) => {
          // A step that was not pressed has index -1 and so gets 0, which is falsy: its circle
          // stays empty and plain.
          const place = chosen.indexOf(step) + 1;
          return (
            <li key={step}>
              <button
                type="button"
                disabled={isChecked}
                onClick={() => choose(step)}
                className="flex min-h-11 w-full items-center gap-3 rounded-md px-3 py-2 text-start text-base enabled:hover:zq-clr-background-tertiary"
              >
                <span
                  className={`grid size-[22px] shrink-0 place-items-center rounded-full border-[1.5px] text-sm ${place ? "border-(--border-accent) zq-clr-content-accent" : "border-(--border-control)"}`}
                >
                  {place || ""}
                </span>
                <LessonText inline>{steps[step]}</LessonText>
              </button>
            </li>
          );
        })}
      </ol>
      {isChecked && (
        <GradeVerdict verdict={isRight ? "correct" : "incorrect"}>
          <LessonText>{check.explanation ?? ""}</LessonText>
        </GradeVerdict>
      )}
    </div>
  );
}

/** Never graded: it is there to be thought about. */
function ThoughtExperiment({ slide, check, activityKey, isActive }: AnswerProps<"thought_experiment">): ReactElement {
  // Completion comes with the comparison itself, and nothing is noted as right or wrong.
  const { complete } = useCompletion(slide);
  return (
    <Comparison
      activityKey={activityKey}
      isActive={isActive}
      onCompare={complete}
      lens={<LessonText>{check.lens}</LessonText>}
    />
  );
}
