import { type ReactElement, useEffect } from "react";
import { toString as textOf } from "#client/model/rich_text/rich_text_store.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { answerOfFace, type CardFace } from "../card/card_text.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";

interface CardSpeechProps {
  card: SpacedRepetitionBase;
  /** Reactive. */
  getFace(): CardFace;
}

/** Reads the question aloud, and once it is revealed the answer, where the user wants that. */
export function CardSpeech({ card, getFace }: CardSpeechProps): ReactElement | null {
  const { isOn, startsByItself, isRevealed, text } = useReactive(
    () => {
      const isRevealed = card.revealedAnswer;
      const face = getFace();
      return {
        isOn: readingAloud().isEnabledFor(card.item.q),
        startsByItself: readingAloud().startsByItself(),
        isRevealed,
        text: isRevealed ? textOf(answerOfFace(face)) : questionOf(face),
      };
    },
    [card, getFace],
    "CardSpeech",
  );
  const key = `${card.item.cardId} ${isRevealed ? "answer" : "question"}`;
  const label = isRevealed ? translate("Answer") : translate("Question");
  const isAsked = isOn && startsByItself;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each side, whatever becomes of its text
  useEffect(() => {
    if (isAsked) readingAloud().read({ key, label, texts: [text] });
    return () => readingAloud().stop(key);
  }, [key, isAsked]);
  if (!isOn) return null;
  return (
    <IconButton
      icon={TextToSpeechIcon}
      size="small"
      className="-my-1"
      label={translate("Read aloud")}
      onClick={(event) => {
        // A click on the card reveals it.
        event.stopPropagation();
        readingAloud().read({ key, label, texts: [text] });
      }}
    />
  );
}

/** What is asked for is a pause. */
const questionOf = ({ question }: CardFace): string =>
  question.map(({ kind, text }) => (kind === "blank" || kind === "hiddenCloze" ? " … " : textOf(text))).join("");
