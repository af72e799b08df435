/*
 * Draws the options of a multiple-choice card together with the AI help for it. A click calls
 * card.choose, and the reactive read of the card redraws the options as chosen, right or wrong.
 * Before the reveal WayToHelp offers a hint and key words; useMarkedQuestion looks for the quoted
 * words in the question's DOM, paints them and reports whether it found any, which hides the
 * button for them. After the reveal explanations can be asked for, and they appear under their
 * options.
 */
import { type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon, HighlightIcon, HintIcon } from "#client/ui/icons/icons.ts";
import { Env } from "#libs/shared/env.ts";
import { plainLine } from "../card/card_text.ts";
import type { HelpText } from "../card/choice_help.ts";
import type { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { LinesBelow } from "./answer_lines_view.tsx";
import { CardText } from "./card_text_view.tsx";
import { findQuote, paintRanges } from "./marked_words.ts";

/** For the tooltip, in pixels. */
const ROOM_BESIDE = 160;

const ReplyView = lazyComponent(async () => (await import("#client/ui/markdown/reply_view.tsx")).ReplyView, null);

/** The options of a multiple-choice card, with the keys that choose them. What stands below one explains it afterwards. */
export function MultipleChoicePrompt({ card }: { card: MultipleChoiceCard }): ReactElement {
  // This isMissing is about the user's choice. It shadows the function of the same name further
  // down, which is about help.
  const { isMissing, isRevealed, options } = useReactive(
    () => ({
      isMissing: card.isChoiceMissing.get(),
      isRevealed: card.revealedAnswer,
      options: card.options.map((option) => ({
        option,
        text: plainLine(option.reactOnUpdates()?.key),
        isCorrect: card.isCorrect(option),
        isSelected: card.isSelected(option),
        help: card.help.explanationOf(option),
      })),
    }),
    [card],
    "multipleChoice",
  );
  const box = useRef<HTMLDivElement>(null);
  const isAnyMarked = useMarkedQuestion(card, box);
  // In the first render the ref is still null, so a reminder due then is drawn below the options.
  // The room is measured during a render, so a resize alone does not move the reminder.
  const isBeside = isMissing && hasRoomBeside(box.current);
  return (
    <div ref={box} className="queue-answer mt-[18px]" data-queue-prevents-tap-reveal>
      {!card.hasOneAnswer && (
        <p className="mb-2 text-sm zq-clr-content-tertiary">{translate("Choose all that are right.")}</p>
      )}
      <Tooltip label={<ChoiceIsMissing />} placement="left-start" className="z-10!" visible={isBeside}>
        <ul className="queue-beautiful-multiple-choice-options flex flex-col gap-2">
          {options.map(({ help, isCorrect, isSelected, option, text }, i) => (
            <li key={option._id}>
              <button
                type="button"
                aria-pressed={isSelected}
                aria-disabled={isRevealed}
                className={`flex w-full items-center gap-3 rounded-md border px-3.5 py-2 text-start transition-colors ${lookOf(isRevealed, isSelected, isCorrect)}`}
                onClick={() => card.choose(option)}
              >
                {i < 9 && (
                  // All as wide as each other, so that the options begin in one line.
                  <span className="shrink-0 tabular-nums">
                    <KeyHint keys={String(i + 1)} />
                  </span>
                )}
                <CardText zib={option} text={text} className="min-w-0 flex-1" />
                {isRevealed && isCorrect && !isSelected && !card.hasOneAnswer && (
                  <span className="text-sm zq-clr-content-success">{translate("missed")}</span>
                )}
                {isRevealed && isCorrect && (
                  <CheckIcon size={18} className="zq-clr-content-success" aria-label={translate("Right")} />
                )}
                {isRevealed && isSelected && !isCorrect && (
                  <CloseIcon size={18} className="zq-clr-content-danger" aria-label={translate("Wrong")} />
                )}
              </button>
              {isRevealed && <LinesBelow zib={option} className="queue-details ms-4 mt-1" />}
              {isRevealed && help && <Help help={help} />}
            </li>
          ))}
        </ul>
      </Tooltip>
      {isMissing && !isBeside && (
        <p role="status" className="mt-2 font-medium text-ui zq-clr-content-warning">
          {translate("Choose an answer to proceed")}
        </p>
      )}
      <WayToHelp card={card} isAnyMarked={isAnyMarked} />
    </div>
  );
}

/** Nobody asks an AI unless somebody wants it. */
function WayToHelp({ card, isAnyMarked }: { card: MultipleChoiceCard; isAnyMarked: boolean }): ReactElement | null {
  const { help, options } = card;
  // Only wrong options count for canExplain. With three of them and two explained, it stays true
  // until the third has its explanation too.
  const { canExplain, hint, isOffered, isRevealed, keyWords } = useReactive(
    () => ({
      isOffered: help.isOffered,
      isRevealed: card.revealedAnswer,
      hint: help.hint,
      keyWords: help.keyWords,
      canExplain: options.some((option) => !card.isCorrect(option) && isMissing(help.explanationOf(option))),
    }),
    [card],
    "choiceHelp",
  );
  if (!isOffered) return null;
  if (isRevealed) {
    return canExplain ? (
      <Button kind="quiet" size="small" className="mt-2" onClick={() => void help.explainOptions()}>
        {translate("Explain the options")}
      </Button>
    ) : null;
  }
  // Once any quote is painted, the key word button and its status line both go. If the AI has
  // answered but nothing could be painted, the button stays, and the status tells whether no words
  // were named or only words that the question lacks.
  return (
    <>
      <div className="mt-2 flex flex-wrap gap-2">
        {!isAnyMarked && (
          <Button
            kind="quiet"
            size="small"
            isInLine
            startEnhancer={HighlightIcon}
            shortcut={keyHintOf("QueueHighlightKeyInformation")}
            isLoading={keyWords?.isLoading}
            onClick={() => void help.askForKeyWords()}
          >
            {keyWords?.hasFailed ? translate("Nothing arrived. Try again") : translate("Highlight key information")}
          </Button>
        )}
        {!isAnyMarked && keyWords && !keyWords.isLoading && !keyWords.hasFailed && (
          <span role="status" className="self-center text-sm zq-clr-content-tertiary">
            {keyWords.quotes.length > 0
              ? translate("The question has none of the words that the AI has named.")
              : translate("The AI has named no words.")}
          </span>
        )}
        {isMissing(hint) && (
          <Button kind="quiet" size="small" isInLine startEnhancer={HintIcon} onClick={() => void help.askForHint()}>
            {hint ? translate("No hint arrived. Try again") : translate("Hint")}
          </Button>
        )}
      </div>
      {!isMissing(hint) && <Help help={hint!} />}
    </>
  );
}

/** Marks them in the question, on which the options stand. What it does not say is left out. Answers whether it says any. */
function useMarkedQuestion(card: MultipleChoiceCard, options: RefObject<HTMLElement | null>): boolean {
  const [isAnyMarked, setAnyMarked] = useState(false);
  const quotes = useReactive(() => card.help.keyWords?.quotes ?? [], [card], "keyWords");
  // The question is drawn elsewhere, so its DOM is searched after the render. React calls the
  // returned function before the next run and on unmount, which takes the old marks away before
  // new ones are painted.
  useEffect(() => {
    const question = options.current && questionAbove(options.current);
    // A quote that is not found adds no range. Three quotes of which one is found make one range,
    // and the answer is true.
    const ranges = question ? quotes.flatMap((quote) => findQuote(question, quote) ?? []) : [];
    setAnyMarked(ranges.length > 0);
    return paintRanges("queue-key-words", ranges);
  }, [options, quotes]);
  return isAnyMarked;
}

/** In an outline that is asked as a whole it is the line that the options stand below. */
function questionAbove(options: HTMLElement): Element | null | undefined {
  // Outside a tested outline the question is looked up through the card. If neither way finds an
  // element, no quote is painted.
  const tested = options.closest("[data-being-tested]");
  if (!tested) return options.closest("[data-queue-card]")?.querySelector(".queue-question");
  // querySelectorAll goes in document order, so this is the first text of the tested part that is
  // not inside the options themselves.
  return [...tested.querySelectorAll(".queue-text")].find((text) => !options.contains(text));
}

/** Otherwise the tooltip would lie on the first option, or on what stands beside practice. */
function hasRoomBeside(options: HTMLElement | null): boolean {
  const page = options?.closest("[data-queue-scroller]");
  if (!options || !page || Env.mobile.mode.isPhone) return false;
  // Options at 420 px in a page that begins at 200 px leave 220, which is enough. At 360 px they
  // leave exactly 160, which is not.
  return options.getBoundingClientRect().left - page.getBoundingClientRect().left > ROOM_BESIDE;
}

/**
 * Help that is still arriving is not missing, even while its text is empty. That keeps the button
 * for it away in the meantime, and a failure brings the button back for another try.
 */
const isMissing = (help: HelpText | undefined): boolean => !help || !!help.hasFailed;

function Help({ help: { hasFailed, isGrowing, text } }: { help: HelpText }): ReactElement {
  // Text that came before a failure stays, below the message. The spinner shows only as long as no
  // text has arrived.
  return (
    <div role="status" className="ms-4 mt-1.5 text-ui zq-clr-content-secondary">
      {hasFailed && translate("The AI could not be reached.")}
      {text ? <ReplyView isGrowing={isGrowing}>{text}</ReplyView> : isGrowing && <Spinner size={14} />}
    </div>
  );
}

function ChoiceIsMissing(): ReactElement {
  return (
    <span>
      <b className="block">{translate("Choose an answer")}</b>
      {translate("to proceed")}
    </span>
  );
}

function lookOf(isRevealed: boolean, isSelected: boolean, isCorrect: boolean): string {
  if (!isRevealed) {
    return isSelected
      ? "zq-clr-border-accent zq-clr-background-accent"
      : "zq-clr-border-strong hover:zq-clr-background-secondary";
  }
  // A right option looks the same whether chosen or not; where several are right, the word
  // "missed" in the list tells them apart. Of the wrong ones, the chosen get the danger colours
  // and the others fade.
  if (isCorrect) return "cursor-default border-(--success) zq-clr-background-success";
  return `cursor-default ${isSelected ? "border-(--danger) zq-clr-background-danger" : "zq-clr-border opacity-60"}`;
}
