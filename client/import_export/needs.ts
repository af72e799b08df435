import { service } from "#libs/shared/service.ts";

/** Also a PDF, a drawing or a recording, which has no outline. */
// Filled in client/start/editor.ts
export const documentOnScreen = service<{
  id(): string | undefined;
}>("documentOnScreen", { id: () => undefined });

/** Large imports load all windows anew when they end. */
// Filled in client/start/feature_places/recorder_place.ts
export const runningRecording = service<{
  /** In any window. */
  isThere(): Promise<boolean>;
}>("runningRecording", { isThere: async () => false });
