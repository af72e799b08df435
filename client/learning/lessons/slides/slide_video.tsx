/*
 * Shows where a slide's explanation video stands and lets the student play it or ask for it again.
 * SlideVideo picks one of several outcomes in a fixed order: a playable script, a summary, a
 * progress bar, then an error box. FailedVideoBanner shows just the failure. Both get their retry
 * from useVideoRetry, but each use has its own loading and error state.
 */
import { type ReactElement, Suspense, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Banner, CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { TenSecondProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { PlayFilledIcon } from "#client/ui/icons/icons.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import { hasVideoFailed, summaryForVideo, videoScriptOf } from "../whiteboard/stops.ts";
import { LessonText } from "./lesson_text.tsx";

/**
 * Loaded on the first opening, so pages whose video is not watched don't fetch the drawing code.
 */
const DrawnVideo = lazyComponent(async () => (await import("../whiteboard/drawn_video.tsx")).DrawnVideo);

/** So long it takes as a rule until it is written. */
const EXPECTED_SECONDS = 45;

/**
 * On a page to read: the tutor's explanation of it, drawn and spoken. Nothing while nobody makes one. A slide that is an example worked
 * through has its summary in place of a video that could not be made.
 */
export function SlideVideo({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { lesson, isFinished } = useLessonInPlay();
  const [isOpen, setOpen] = useState(false);
  const { error, isRetrying, retry } = useVideoRetry(slide);
  const summary = summaryForVideo(lesson, slide, isFinished);
  const script = videoScriptOf(lesson, slide);
  // One beat is enough to offer the video, whatever the script's status, so this check comes
  // before the summary and the error.
  if (script && script.beats.length > 0) {
    return isOpen ? (
      <Suspense>
        <DrawnVideo slide={slide} />
      </Suspense>
    ) : (
      <Button startEnhancer={PlayFilledIcon} className="self-start" onClick={() => setOpen(true)}>
        {translate("Watch the explanation")}
      </Button>
    );
  }
  // A running retry hides the summary, so that the progress bar below can take its place. The
  // apology appears only if the video really failed; a summary may also stand without one.
  if (summary && !isRetrying) {
    return (
      <div className="flex flex-col gap-1">
        {hasVideoFailed(script, isFinished) && (
          <p className="text-ui zq-clr-content-secondary">
            {translate("The video could not be made, so here is a short summary.")}
          </p>
        )}
        <LessonText className="text-lg">{summary}</LessonText>
      </div>
    );
  }
  // A retry shows progress even in a finished lesson. Otherwise it takes a script that exists
  // without an error while the lesson is still being made; with no script yet, the check below
  // decides.
  if (isRetrying || (!isFinished && script && script.status !== "error")) {
    return (
      <div role="status" className="flex flex-col gap-2 rounded-md px-4 py-3 zq-clr-background-tertiary">
        <p className="font-semibold text-ui">{translate("Preparing the video explanation…")}</p>
        <p className="text-ui zq-clr-content-secondary">{translate("You can read the slide in the meantime.")}</p>
        <TenSecondProgressBar noWrapper seconds={EXPECTED_SECONDS} />
      </div>
    );
  }
  if (!hasVideoFailed(script, isFinished)) return null;
  // A failed retry's message goes before the one stored in the script, as it is the more recent.
  return (
    <CalloutBox theme="error" label={translate("Could not make the video for this slide")}>
      <p>{error ?? script?.error}</p>
      {retry && (
        <Button size="small" className="mt-2" data-test="Interactive Learn Retry Video" onClick={retry}>
          {translate("Try again")}
        </Button>
      )}
    </CalloutBox>
  );
}

/** On the whiteboard, whose tutor then says only what the slide says. */
export function FailedVideoBanner({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { lesson, isFinished } = useLessonInPlay();
  const { error, isRetrying, retry } = useVideoRetry(slide);
  // Without a way to retry there is no banner at all, unlike SlideVideo, which still shows its
  // error box without the button.
  if (!retry || !hasVideoFailed(videoScriptOf(lesson, slide), isFinished)) return null;
  return (
    <Banner
      text={error ?? translate("Could not make the video for this slide")}
      action={
        <Button size="small" isLoading={isRetrying} onClick={retry}>
          {translate("Try again")}
        </Button>
      }
    />
  );
}

/** `retry` is absent where nobody can make one. */
function useVideoRetry({ blockId }: LessonSlide) {
  const { trigger } = useLessonInPlay();
  const [error, setError] = useState<string>();
  const { isLoading, run } = useAsyncAction(async () => {
    // Clears the last failure first, so that an old message doesn't stand beside a new attempt.
    setError(undefined);
    try {
      // The assertion holds because `retry` is handed out only when `trigger` exists, and nothing
      // else calls `run`.
      await trigger!("video", { blockId });
    } catch (failure) {
      failures().report(failure, "Video retry failed");
      setError(getLessonErrorMessage(failure));
    }
  });
  const retry = trackClick("video", "VideoStatus", "Interactive Learn Retry Video", () => void run());
  // Gives undefined instead of a dead handler without a trigger; callers test `retry` to decide
  // whether to show a button.
  return { error, isRetrying: isLoading, retry: trigger && retry };
}
