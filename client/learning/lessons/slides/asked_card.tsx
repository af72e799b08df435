/*
 * Runs the questions of a lesson card one at a time and shows them, first as a test and then as a
 * list of results. `useLessonCardTest` keeps the results by field id and derives the phase and the
 * active question from them, so no position has to be stored. `LessonCardTestView` renders that
 * state and sends answers, overrides and skips back through `recordResult`. An answered question
 * stays on screen until `next` is called, while a skipped one makes way at once. Questions are
 * answered by writing or by choosing, depending on what `checkOf` returns.
 */
import { type ReactElement, Suspense, useState } from "react";
import type { InlineCardData, LessonCardField, LessonSlide } from "#client/records/lessons/lesson.ts";
import type { CheckOf } from "#client/records/lessons/lesson_check.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { courseScope, type ScopeFieldMatches } from "#client/ui/registries/course_scope.ts";
import { useActivity, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { AnswerField, AnswerResult, type LessonFieldResult } from "./answer_field.tsx";
import { type AskedField, cardTestActivityKey, fieldsOfCard } from "./card_fields.ts";
import { ChoiceQuestion } from "./choice_question.tsx";
import { plainWords } from "./grade_answer.ts";
import { LessonText } from "./lesson_text.tsx";
import { QuestionTools } from "./question_tools.tsx";

/** A card of a lesson being asked, one question after the other. */
export interface LessonCardTest {
  fields: readonly AskedField[];
  /** "reading": the card is still shown to be learnt. */
  phase: "reading" | "testing" | "done";
  /**
   * Set exactly while the phase is "testing". It may already have its result, in which case the
   * verdict is on screen.
   */
  activeField?: AskedField;
  activeResult?: LessonFieldResult;
  resultsByFieldId: Readonly<Record<string, LessonFieldResult>>;
  startTest(): void;
  /** Back to reading. What was answered stays. Absent where there is nothing to read. */
  cancelTest?(): void;
  recordResult(fieldId: string, result: LessonFieldResult): void;
  next(): void;
}

/**
 * What `useActivity` keeps under the card's key. Its setter is given the whole state here, so
 * `results` has to be passed along even when just `isStarted` changes.
 */
interface TestState {
  isStarted: boolean;
  results: Readonly<Record<string, LessonFieldResult>>;
}

export function useLessonCardTest({
  slide,
  data,
  startsAtOnce = false,
  onDone,
  onResult,
}: {
  slide: LessonSlide;
  data: InlineCardData | undefined;
  startsAtOnce?: boolean;
  /** All questions have their results. */
  onDone(): void;
  onResult?(fieldId: string, result: LessonFieldResult): void;
}): LessonCardTest {
  const fields = fieldsOfCard(data);
  const [{ isStarted, results }, set] = useActivity<TestState>(cardTestActivityKey(slide), {
    isStarted: false,
    results: {},
  });
  /** Its result stays on screen until the student goes on. */
  const [shownId, setShownId] = useState<string>();
  // The first field without a result, in card order. Skipped fields have a result too and are
  // passed over.
  const open = fields.find(({ id }) => !results[id]);
  const isTesting = isStarted || startsAtOnce;
  // With fields a and b and no results, a is open and active. Once a is recorded, `shownId` is a,
  // so a stays active with its result although b is now the open one. `next` clears `shownId` and
  // b takes over. After b the same step leaves nothing active, and the phase becomes "done".
  const activeField = isTesting ? (fields.find(({ id }) => id === shownId) ?? open) : undefined;
  // A card without questions stays in "reading", since there is nothing that could be done with
  // it. `cancelTest` is left out with `startsAtOnce`, because `isTesting` would be true regardless
  // of `isStarted`.
  return {
    fields,
    phase: activeField ? "testing" : open || fields.length === 0 ? "reading" : "done",
    activeField,
    activeResult: activeField && results[activeField.id],
    resultsByFieldId: results,
    startTest: () => set({ isStarted: true, results }),
    cancelTest: startsAtOnce ? undefined : () => set({ isStarted: false, results }),
    // Recording the same field again replaces its result, which is how an override turns a wrong
    // answer into a right one.
    recordResult(fieldId, result) {
      // Built here and used for the check below, because `results` still holds the state from
      // before this answer.
      const next = { ...results, [fieldId]: result };
      // There is nothing to be seen of one that was left out.
      setShownId(result.skipped ? undefined : fieldId);
      onResult?.(fieldId, result);
      set({ isStarted: true, results: next });
      // Called as soon as the last result is in, while that result is still on screen. An override
      // on a card that is already complete calls it once more, so the caller must be able to bear
      // a repeat.
      if (fields.every(({ id }) => next[id])) onDone();
    },
    next: () => setShownId(undefined),
  };
}

/** For a press on "Next": from a question that has its result to one that is still open. Answers whether there was one. */
export function goToOpenQuestion({
  activeField,
  activeResult,
  fields,
  next,
  resultsByFieldId,
}: LessonCardTest): boolean {
  // False while the active question waits for its answer, and also after the last one, so the
  // caller can then treat the press in its own way.
  const hasMore = !!activeField && !!activeResult && fields.some(({ id }) => !resultsByFieldId[id]);
  if (hasMore) next();
  return hasMore;
}

/** It comes below what was read. */
const bringIntoView = (element: HTMLElement | null) =>
  element?.scrollIntoView({ block: "nearest", behavior: "smooth" });

export function LessonCardTestView({
  test,
  isActive,
  checkOf,
  canSkip = false,
}: {
  test: LessonCardTest;
  isActive: boolean;
  /** Options to choose from in place of a field to write in. */
  checkOf?(field: LessonCardField): CheckOf<"multiple_choice"> | undefined;
  /** Offers not to be asked this again. */
  canSkip?: boolean;
}): ReactElement | null {
  const { noteActivity } = useLessonInPlay();
  const { fields, phase, activeField, resultsByFieldId } = test;
  if (phase === "reading") return null;
  // The phase is "done" here: each field has a result, which is why the list below reads `result`
  // without a check for undefined.
  if (!activeField) {
    return (
      <div className="flex flex-col gap-3" data-test="Interactive Learn Card Results">
        {fields.map((field) => {
          const result = resultsByFieldId[field.id];
          const check = checkOf?.(field);
          // A choice is shown again as the options with the chosen one marked, but a skipped field
          // is caught before that, as it has no answer to mark.
          const choice = choiceOf(check, result);
          return (
            <div key={field.id}>
              <div className="mb-1.5 font-semibold text-md">
                <AskedQuestion field={field} check={check} />
              </div>
              {result.skipped ? (
                <p className="text-ui zq-clr-content-tertiary">{translate("Skipped")}</p>
              ) : choice ? (
                <ChoiceQuestion {...choice} isActive={false} />
              ) : (
                <AnswerResult question={field.question} result={result} correctAnswer={field.answer} />
              )}
            </div>
          );
        })}
      </div>
    );
  }
  const result = test.activeResult;
  const check = checkOf?.(activeField);
  // A choice question is drawn by the same component before and after the answer, whereas a
  // written one changes from `AnswerField` to `AnswerResult`. Both inputs are keyed by the field's
  // id, so that a new question starts with fresh state and not with the stage of the last one.
  const choice = choiceOf(check, result);
  const hasMore = fields.some(({ id }) => !resultsByFieldId[id]);
  // `bringIntoView` is one function outside the component, so React calls it when the section
  // appears and, with null, when it goes. An inline function would be called at each render and
  // would scroll again while the student types.
  return (
    <section
      ref={bringIntoView}
      className="rounded-lg border p-6 shadow-10 zq-clr-background-elevated"
      data-test="Interactive Learn Card Test"
    >
      {fields.length > 1 && (
        <p className="mb-1 text-sm zq-clr-content-tertiary">
          {translate("{{place, number}} of {{count, number}}", {
            place: fields.indexOf(activeField) + 1,
            count: fields.length,
          })}
        </p>
      )}
      <h3 className="mb-4 font-semibold text-lg">
        <AskedQuestion field={activeField} check={check} />
      </h3>
      {choice ? (
        <ChoiceQuestion
          key={activeField.id}
          {...choice}
          isActive={isActive}
          onChoose={(index) => {
            const { correctIndex, options } = choice.check;
            // Choices are judged on the spot by index, without the grader. Activity has to be
            // noted here as well, since the `finish` in `AnswerField` that does it for written
            // answers is not involved.
            const isRight = index === correctIndex;
            noteActivity({ isRight });
            const verdict = isRight ? "correct" : "incorrect";
            // The option's text is stored and not its index. `choiceOf` later finds the option by
            // that text.
            test.recordResult(activeField.id, { studentAnswer: options[index], isRight, verdict });
          }}
        />
      ) : result ? (
        <AnswerResult
          question={activeField.question}
          result={result}
          correctAnswer={activeField.answer}
          onOverride={() =>
            test.recordResult(activeField.id, {
              studentAnswer: result.studentAnswer,
              isRight: true,
              verdict: "correct",
            })
          }
        />
      ) : (
        <AnswerField
          key={activeField.id}
          question={activeField.question}
          correctAnswer={activeField.answer}
          isActive={isActive}
          onResult={(given) => test.recordResult(activeField.id, given)}
        />
      )}
      {result && hasMore && (
        <Button className="mt-3" data-autofocus onClick={test.next}>
          {translate("Next question")}
        </Button>
      )}
      {!result && (
        <div className="mt-3 flex flex-col gap-1">
          <QuestionTools
            key={activeField.id}
            question={activeField.question}
            options={check?.options}
            correctAnswer={activeField.answer}
          />
          {canSkip && <NotNeeded test={test} field={activeField} />}
          {test.cancelTest && (
            <Button kind="quiet" size="small" isInLine className="self-start" onClick={test.cancelTest}>
              {translate("Read it again first")}
            </Button>
          )}
        </div>
      )}
    </section>
  );
}

/** With the name of the thing that it is about, where its own words don't tell. */
function AskedQuestion({ field, check }: { field: AskedField; check?: CheckOf<"multiple_choice"> }): ReactElement {
  // The wording of the multiple-choice check wins over the field's own, as its options were made
  // for it. `about` is then compared with the wording that is really shown.
  const question = check?.question ?? field.question;
  const { about } = field;
  return (
    <>
      {about && !plainWords(question).includes(plainWords(about)) && (
        <span className="block text-ui zq-clr-content-secondary">
          <LessonText inline>{about}</LessonText>
        </span>
      )}
      <LessonText inline>{question}</LessonText>
    </>
  );
}

/** A question that is answered, or was, by choosing. Nothing where the answer was written. */
function choiceOf(check: CheckOf<"multiple_choice"> | undefined, result: LessonFieldResult | undefined) {
  // Three outcomes: no result yet gives undefined, and the options are shown with none chosen; a
  // known option gives its index; -1 means the answer was written, and the caller falls back to
  // `AnswerResult`. As the lookup is by text, options of one check must differ from one another.
  const chosen = result && check?.options.indexOf(result.studentAnswer);
  return check && chosen !== -1 ? { check, chosen } : undefined;
}

/** What the course doesn't ask for is not asked here, nor in practice. */
function NotNeeded({ test, field }: { test: LessonCardTest; field: LessonCardField }): ReactElement {
  const { lessonKey, source } = useLessonInPlay();
  // Filled by `Matches` through `onMatches`. Until then no rule is known, and the menu or the
  // plain button is offered.
  const [matches, setMatches] = useState<ScopeFieldMatches>();
  // Either may be absent: without `Matches` no rule is found, and without `Menu` a plain button
  // does the skipping.
  const { Menu, Matches } = courseScope();
  // Said only in this lesson: the student decides once more.
  const rule = matches?.lessonRuleByFieldId.get(field.id);
  // Counts as a result, so the test moves on and can be completed by it, but it carries neither
  // `isRight` nor a verdict.
  const skip = () => test.recordResult(field.id, { studentAnswer: "", skipped: true });
  const { _id: sourceId } = source.zib;
  // The boundary has no fallback: should one of the two suspend while it loads, nothing is shown
  // here, and the question around it stays usable.
  return (
    <Suspense>
      {Matches && (
        <Matches
          sourceId={sourceId}
          fields={test.fields}
          enabled
          test={test}
          lessonKey={lessonKey}
          onMatches={setMatches}
        />
      )}
      {rule ? (
        <Button kind="quiet" size="small" onClick={skip}>
          {translate("Skip: {{rule}}", { rule: rule.text })}
        </Button>
      ) : Menu ? (
        <Menu sourceId={sourceId} lessonKey={lessonKey} question={field.question} answer={field.answer} onSkip={skip} />
      ) : (
        <Button kind="quiet" size="small" onClick={skip}>
          {translate("I don't need to know this")}
        </Button>
      )}
    </Suspense>
  );
}
