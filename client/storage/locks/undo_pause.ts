import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";

/** Silent writes are short, but some of them write texts themselves, and those must not wait for their own end. */
const LONGEST_WAIT_MS = 500;

let pauses = 0;
let edits = 0;
const isRecording = new SimpleFlag("isRecordingForUndo", true);

/** Stops recording for undo and redo until the answered function is called. Pauses are counted. */
export function pauseUndoRecording(): () => void {
  pauses++;
  isRecording.set(false);
  return () => {
    pauses--;
    if (pauses === 0) isRecording.set(true);
  };
}

/**
 * Until the answered function is called, everything is recorded, whatever begins silently meanwhile: half an edit could only
 * be taken back by half.
 */
export function insistOnUndoRecording(): () => void {
  edits++;
  return () => {
    edits--;
  };
}

/** Before an edit of the user: what is written silently now is no part of it. */
export async function waitForUndoRecording(): Promise<void> {
  if (isUndoRecordingPaused()) await orAfter(LONGEST_WAIT_MS, isRecording.waitUntilTrue());
}

export function isUndoRecordingPaused(): boolean {
  return pauses > 0 && edits === 0;
}
