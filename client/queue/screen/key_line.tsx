/*
 * Draws the row of key hints below a card, which can also be clicked. What is offered follows the
 * state: grading and Space after the reveal, skipping before it, going back only when the queue
 * allows it. Going back asks the card first and turns to the queue only when the card reports that
 * it had no step to undo.
 */
import type { ReactElement, ReactNode } from "react";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import { grades } from "./grading_buttons.tsx";
import type { Practice } from "./practice.ts";

interface KeyLineProps {
  card: QueueCard;
  practice: Practice;
  isRevealed: boolean;
}

/** The keys that help now. */
export function KeyLine({ card, isRevealed, practice }: KeyLineProps): ReactElement {
  // `proposedGrade` has to be one of the scores in `grades`, as the label is read without a check.
  // An action without a key gives an empty string, which makes `Key` disappear.
  const { canForgetAll, canGoBack, keys, proposed } = useReactive(
    () => ({
      canForgetAll: card instanceof OutlineQueueCard && card.canForgetAll,
      canGoBack: practice.queue.canGoBack.get(),
      proposed: grades.find(({ score }) => score === card.proposedGrade)!.label,
      keys: (action: ShortcutActionId) => keyHintOf(action) ?? "",
    }),
    [card, practice],
    "keyLine",
  );
  // On a card that is looked at again, the hint for Space speaks of leaving the grade, not of
  // giving one.
  const isLookingBack = card.item.inLookbackMode;
  return (
    <div className="mt-4 flex flex-wrap justify-center gap-x-3 gap-y-1 text-sm zq-clr-content-tertiary">
      {isRevealed && (
        <>
          <span className="flex items-center gap-1">
            <KeyHint keys={keys("QueueDontKnowIt")} /> {translate("to")} <KeyHint keys={keys("QueueKnowIt")} />{" "}
            {translate("grade")}
          </span>
          <Key keys="Space" onClick={() => card.goOn()}>
            {isLookingBack ? translate("leave it so") : translate(proposed).toLocaleLowerCase()}
          </Key>
        </>
      )}
      {card instanceof OutlineQueueCard && canForgetAll && (
        <Key keys={keys("QueueListCardForgotAll")} onClick={() => card.forgetAll()}>
          {translate("forgot them all")}
        </Key>
      )}
      {!isRevealed && (
        <Key keys={keys("QueueSkip")} onClick={practice.skip}>
          {translate("skip")}
        </Key>
      )}
      <Key keys={keys("QueueEditNow")} onClick={practice.edit}>
        {translate("edit")}
      </Key>
      {canGoBack && (
        <Key keys={keys("QueueGoBackCard")} onClick={() => card.back() || practice.queue.back()}>
          {translate("go back")}
        </Key>
      )}
    </div>
  );
}

interface KeyProps {
  /**
   * Empty when the action has no key.
   */
  keys: string;
  children: ReactNode;
  onClick(): void;
}

function Key({ children, keys, onClick }: KeyProps): ReactElement | null {
  // The row is there to teach keys, so an action without one is left out altogether, its click
  // included.
  if (!keys) return null;
  return (
    <button type="button" className="flex items-center gap-1 hover:zq-clr-content-primary" onClick={onClick}>
      <KeyHint keys={keys} /> {children}
    </button>
  );
}
