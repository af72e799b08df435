import { service } from "#libs/shared/service.ts";

/** The recording that is under way, as the bar of the phone works it. */
// Filled in client/pages/phone/recorder_on_phone.ts
export const recordingBar = service<{
  /** Reactive. The recorder has the whole screen, or needs the place of the tabs. */
  hidesTabs(): boolean;
  phase(): "recording" | "pausing" | "paused" | "none";
  canPause(): boolean;
  canResume(): boolean;
  canFinish(): boolean;
  pause(): Promise<void>;
  resume(): Promise<void>;
  capturePhoto(): Promise<void>;
  /** Both answer whether they could. */
  openRecorder(): Promise<boolean>;
  openSaveSheet(from: "paused" | "stop"): Promise<boolean>;
}>("recordingBar", {
  hidesTabs: () => false,
  phase: () => "none",
  canPause: () => false,
  canResume: () => false,
  canFinish: () => false,
  async pause() {},
  async resume() {},
  async capturePhoto() {},
  openRecorder: async () => false,
  openSaveSheet: async () => false,
});

/** False when it cannot be done now. */
export async function recordingBarAction(action: "expand" | "pause" | "resume" | "stop" | "photo"): Promise<boolean> {
  const recording = recordingBar();
  switch (action) {
    case "expand":
      return recording.openRecorder();
    case "stop":
      return (
        recording.canFinish() &&
        recording.openSaveSheet(["pausing", "paused"].includes(recording.phase()) ? "paused" : "stop")
      );
    case "pause":
      if (!recording.canPause()) return false;
      await recording.pause();
      return true;
    case "resume":
      if (!recording.canResume()) return false;
      await recording.resume();
      return true;
    case "photo":
      await recording.capturePhoto();
      await recording.openRecorder();
      return true;
  }
}
