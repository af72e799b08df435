/*
 * Chooses the controls under a card from its state and turns clicks and keys into calls on that
 * card. Before the answer is shown these are text fields or reveal buttons; afterwards they are
 * grades, or a single button to move on when the card was forgotten. Typed texts live in the input
 * elements themselves and are copied to the card on each change, so they outlast the fields.
 * Dictation writes into the same fields and copies them the same way.
 */
import { type KeyboardEvent, type ReactElement, useRef } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowRightIcon } from "#client/ui/icons/icons.ts";
import { MultipleChoiceCard } from "../../practice/card/multiple_choice_card.ts";
import type { SpacedRepetitionBase } from "../../practice/card/spaced_repetition_base.ts";
import type { Practice } from "../../practice/practice.ts";
import { useTutorCard } from "../../practice/tutor/use_tutor_card.ts";
import { TypeInAnswerVoiceButton } from "../../practice/tutor/voice_button.tsx";
import { GradingButtons, onSingleClick, useIntervals } from "./grading_buttons.tsx";
import { KeyLine } from "./key_line.tsx";

const { AGAIN } = RepetitionScore;
/**
 * The exclamation marks make these sizes important, so they win over the button's own.
 */
const wide = "h-[55px]! min-w-0 flex-1 rounded-md! text-md!";
const wideAndPlain = `${wide} zq-clr-background-elevated!`;

/** Below the card, and over its lower end when it is long: first the way to the answer, then the grades. */
export function AnswerControls({ card, practice }: { card: SpacedRepetitionBase; practice: Practice }): ReactElement {
  const { isForgotten, isRevealed, numTyped } = useReactive(
    () => ({ isForgotten: card.inForgotModeScreen, isRevealed: card.revealedAnswer, numTyped: card.numTypedAnswers }),
    [card],
    "answerControls",
  );
  // Worked out while the user thinks.
  const intervals = useIntervals(card, practice.props);
  // Revealing ends the typing: a card with 2 typed answers shows its fields until then and the
  // grades or the button to move on afterwards.
  const isTyping = !isRevealed && numTyped > 0;
  useTutorCard(card);
  // The order of the cases matters. Typing comes before the reveal buttons, because both apply to
  // an unrevealed card, and the forgotten state is looked at only once the answer is shown. The
  // button for a forgotten card says "Next card" if grading it again would yield final repetition
  // data, otherwise "Next line". The key line is left out while the user types.
  return (
    <div
      // A picture in the whole window leaves room for them at its foot.
      data-queue-fullscreen-bottom-controls
      className="@container sticky bottom-0 -mx-3 px-3 pt-[18px] pb-4 queue-controls"
    >
      <div className="flex gap-2.5 @max-[240px]:flex-wrap">
        {isTyping ? (
          <TypedAnswerFields card={card} count={numTyped} takesFocus={practice.isInUse} />
        ) : !isRevealed ? (
          <RevealButtons card={card} />
        ) : isForgotten ? (
          <Button
            kind="primary"
            className={wide}
            startEnhancer={ArrowRightIcon}
            shortcut="Space"
            onClick={onSingleClick(() => card.answerCard(AGAIN))}
          >
            {card.finalRepetitionData(AGAIN) ? translate("Next card") : translate("Next line")}
          </Button>
        ) : (
          <GradingButtons card={card} practice={practice} intervals={intervals} />
        )}
      </div>
      {!isTyping && <KeyLine card={card} practice={practice} />}
    </div>
  );
}

function RevealButtons({ card }: { card: SpacedRepetitionBase }): ReactElement {
  const reveal = (label: string) => (
    <Button className={wideAndPlain} shortcut="Space" onClick={onSingleClick(() => card.handleRevealAnswer())}>
      {label}
    </Button>
  );
  // Other cards need one button. For multiple choice, not knowing is graded as AGAIN at once,
  // without a separate reveal, and the button for checking appears only if several answers can be
  // right.
  if (!(card instanceof MultipleChoiceCard)) return reveal(translate("Show Answer"));
  return (
    <>
      <Button
        className={wideAndPlain}
        shortcut={keyHintOf("QueueRevealMultipleChoiceAnswer")}
        onClick={onSingleClick(() => card.answerCard(AGAIN))}
      >
        {translate("I don't know")}
      </Button>
      {!card.hasOneAnswer && reveal(translate("Check Answer"))}
    </>
  );
}

