import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

/** On a phone the menu of a transcript is a sheet. It stays as it was when the transcript comes back. */
export const mobileTranscriptMenuSheetOpen = new ReactiveVar<boolean>(
  false,
  Object.is,
  "mobileTranscriptMenuSheetOpen",
);
export const mobileTranscriptShowKeyMoments = new ReactiveVar<boolean>(
  true,
  Object.is,
  "mobileTranscriptShowKeyMoments",
);

export const openMobileTranscriptMenuSheet = (): void => mobileTranscriptMenuSheetOpen.set(true);
export const closeMobileTranscriptMenuSheet = (): void => mobileTranscriptMenuSheetOpen.set(false);
