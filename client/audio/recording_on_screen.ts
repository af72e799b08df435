import { WaitableFlag } from "#client/runtime/waitable_flag.ts";

/** Raised with the first recording that this window opens. What belongs to one in other places loads then. */
export const hasOpenedRecording = new WaitableFlag("hasOpenedRecording");
