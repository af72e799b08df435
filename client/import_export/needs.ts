import { service } from "#libs/shared/service.ts";

/** Large imports load all windows anew when they end. */
// Filled in client/start/feature_places/recorder_place.ts
export const runningRecording = service<{
  /** In any window. */
  isThere(): Promise<boolean>;
}>("runningRecording", { isThere: async () => false });
