/*
 * Chooses how a slide's activity appears below a drawing on a phone. A slide that asks nothing, or
 * that counts as done by reading, is rendered in place. Any other gets a card with its title and a
 * button, and its questions open in a full-screen dialog over the board. The dialog opens by the
 * button or by the handler given to `useTakeNext`, and its footer passes on to the player.
 */
import { type ReactElement, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { isPracticeSlide } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CheckIcon } from "#client/ui/icons/icons.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { useCompletion, usePlayer, useTakeNext } from "../player/lesson_in_play.tsx";
import { isDoneByReading } from "../slides/exercises.tsx";
import { SlideActivity } from "../slides/slide_view.tsx";

const LABEL = "Interactive Learn Whiteboard Open Activity";

/** Below a drawing on a phone there is no room for questions: they open over it. */
export function PhoneActivity({ slide }: { slide: LessonSlide }): ReactElement {
  const { isDone } = useCompletion(slide);
  const title = plainTextOf(slide.title, true);
  const [isOpen, setOpen] = useState(false);
  // Stays true once the dialog has been opened, also after it is closed. The "next" handler below
  // depends on it, so it opens the questions at most once while this is mounted; the button can
  // open them again.
  const [wasOpen, setWasOpen] = useState(false);
  const player = usePlayer();
  const open = () => {
    setOpen(true);
    setWasOpen(true);
  };
  const asks = isPracticeSlide(slide) && !isDoneByReading(slide);
  useTakeNext(asks && !isDone && !wasOpen, () => {
    open();
    return true;
  });
  // Must come after all the hooks above, so that they run in the same order whichever way a slide
  // is shown.
  if (!asks) return <SlideActivity slide={slide} isActive />;
  return (
    <div
      data-test="Interactive Learn Whiteboard Activity Placeholder"
      data-done={isDone}
      className="flex flex-col items-center gap-3 rounded-lg border p-6 zq-clr-background-elevated"
    >
      <p className="font-semibold text-base">{title}</p>
      {isDone && (
        <p className="flex items-center gap-1 text-(--success) text-ui">
          <CheckIcon size={16} />
          {translate("Done")}
        </p>
      )}
      <Button
        kind={isDone ? undefined : "primary"}
        size="large"
        className="rounded-full!"
        data-test={LABEL}
        onClick={trackClick("whiteboard", "WhiteboardPhoneActivityPlaceholder", LABEL, open)}
      >
        {translate("Open questions")}
      </Button>
      {isOpen && (
        <Dialog
          size="fullScreen"
          title={title}
          onClose={() => setOpen(false)}
          footer={
            <Button kind="primary" onClick={() => player?.goOn()}>
              {translate("Next")}
            </Button>
          }
        >
          <div className="flex flex-col gap-6">
            <SlideActivity slide={slide} isActive asksAtOnce />
          </div>
        </Dialog>
      )}
    </div>
  );
}
