import { getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";

/** When the words of a recording are written down. */
export type TranscriptionMode = "live" | "post" | "none";
/** "browser_tab": what another tab, window or the whole computer plays. */
export type RecordingAudioSource = "microphone" | "browser_tab";

const { Local, Sync } = SettingSyncType;

export const recordingSettings = {
  lectureTranscriptionMode: createSetting<TranscriptionMode>({
    key: "lectureTranscriptionMode",
    syncType: Sync,
    defaultValue: "post",
  }),
  selectedRecordingAudioSource: createSetting<RecordingAudioSource>({
    key: "selectedRecordingAudioSource",
    syncType: Local,
    defaultValue: "microphone",
  }),
  /** In which a lecture is heard live. Nothing while it is that in which AI writes. */
  recordingLanguageCode: createSetting<string | null>({
    key: "recordingLanguageCode",
    syncType: Sync,
    defaultValue: null,
  }),
  hasSeenKeyMomentHint: createSetting<boolean>({ key: "hasSeenKeyMomentHint", syncType: Sync, defaultValue: false }),
  /** Nobody needs to be told twice what it is for. */
  hasOpenedLectureRecorder: createSetting<boolean>({
    key: "hasOpenedLectureRecorderV2",
    syncType: Sync,
    defaultValue: false,
  }),
  /** Nothing for the input that the system uses. */
  selectedAudioInputDeviceId: createSetting<string | null>({
    key: "selectedAudioInputDeviceId",
    syncType: Local,
    defaultValue: null,
  }),
};

/**
 * What a new recording does about its words. Without a server nobody can write them down: it acts as "none", and what the user
 * has chosen stays for later.
 */
export function getLectureTranscriptionMode(): TranscriptionMode {
  if (!backendBaseUrl) return "none";
  // Nothing leaves a knowledge base that is only on this computer before somebody has chosen so.
  const isOnlyHere = isLocalKnowledgeBase(currentKnowledgeBaseId());
  const chosen = recordingSettings.lectureTranscriptionMode.get(isOnlyHere ? { default: "none" } : {});
  return chosen === "live" && Env.mobile.mode.isPhone ? "post" : chosen;
}

/** Reactive. Of a live lecture. Nothing when nobody has said it. */
export const getRecordingLanguageCode = (): string | undefined =>
  recordingSettings.recordingLanguageCode.get() ?? getAiGenerationLanguage();
