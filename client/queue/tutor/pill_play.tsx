/*
 * Offers a play button that reads the card through its `readAloud`. The button is disabled when
 * the card has no such function, its label names the side that is shown, and it vanishes while
 * reading goes on, to return by itself when the reactive flag clears.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PlayFilledIcon } from "#client/ui/icons/icons.ts";
import type { TutorCard } from "./tutor_card.ts";

/** Reads the card aloud while the tutor is small. Gone while something is read: that has a control of its own. */
export function QueueCardPillPlay({ card }: { card: TutorCard }): ReactElement | null {
  // Stays above the early return, since hooks must run in the same order in every render.
  const isReading = useReactive(() => FastSession.isReadingAloud.get(), [], "QueueCardPillPlay.reading");
  if (isReading) return null;
  // The optional call matches the disabled state: without `readAloud` there is nothing to run.
  const play = trackClick("tutor", "QueueCardPillPlay", "Collapsed Tutor Play Card", () => card.readAloud?.());
  return (
    <>
      <span aria-hidden className="h-4 border-s first:hidden" />
      <button
        type="button"
        className="flex items-center gap-1 rounded-full px-2 py-1 text-ui disabled:opacity-50"
        disabled={!card.readAloud}
        aria-label={card.revealed ? translate("Play back of card") : translate("Play front of card")}
        onClick={(event) => {
          // The keys belong to practice.
          event.currentTarget.blur();
          play();
        }}
      >
        <PlayFilledIcon size={14} className="zq-clr-content-accent" />
        {translate("Play")}
      </button>
    </>
  );
}
