/** Where a recording stands. A segment is what was captured without a pause: one file. */
export type RecordingPhase =
  | "idle"
  /** The first segment is being started. */
  | "starting"
  | "recording"
  /** Capture has stopped and the segment is being stored. */
  | "pausing"
  | "paused"
  /** Another segment is being started. */
  | "resuming"
  /** The last segment is being stored. */
  | "finishing";

/**
 * What the user may do now, and what screens say. The only place that decides it. `finishPending`: the user asked for the end
 * while a segment was still being stored.
 */
export function recordingPhaseFlags(phase: RecordingPhase, finishPending = false) {
  const isOneOf = (...phases: RecordingPhase[]) => phases.includes(phase);
  return {
    isSessionActive: phase !== "idle",
    isCapturing: phase === "recording",
    isStartingOrResuming: isOneOf("starting", "resuming"),
    canPause: phase === "recording",
    canResume: isOneOf("paused", "pausing") && !finishPending,
    canFinish: isOneOf("recording", "paused", "pausing") && !finishPending,
    isStoringSegment: isOneOf("pausing", "finishing"),
    isTransitioning: isOneOf("pausing", "resuming", "starting", "finishing"),
    isPausedUi: isOneOf("pausing", "paused"),
    isFinishing: phase === "finishing",
    showFinishing: phase === "finishing" || finishPending,
    finishPending,
  };
}
