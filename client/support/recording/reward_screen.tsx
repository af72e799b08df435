/*
 * Lets the user record screen and microphone for a reward, in a popup that shows the phase of one
 * shared session. The buttons only call the session; its state then changes the text and decides
 * which buttons are there.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type RecordingPhase, RewardSession } from "./reward_session.ts";
import { recordInSlices } from "./slice_recorder.ts";

/**
 * Belongs to the module and not to the component, so a recording goes on while the popup is closed
 * and is found again when it opens.
 */
const session = new RewardSession(recordInSlices);

export function openRewardScreen(): void {
  setPopupContent(<RewardScreen />, { title: translate("Record your screen for a reward") });
}

function textOf(phase: RecordingPhase, isGranted: boolean): string {
  switch (phase) {
    case "none":
      return translate(
        "Record at least ten minutes while you study, and say what you think. You can pause at any time.",
      );
    case "recording":
      return translate("Recording. You can close this window and go on studying.");
    case "paused":
      return translate("Paused. What you have recorded so far counts.");
    case "endingEarly":
      return translate("That was less than ten minutes, so it does not count.");
    case "finished":
      return isGranted
        ? translate("Thank you! The reward is yours.")
        : translate("Thank you! This recording does not earn the reward.");
    default:
      // Covers the phases not named above.
      return translate("Sending the recording…");
  }
}

function RewardScreen(): ReactElement {
  const { phase, result } = session.state.useHook();
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      // The screen comes first, as browsers allow this request only shortly after a click.
      const screen = await navigator.mediaDevices.getDisplayMedia({ video: true });
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true }).catch((error) => {
        // If the microphone is refused, the screen is already shared. Its tracks are stopped here,
        // or it would stay shared with nothing recorded. The error is thrown on to reach the one
        // warning below.
        for (const track of screen.getTracks()) track.stop();
        throw error;
      });
      await session.startScreenRecording(microphone, screen);
    } catch (error) {
      console.warn("The screen or the microphone was not shared", error);
      toast.warning(translate("Nothing is recorded until you share your screen and your microphone."));
    }
  });
  // While paused, "Done" and "Go on" stand side by side; after "finished" a new recording can
  // begin.
  const mayStart = phase === "none" || phase === "paused" || phase === "finished";
  return (
    <div className="flex flex-col gap-4">
      <p aria-live="polite">{textOf(phase, result?.rewardGranted === true)}</p>
      <div className="flex justify-end gap-2">
        {phase === "recording" && <Button onClick={() => void session.pause()}>{translate("Pause")}</Button>}
        {(phase === "recording" || phase === "paused") && (
          <Button onClick={() => void session.finishScreenRecording()}>{translate("Done")}</Button>
        )}
        {mayStart && (
          <Button kind="primary" isLoading={isLoading} onClick={() => void run()}>
            {phase === "paused" ? translate("Go on") : translate("Start recording")}
          </Button>
        )}
      </div>
    </div>
  );
}
