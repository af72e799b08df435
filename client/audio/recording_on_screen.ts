import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { recorderPlace } from "./needs.ts";

/** Raised with the first recording that this window opens. What belongs to one in other places loads then. */
export const hasOpenedRecording = new WaitableFlag("hasOpenedRecording");

/** The document for whose notes the recorder is shown. Nothing while it is closed. */
export const recorderDocumentId = new ReactiveVar<string | undefined>(undefined, Object.is, "recorderDocumentId");

/** The recording that gets longer at this moment. Not in a pause. */
export const growingRecordingId = new ReactiveVar<string | undefined>(undefined, Object.is, "growingRecordingId");

/** Beside the notes. */
export function showRecorderOf(notes: { _id: string }): void {
  recorderDocumentId.set(notes._id);
  recorderPlace().open();
}
