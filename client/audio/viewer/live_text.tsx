import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PauseThickerIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { formatRecordingClock } from "../player/timeline.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";
import { liveTurns } from "../transcripts/live_turns.ts";

/** Reactive. Whether more words come into this recording now. */
export function isHeardLive(recordingId: string): boolean {
  const { audioRecordingDocumentId, liveTranscriptionStatus, phase } = LectureRecordingSession;
  const isRecorded = audioRecordingDocumentId.get() === recordingId && phase.get() !== "idle";
  return isRecorded && (liveTranscriptionStatus.get() !== "disabled" || liveTurns.get().length > 0);
}

/** What is being said, below what was said before. */
export function LiveText(): ReactElement {
  const turns = useReactive(() => liveTurns.get(), [], "LiveText");
  const { elapsedSeconds, isPausedUi } = LectureRecordingSession.useRecordingState("live-text");
  const PillIcon = isPausedUi ? PauseThickerIcon : RecordLectureIcon;
  return (
    <div className="pb-16" aria-live="polite">
      {turns.map(({ end_of_turn, transcript, turn_order, words }) => (
        <p key={turn_order} className={`mb-3 flex ${end_of_turn ? "" : "zq-clr-content-secondary"}`}>
          <Time seconds={(words[0]?.start ?? 0) / 1000} />
          {transcript}
        </p>
      ))}
      <p className="flex items-center zq-clr-content-tertiary">
        <Time seconds={elapsedSeconds} />
        <PillIcon size={isPausedUi ? 12 : 14} className="mr-1.5" />
        {isPausedUi ? translate("Paused Recording") : translate("Listening...")}
      </p>
    </div>
  );
}

function Time({ seconds }: { seconds: number }): ReactElement {
  return (
    <time className="w-14 shrink-0 pt-0.5 text-xs tabular-nums zq-clr-content-tertiary">
      {formatRecordingClock(seconds)}
    </time>
  );
}
