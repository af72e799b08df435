/*
 * Shows where a student stands among the questions of an exam: a popup table that says which are
 * done, a row of squares with a count, and the number a question has within its passage. The table
 * and the squares both work from `order`, a list of question indexes in the sequence they are
 * asked. What the student reads is the place in that list plus one, while the callbacks get the
 * index itself. No state is held here, so the views are only as fresh as the props they get.
 */
import type { ReactElement } from "react";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { InfoIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";

interface AskedQuestions {
  /** The places of the questions, as they are asked. */
  order: readonly number[];
  /**
   * Takes a value from `order`, not the number of the row.
   */
  isDone(index: number): boolean;
}

/**
 * The questions are spread into props and `isDone` is then called without its object. It has to be
 * an own property that doesn't need `this`; a method of a class would be lost. Nothing here closes
 * the popup after a pick, which is left to `onPick`.
 */
export function openQuestionList(questions: AskedQuestions, onPick: (index: number) => void): void {
  setPopupContent(<QuestionBankQuestionList {...questions} onPick={onPick} />, {
    title: translate("Questions"),
    size: "md",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

/**
 * With `order` [4, 0, 2] the second row reads "Question 2", but asks `isDone(0)` and picks 0. The
 * button has no handler of its own: its click, also one made with the keyboard, bubbles up to the
 * row.
 */
function QuestionBankQuestionList({ isDone, onPick, order }: AskedQuestions & { onPick(index: number): void }) {
  return (
    <div className="text-ui">
      <table className="w-full">
        <thead className="text-start zq-clr-content-secondary">
          <tr>
            <th className="py-1.5 text-start font-medium">{translate("Question #")}</th>
            <th className="py-1.5 text-end font-medium">{translate("Status")}</th>
          </tr>
        </thead>
        <tbody>
          {order.map((index, n) => (
            <tr
              key={index}
              className="cursor-pointer border-t hover:zq-clr-background-secondary"
              onClick={() => onPick(index)}
            >
              <td>
                <button type="button" className="py-2 text-start">
                  {translate("Question {{questionNumber}}", { questionNumber: n + 1 })}
                </button>
              </td>
              <td className="text-end">
                {isDone(index) ? (
                  <span className="zq-clr-content-success">{translate("Completed")}</span>
                ) : (
                  <span className="zq-clr-content-secondary">{translate("Incomplete")}</span>
                )}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <p className="mt-3 zq-clr-content-secondary">
        {translate("{{totalQuestionCount,number}} Questions", { totalQuestionCount: order.length })}
      </p>
    </div>
  );
}

interface QuestionBankProgressHeaderProps {
  order: readonly number[];
  index: number;
}

/** How far the exam has come: a square for each question. */
export function QuestionBankProgressHeader({ index, order }: QuestionBankProgressHeaderProps): ReactElement {
  // With `order` [4, 0, 2] and `index` 0 this is 1, so two squares are filled and the text is
  // "2/3". An index that isn't in `order` gives -1: no square is filled and the count starts at 0.
  const current = order.indexOf(index);
  return (
    <div className="mb-4 flex items-center justify-between gap-4 px-9 text-ui zq-clr-content-secondary @max-[560px]:px-1">
      <div aria-hidden className="flex flex-wrap gap-1">
        {order.map((each, n) => (
          <span
            key={each}
            className={`size-2.5 ${n <= current ? "bg-(--content-accent)" : "border border-(--border-strong)"}`}
          />
        ))}
      </div>
      <span className="shrink-0 tabular-nums">{`${current + 1}/${order.length}`}</span>
    </div>
  );
}

/** In a review, of a question on a passage. */
export function NumberInPassage({ questionSet }: Pick<PracticeExamQuestion, "questionSet">): ReactElement | null {
  // Either a stimulus or the kind "passage" is enough. A question without a set fails both tests,
  // so `questionSet` is certain to exist below. Its `position` counts from 0.
  if (!questionSet?.stimulus && questionSet?.kind !== "passage") return null;
  return (
    <Tooltip label={translate("This is the question number in the passage this question is from.")}>
      <span className="inline-flex items-center gap-1 text-sm zq-clr-content-secondary">
        {questionSet.position + 1} <InfoIcon size={12} />
      </span>
    </Tooltip>
  );
}
