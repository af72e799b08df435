let pauses = 0;

/** Stops recording for undo and redo until the answered function is called. Pauses are counted. */
export function pauseUndoRecording(): () => void {
  pauses++;
  return () => {
    pauses--;
  };
}

export function isUndoRecordingPaused(): boolean {
  return pauses > 0;
}
