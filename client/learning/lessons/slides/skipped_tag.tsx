/*
 * Marks a slide as skipped and offers to bring it back. Whether it shows depends on the lesson's
 * progress, and a press goes through the player, so this component keeps no state of its own.
 */
import type { ReactElement } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { SkipForwardOutlineIcon } from "#client/ui/icons/icons.ts";
import { useLessonInPlay, usePlayer } from "../player/lesson_in_play.tsx";

/** On a slide that the student has left out, with the way to take it up again. */
export function SkippedTag({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { progress } = useLessonInPlay();
  const player = usePlayer();
  const key = getLessonSlideKey(slide);
  // The skipped list holds slide keys as getLessonSlideKey makes them, so the lookup and the
  // restore below must use the same key. Hooks stay above this return, since React needs them
  // called in the same order on each render.
  if (!progress.skippedSlideIds.includes(key)) return null;
  const unskip = trackClick("activity", "SkippedSlidePill", "Interactive Learn Skipped Pill Unskip", () =>
    player?.restore([key]),
  );
  return (
    <div
      data-whiteboard-card
      data-test="Interactive Learn Whiteboard Skipped Tag"
      className="flex w-max items-center gap-2 rounded-full border px-3 py-1 text-ui zq-clr-background-elevated zq-clr-content-secondary"
    >
      <SkipForwardOutlineIcon size={14} />
      {translate("Skipped")}
      <button
        type="button"
        data-test="Interactive Learn Skipped Pill Unskip"
        className="font-semibold zq-clr-content-accent"
        onClick={unskip}
      >
        {translate("Unskip")}
      </button>
    </div>
  );
}
