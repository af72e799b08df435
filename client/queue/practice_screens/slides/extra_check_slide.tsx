/*
 * Shows a multiple-choice question and, after one click, marks the options and gives the
 * explanation if there is one. The index of the clicked option is the whole state of the slide:
 * while it is undefined the slide offers Skip, afterwards Continue, and both simply leave the
 * slide. The answer stays in this component and is reported to nobody.
 */
import { type ReactElement, useState } from "react";
import { isShared } from "#client/model/zib/shared_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import type { Practice } from "../../practice/practice.ts";
import type { LessonCheckItem } from "../../queue_items.ts";
import { QueueSlide } from "./queue_slide.tsx";

/** The question that was just answered, with options. It counts for nothing. */
export function ExtraCheckSlide({ item, practice }: { item: LessonCheckItem; practice: Practice }): ReactElement {
  const { correctIndex, explanation, options, question } = item.check;
  const [chosen, setChosen] = useState<number>();
  const isAnswered = chosen !== undefined;
  const goOn = () => practice.queue.leaveSlide();
  const { q } = item.card;
  // An unshared card gives an empty string instead of undefined. QueueSlide falls back to the
  // title only for undefined, so the question of such a card doesn't reach the tutor that way.
  const textForTutor = useReactive(() => (isShared(q) ? [question, ...options].join("\n") : ""), [item], "extraCheck");
  return (
    <QueueSlide
      title={question}
      textForTutor={textForTutor}
      onContinue={isAnswered ? { label: translate("Continue"), run: goOn } : undefined}
      onStop={isAnswered ? undefined : { label: translate("Skip"), run: goOn }}
    >
      <ul className="mt-6 flex w-full flex-col gap-2 text-start">
        {options.map((option, index) => {
          // The right option is marked even if another one was clicked. With correctIndex 2 and a
          // click on option 0, option 2 gets the success look, option 0 the danger look, and the
          // others stay plain.
          const isRight = isAnswered && index === correctIndex;
          // Needs no check for isAnswered: before a click chosen is undefined and equals no index.
          const isWrong = index === chosen && !isRight;
          const look = isRight
            ? "zq-clr-background-success"
            : isWrong
              ? "zq-clr-background-danger"
              : "zq-clr-background-elevated enabled:hover:zq-clr-border-accent";
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: options keep their places
            <li key={index}>
              <button
                type="button"
                disabled={isAnswered}
                className={`flex w-full items-center gap-3 rounded-md border px-3.5 py-2.5 text-start text-base ${look}`}
                onClick={() => setChosen(index)}
              >
                <span className="min-w-0 flex-1">{option}</span>
                {isRight && <CheckIcon size={18} aria-label={translate("Right")} />}
                {isWrong && <CloseIcon size={18} aria-label={translate("Wrong")} />}
              </button>
            </li>
          );
        })}
      </ul>
      {isAnswered && explanation && (
        <p role="status" className="mt-4 text-base zq-clr-content-secondary">
          {explanation}
        </p>
      )}
    </QueueSlide>
  );
}
