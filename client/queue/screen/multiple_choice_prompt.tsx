/*
 * Shows the options of a multiple-choice card as buttons and colours them once the answer is
 * revealed. The card holds the selection and the notice about a missing choice; a click only calls
 * `choose`, and the reactive read brings the new state back.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { withoutLineHint } from "../card/card_text.ts";
import type { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { RichTextViewer } from "./rich_text_viewer.tsx";

/** The options of a multiple-choice card, with the keys that choose them. */
export function MultipleChoicePrompt({ card }: { card: MultipleChoiceCard }): ReactElement {
  const { isMissing, isRevealed, options } = useReactive(
    () => ({
      isMissing: card.isChoiceMissing.get(),
      isRevealed: card.isRevealed,
      options: card.options.map((option) => ({
        id: option._id,
        option,
        text: withoutLineHint((option.reactOnUpdates() ?? option).key),
        isSelected: card.isSelected(option),
      })),
    }),
    [card],
    "multipleChoice",
  );
  // The number shown is the position in `options`, counted from 1, so the keys depend on that
  // order. After the reveal the buttons are disabled, and the choice can no longer be changed by a
  // click.
  return (
    <div className="queue-answer mt-[18px] flex flex-col gap-2">
      {options.map(({ id, isSelected, option, text }, i) => (
        <button
          key={id}
          type="button"
          aria-pressed={isSelected}
          disabled={isRevealed}
          className={`flex items-center gap-3 rounded-md border px-3.5 py-2 text-left transition-colors ${lookOf(isRevealed, isSelected, card.isCorrect(option))}`}
          onClick={() => card.choose(option)}
        >
          <KeyHint keys={String(i + 1)} />
          <RichTextViewer richText={text} className="min-w-0 flex-1" />
          {isRevealed && card.isCorrect(option) && <CheckIcon size={18} className="zq-clr-content-success" />}
          {isRevealed && isSelected && !card.isCorrect(option) && (
            <CloseIcon size={18} className="zq-clr-content-danger" />
          )}
        </button>
      ))}
      {isMissing && (
        <p role="status" className="text-ui zq-clr-content-warning">
          {translate("Choose an answer to proceed")}
        </p>
      )}
    </div>
  );
}

/**
 * Before the reveal only the selection shows, and `isCorrect` must not influence the look, or it
 * would betray the answer.
 */
function lookOf(isRevealed: boolean, isSelected: boolean, isCorrect: boolean): string {
  if (!isRevealed) {
    return isSelected
      ? "zq-clr-border-accent zq-clr-background-accent"
      : "zq-clr-border-strong hover:zq-clr-background-secondary";
  }
  // Comes before the selection: a correct option turns green whether chosen or not. With A correct
  // and B chosen, A is green, B red, and C is faded.
  if (isCorrect) return "border-(--success) zq-clr-background-success";
  return isSelected ? "border-(--danger) zq-clr-background-danger" : "zq-clr-border opacity-60";
}
