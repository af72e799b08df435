import { type ReactElement, useContext, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { readingOf } from "../card/spoken_card.ts";
import { PracticeContext } from "../practice_context.ts";

/** Reads the question aloud, and once it is revealed the answer, where the user wants that. */
export function CardSpeech({ card }: { card: SpacedRepetitionBase }): ReactElement | null {
  const { isOn, reading, startsByItself } = useReactive(
    () => ({
      isOn: readingAloud().isEnabledFor(card.item.q),
      reading: readingOf(card),
      startsByItself: readingAloud().startsByItself(),
    }),
    [card],
    "CardSpeech",
  );
  const { key } = reading;
  const practice = useContext(PracticeContext);
  // Nobody has asked for the cards of a document that was just opened.
  const isAsked = isOn && startsByItself && practice?.isInUse !== false;
  const place = useRef<HTMLSpanElement>(null);
  const read = () => readingAloud().read({ ...reading, showIn: () => place.current?.closest("[data-queue-card]") });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each side, whatever becomes of its text
  useEffect(() => {
    if (isAsked) read();
    return () => readingAloud().stop(key);
  }, [key, isAsked]);
  if (!isOn) return null;
  return (
    <span ref={place}>
      <IconButton
        icon={TextToSpeechIcon}
        size="small"
        className="-my-1"
        label={translate("Read aloud")}
        onClick={(event) => {
          // A click on the card reveals it.
          event.stopPropagation();
          read();
        }}
      />
    </span>
  );
}
