import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";

/** Survives the page, so that one can see afterwards what became of a recording. */
export function logRecordingEvent(name: string, data: Record<string, unknown> = {}): void {
  addPersistedLog("audio_recording", name, data);
}

/** `isReported`: false for what sound goes on without. */
export function reportAudioError(
  area: string,
  error: unknown,
  context: Record<string, unknown> = {},
  isReported = true,
): void {
  const message = messageOf(error);
  logRecordingEvent(`error.${area}`, { ...context, message });
  if (isReported) captureException(error, { tags: { audioArea: area }, extra: context });
}
