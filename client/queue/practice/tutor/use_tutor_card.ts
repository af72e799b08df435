import { useEffect, useRef } from "react";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { queueTutor } from "../needs.ts";
import { tutorCardOf } from "./tutor_card.ts";

/** For as long as the card is on screen, the tutor has it as it is. */
export function useTutorCard(card: SpacedRepetitionBase): void {
  const owner = useRef({}).current;
  const record = useReactive(
    () => (queueTutor().takesTypedAnswers(card.item.q) ? tutorCardOf(card) : undefined),
    [card],
    "tutorCard",
  );
  useEffect(() => queueTutor().publish(owner, record), [owner, record]);
  useEffect(() => () => queueTutor().publish(owner, undefined), [owner]);
}