interface TypedAnswerFieldsProps {
  card: SpacedRepetitionBase;
  count: number;
  /**
   * Whether the first field grabs the focus when it appears; the caller passes false for a
   * practice that isn't in use.
   */
  takesFocus: boolean;
}

/** Enter goes to the next field, and checks after the last one or an empty one. Escape gives the keys back to the queue. */
function TypedAnswerFields({ card, count, takesFocus }: TypedAnswerFieldsProps): ReactElement {
  const box = useRef<HTMLDivElement>(null);
  // Queried anew on each use, in page order, so an index here is the same as the place of the
  // answer.
  const fields = () => [...box.current!.querySelectorAll("input")];
  const texts = () => fields().map(({ value }) => value);
  const check = () => card.checkTypedAnswer(texts());
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>, place: number) => {
    const { currentTarget: field, key, nativeEvent, repeat } = event;
    // An Enter that confirms a word in an input method belongs to that method and must not submit.
    // Keys other than Enter and Escape keep their normal effect.
    if (nativeEvent.isComposing || (key !== "Enter" && key !== "Escape")) return;
    event.preventDefault();
    // Undefined after an empty field and after the last one, and both lead to the check. With 3
    // fields, Enter in a filled first field moves to the second; Enter there while it is empty
    // checks all three. A held Enter may move on but never checks, so one long press can't submit
    // by accident.
    const next = field.value.trim() ? fields()[place + 1] : undefined;
    if (key === "Escape") field.blur();
    else if (next) next.focus();
    else if (!repeat) check();
  };
  /** Into the first field that is empty. */
  const writeWhatIsSaid = () => {
    // If all fields are filled, the first one is taken and its text is replaced.
    const field = fields().find(({ value }) => !value.trim()) ?? fields()[0]!;
    field.focus();
    return {
      // Each call replaces the whole text of the field, so the speaker's words have to arrive
      // complete, not piece by piece. Setting a value from code fires no input event, which is why
      // the card's copy is updated here by hand.
      write(text: string) {
        field.value = text;
        card.textsBeingTyped = texts();
      },
      // The next key checks it.
      end: () => field.focus(),
    };
  };
  // Places count from 0 and labels from 1, so the second of 3 fields reads "Answer 2 of 3".
  const label = (place: number) =>
    count === 1
      ? translate("Type your answer")
      : translate("Answer {{place, number}} of {{count, number}}", { place: place + 1, count });
  return (
    <>
      <div
        ref={box}
        className="flex max-h-[40vh] min-w-0 flex-1 flex-col gap-2 overflow-y-auto"
        onInput={() => {
          // Input events bubble, so this one handler serves all fields. It stores every text, not
          // just the changed one, and that copy refills the fields when they are mounted again.
          card.textsBeingTyped = texts();
        }}
      >
        {Array.from({ length: count }, (_, place) => (
          <input
            // biome-ignore lint/suspicious/noArrayIndexKey: places that stay
            key={place}
            // biome-ignore lint/a11y/noAutofocus: the user is here to type
            autoFocus={takesFocus && place === 0}
            data-typed-answer
            // The card may have been edited meanwhile, or have made room for a slide.
            defaultValue={card.textsBeingTyped[place]}
            dir="auto"
            autoComplete="off"
            spellCheck={false}
            className={`${count === 1 ? "h-[55px]" : "h-11"} shrink-0 rounded-md border px-4 text-base outline-none zq-clr-background-elevated zq-clr-border-strong focus:zq-clr-border-accent`}
            placeholder={label(place)}
            aria-label={label(place)}
            onKeyDown={(event) => onKeyDown(event, place)}
          />
        ))}
      </div>
      <TypeInAnswerVoiceButton card={card} onListen={writeWhatIsSaid} />
      <Button
        kind="primary"
        className={`${count === 1 ? "h-[55px]!" : "h-11!"} self-end rounded-md! px-4! text-md!`}
        shortcut="Enter"
        onClick={check}
      >
        {translate("Check Answer")}
      </Button>
    </>
  );
}
