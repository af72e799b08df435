import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { PauseThickerIcon, RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { formatRecordingClock } from "../player/timeline.ts";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";

let isMounted = false;

/** What one sees of a recording wherever one is in the window. It goes with the recording. */
export function showRecordingBar(): void {
  if (isMounted) return;
  isMounted = true;
  const host = document.createElement("div");
  document.body.append(host);
  createRoot(host).render(<RecordingBar />);
}

function RecordingBar(): ReactElement | null {
  const state = LectureRecordingSession.useRecordingState("recording-bar");
  const isIndicatorShown = LectureRecordingSession.showRecordingIndicator.useHook("recording-bar");
  if (!state.isSessionActive || !isIndicatorShown) return null;
  return (
    <section
      aria-label={translate("Recording")}
      className="-translate-x-1/2 fixed bottom-[72px] left-1/2 z-10 flex items-center gap-2 rounded-md border zq-clr-border zq-clr-background-elevated py-1.5 pr-1.5 pl-3 text-ui shadow-lg"
    >
      <i className={`size-2 rounded-full ${state.isCapturing ? "bg-(--danger)" : "bg-(--border-strong)"}`} />
      <span className="zq-clr-content-secondary">{nameOfPhase(state)}</span>
      <time className="min-w-12 font-medium tabular-nums">{formatRecordingClock(state.elapsedSeconds)}</time>
      {state.isPausedUi ? (
        <IconButton
          icon={RecordLectureIcon}
          label={translate("Resume")}
          disabled={!state.canResume}
          onClick={() => void GlobalAudioRecordingController.unpauseRecording()}
        />
      ) : (
        <IconButton
          icon={PauseThickerIcon}
          label={translate("Pause")}
          disabled={!state.canPause}
          onClick={() => void GlobalAudioRecordingController.pauseRecording()}
        />
      )}
      <Button
        startEnhancer={StopIcon}
        disabled={!state.canFinish}
        onClick={() => void GlobalAudioRecordingController.stopAndUploadRecording()}
      >
        {translate("Finish")}
      </Button>
    </section>
  );
}

function nameOfPhase({ phase, showFinishing }: { phase: string; showFinishing: boolean }): string {
  if (showFinishing) return translate("Finishing recording...");
  if (phase === "starting") return translate("Starting recording...");
  if (phase === "resuming") return translate("Resuming recording...");
  if (phase === "pausing") return translate("Saving pause...");
  return phase === "paused" ? translate("Paused") : translate("Recording");
}
