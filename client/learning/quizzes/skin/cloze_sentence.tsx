/*
 * Shows a sentence with a dropdown at each blank and, once revealed, whether each choice was
 * right. Text and blanks alternate by place: the first text, the first blank, the second text and
 * so on. The choices are kept by the caller, who gets the complete new list after each pick and
 * passes it back in.
 */
import { Fragment, type ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Select } from "#client/ui/controls/select.tsx";
import type { ClozeQuestion } from "../questions/cloze_answer.ts";
import { QuestionText } from "../questions/question_text.tsx";

interface ClozeSentenceProps {
  question: ClozeQuestion;
  /** For each blank the place of the chosen option. */
  chosen: readonly (number | null)[];
  /** The right words are shown, and nothing can be chosen any more. */
  isRevealed: boolean;
  /**
   * Left out where the choices are merely shown; a pick then has no effect.
   */
  onChoose?(chosen: (number | null)[]): void;
}

/** A sentence whose blanks are filled by choosing words. */
export function ClozeSentence({ question, chosen, isRevealed, onChoose }: ClozeSentenceProps): ReactElement {
  const { blanks, texts } = question;
  // Makes a list with one entry for each blank, even if the given one is shorter. With three
  // blanks and chosen [2], picking option 0 for the second blank gives [2, 0, null].
  const pick = (blank: number, option: number) =>
    onChoose?.(blanks.map((_, n) => (n === blank ? option : (chosen[n] ?? null))));
  // A text without a blank at its place, as after the last one, stands alone. On reveal a blank
  // left open counts as wrong, since neither null nor undefined equals the answer's index.
  return (
    <div className="font-semibold text-xl/10">
      {texts.map((text, n) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces never change their places
        <Fragment key={n}>
          <QuestionText isOption className="inline">
            {text}
          </QuestionText>
          {blanks[n] && (
            <ExamClozeBlank
              number={n + 1}
              options={blanks[n].options}
              choice={chosen[n] ?? undefined}
              result={isRevealed ? (chosen[n] === blanks[n].answer ? "right" : "wrong") : undefined}
              answer={blanks[n].options[blanks[n].answer]!}
              onPick={(option) => pick(n, option)}
            />
          )}
        </Fragment>
      ))}
    </div>
  );
}

interface ExamClozeBlankProps {
  /** From 1. */
  number: number;
  options: readonly string[];
  choice?: number;
  /** Nothing before the answer is shown. */
  result?: "right" | "wrong";
  answer: string;
  onPick(option: number): void;
}

/**
 * The exclamation mark makes the border colour win over the one that the dropdown sets itself.
 */
const looksOfResult = {
  right: "border-(--success)! zq-clr-content-success",
  wrong: "border-(--danger)! zq-clr-content-danger",
};

/**
 * The value -1 matches no option, so the placeholder shows until something is chosen. Any result
 * locks the dropdown, at full opacity to keep the chosen word readable. The right word is added
 * after a wrong choice; after a right one it would stand there twice.
 */
function ExamClozeBlank({ number, options, choice, result, answer, onPick }: ExamClozeBlankProps): ReactElement {
  return (
    // biome-ignore lint/a11y/useSemanticElements: it stands within a sentence
    <span
      role="group"
      aria-label={translate("Blank {{number, number}}", { number })}
      className="mx-1 inline-flex items-center gap-2 align-middle font-normal text-base"
    >
      <Select
        aria-label={translate("Blank {{number, number}}", { number })}
        options={options.map((label, value) => ({ value, label }))}
        value={choice ?? -1}
        placeholder={translate("Select…")}
        disabled={result !== undefined}
        className={`disabled:opacity-100 ${result ? looksOfResult[result] : ""}`}
        onChange={onPick}
      />
      {result === "wrong" && <span className="zq-clr-content-success">{answer}</span>}
    </span>
  );
}
