/*
 * Shows the options of a multiple choice question as buttons, answered by a press or by the key of
 * the option's letter. The choice belongs to the parent: a press just calls `onChoose`, and once
 * `chosen` comes back as a number the buttons are disabled, the colours appear and the explanation
 * is drawn below. After a wrong choice the explanation also asks `explainWrongMcqOption` for words
 * about that option, which go above the lesson's own explanation.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { CheckOf } from "#client/records/lessons/lesson_check.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { explainWrongMcqOption } from "./explain_option.ts";
import { LessonText } from "./lesson_text.tsx";

/**
 * 65 is the character code of A, so index 2 gives C. The key handler counts back from the same 65.
 */
const letterOf = (index: number) => String.fromCharCode(65 + index);

/** One press answers, or the letter's key. Nothing moves when the colours come. */
export function ChoiceQuestion({
  check,
  chosen,
  isActive,
  onChoose,
}: {
  check: CheckOf<"multiple_choice">;
  chosen: number | undefined;
  isActive: boolean;
  /** Absent once it is answered. */
  onChoose?(index: number): void;
}): ReactElement {
  const isAnswered = chosen !== undefined;
  const press = useLatestRef((event: KeyboardEvent) => {
    const isTyping = (event.target as Element).closest("input, textarea, [contenteditable]");
    // Names of special keys are longer than one character. Without the length check "Enter" would
    // count as its first letter and choose option E.
    if (isAnswered || isTyping || event.ctrlKey || event.metaKey || event.altKey || event.key.length !== 1) return;
    // "c" becomes C, 67 - 65 = 2, the third option. The digit 1 gives 49 - 65 = -16, which the
    // range check drops.
    const index = event.key.toUpperCase().charCodeAt(0) - 65;
    if (index >= 0 && index < check.options.length) onChoose?.(index);
  });
  useEffect(() => {
    // An inactive question doesn't listen, or one key press could answer several questions that
    // are mounted together.
    if (!isActive) return;
    // The handler is looked up when the key is pressed, so the listener needn't be added again
    // when `chosen` or `check` changes.
    const listen = (event: KeyboardEvent) => press.current(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [isActive, press]);
  return (
    <>
      <ul className="-mx-3 my-3">
        {check.options.map((option, index) => {
          const isRight = isAnswered && index === check.correctIndex;
          const isWrong = isAnswered && index === chosen && !isRight;
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: options keep their places
            <li key={index}>
              <button
                type="button"
                disabled={isAnswered}
                aria-label={`${letterOf(index)}: ${option}`}
                data-test={`Interactive Learn Option ${letterOf(index)}`}
                onClick={() => onChoose?.(index)}
                className={`flex min-h-11 w-full items-center gap-3 rounded-md px-3 py-2.5 text-start text-base enabled:hover:zq-clr-background-tertiary ${isRight ? "bg-(--success-soft)" : ""} ${isAnswered && !isRight && !isWrong ? "zq-clr-content-secondary" : ""}`}
              >
                <span
                  className={`grid size-[22px] shrink-0 place-items-center rounded-full border-[1.5px] font-medium text-sm leading-none ${isRight ? "border-(--success) bg-(--success) zq-clr-content-on-accent" : isWrong ? "border-(--danger) bg-(--danger) zq-clr-content-on-accent" : "border-(--border-control) zq-clr-content-secondary"}`}
                >
                  {isRight ? <CheckIcon size={13} /> : isWrong ? <CloseIcon size={13} /> : letterOf(index)}
                </span>
                <LessonText inline>{option}</LessonText>
              </button>
            </li>
          );
        })}
      </ul>
      {isAnswered && <Explanation check={check} chosen={chosen} />}
    </>
  );
}

function Explanation({ check, chosen }: { check: CheckOf<"multiple_choice">; chosen: number }): ReactElement {
  const { source } = useLessonInPlay();
  const [whyWrong, setWhyWrong] = useState("");
  const isWrong = chosen !== check.correctIndex;
  useEffect(() => {
    if (!isWrong) return;
    // The cleanup aborts this when the view goes away or the question changes, which signals the
    // request that its text is no longer wanted.
    const view = new AbortController();
    const { question, options, correctIndex, explanation = "" } = check;
    const args = { question, chosenOption: options[chosen], correctOption: options[correctIndex], explanation };
    void explainWrongMcqOption(args, source.zib, setWhyWrong, view.signal);
    return () => view.abort();
  }, [check, chosen, isWrong, source]);
  return (
    <div role="status" className="flex flex-col gap-2 text-base">
      {whyWrong && <LessonText>{whyWrong}</LessonText>}
      <LessonText>{check.explanation ?? ""}</LessonText>
    </div>
  );
}
