/*
 * Shows the lines that were typed as an answer, each on a ground that tells right from wrong, with
 * the differences marked inside a line whose verdict is not a match. Below them come a spinner
 * while the check runs, its remark, and a notice when no AI could grade. Everything is drawn from
 * the `answer` prop, and no state is kept between renders.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { diffAnswers } from "../card/answer_comparison.ts";
import { isRight, type TypedAnswer, type TypedLine } from "../card/typed_answer.ts";

/** What was typed, and where it differs from what is right. */
export function TypedAnswerResult({ answer }: { answer: TypedAnswer }): ReactElement | null {
  // With no line left after this, the whole block stays away, the spinner and the remark included.
  const typed = answer.lines.filter((line) => line.typed !== "");
  if (typed.length === 0) return null;
  return (
    <div role="status" className="mt-4 flex flex-col gap-1.5">
      {typed.map((line, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of one answer
        <Line key={i} line={line} />
      ))}
      {answer.isChecking && (
        <p className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          <Spinner size={14} />
          {translate("checking…")}
        </p>
      )}
      {answer.aiVerdict?.remark && <p className="whitespace-pre-wrap text-base">{answer.aiVerdict.remark}</p>}
      {answer.aiGradeUnavailable && (
        <p className="text-sm zq-clr-content-tertiary">
          {translate("No AI could grade this answer. Compare it yourself.")}
        </p>
      )}
    </div>
  );
}

function Line({ line }: { line: TypedLine }): ReactElement {
  // Colour and text are decided apart: `isRight` picks the sign and the ground, but only the
  // verdict "match" shows the text without marks.
  const [Sign, ground, color] = isRight(line)
    ? [CheckIcon, "zq-clr-background-success", "zq-clr-content-success"]
    : [CloseIcon, "zq-clr-background-danger", "zq-clr-content-danger"];
  return (
    <p data-verdict={line.verdict} className={`flex items-start gap-2.5 rounded-md px-3.5 py-2.5 text-base ${ground}`}>
      <Sign size={18} className={`mt-[3px] shrink-0 ${color}`} />
      <span dir="auto" className="min-w-0 flex-1 whitespace-pre-wrap break-words">
        {line.verdict === "match" ? line.typed : difference(line)}
      </span>
    </p>
  );
}

function difference({ correct, typed }: TypedLine): ReactNode[] {
  // Parts without a `kind` are common to both texts.
  const parts = diffAnswers(typed, correct);
  // What has nothing in common with the answer above need not repeat it.
  const isRelated = parts.some(({ kind }) => !kind);
  return parts
    .filter(({ kind }) => isRelated || kind === "extra")
    .map(({ kind, text }, i) => {
      const key = `${i}`;
      // React needs no key for a plain string in a list, only for the marked elements.
      if (!kind) return text;
      return kind === "extra" ? (
        <del key={key} className="me-0.5 zq-clr-content-danger">
          {text}
        </del>
      ) : (
        <ins key={key} className="font-medium no-underline zq-clr-content-success">
          {text}
        </ins>
      );
    });
}
