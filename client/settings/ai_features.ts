import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { UserDataStore } from "./user_data_store.ts";

/** What people can switch off one by one. The values are stored. */
export const AiFeature = {
  AiTutor: "ai_tutor",
  AskAi: "ai_ask",
  ClassManagement: "ai_class_management",
  ExplainPopup: "ai_explain_popup",
  FeynmanMode: "ai_feynman_mode",
  FlashcardGrading: "ai_flashcard_grading",
  FlashcardInsightsCore: "ai_flashcard_insights",
  FlashcardInsightsCorrectness: "ai_flashcard_insights_correctness",
  FlashcardInsightsExplanation: "ai_flashcard_insights_explanation",
  ImageOcclusion: "ai_image_occlusion",
  ImageToText: "ai_image_to_text",
  InstantFlashcards: "ai_instant_flashcards",
  LearnPDF: "ai_learn_pdf",
  LectureRecorder: "ai_lecture_recorder",
  MagicCopyPasteFlashcards: "ai_magic_copy_paste_flashcards",
  MCATInteractive: "ai_mcat_interactive",
  PDFOCR: "ai_pdf_ocr",
  QuizExplanationsAndHintsInQueue: "ai_quiz_explanations_in_queue",
  QuizQuestionGeneration: "ai_quiz_question_generation",
  StrugglingCardRewrites: "ai_struggling_card_rewrites",
  SummarizePdf: "ai_summarize_pdf",
  SummarizeRecording: "ai_summarize_recording",
  SummarizeYouTube: "ai_summarize_youtube",
  TabFlashcardsInEditor: "ai_tab_flashcards_in_editor",
  TabTables: "ai_tab_tables",
  TextToSpeech: "ai_text_to_speech",
  TitlePDF: "ai_title_pdf",
  VideoSummary: "ai_video_summary",
} as const;
export type AiFeature = (typeof AiFeature)[keyof typeof AiFeature];

/** These follow only the switch of everything. `ai_feature_tree.ts` says why. */
const alwaysOn: readonly AiFeature[] = [AiFeature.ClassManagement];

export const isAlwaysOnAiFeature = (feature: AiFeature) => alwaysOn.includes(feature);

/**
 * Whether AI may be used for this, or for anything at all. Reactive. False without a backend: what only AI can do is then not there,
 * and nobody is told that it is switched off.
 */
export function enableAIFeatures(feature?: AiFeature): boolean {
  if (!backendBaseUrl || !UserDataStore.enableAIFeatures.get()) return false;
  return !feature || isAlwaysOnAiFeature(feature) || !UserDataStore.disabledAiFeatures.get().includes(feature);
}

export const isAiTutorEnabled = () => enableAIFeatures(AiFeature.AiTutor);

export function isMagicCopyPasteEnabled(): boolean {
  return UserDataStore.enableFlashcardFeatures.get() && enableAIFeatures(AiFeature.MagicCopyPasteFlashcards);
}

export function isAiCardCreationEnabled(): boolean {
  const { InstantFlashcards, MagicCopyPasteFlashcards } = AiFeature;
  const isAnyOn = enableAIFeatures(InstantFlashcards) || enableAIFeatures(MagicCopyPasteFlashcards);
  return UserDataStore.enableFlashcardFeatures.get() && isAnyOn;
}

/** The switch of everything. */
export async function setAIFeaturesEnabledSetting(isEnabled: boolean): Promise<void> {
  await UserDataStore.enableAIFeatures.set(isEnabled);
  await clearServerAiSettingsCache();
}

export async function setDisabledAiFeatures(features: readonly AiFeature[]): Promise<void> {
  await UserDataStore.disabledAiFeatures.set([...features]);
  await clearServerAiSettingsCache();
}

/** Switches some of them and leaves the others as they are. */
export async function setAiFeaturesEnabled(features: readonly AiFeature[], isEnabled: boolean): Promise<void> {
  await storeAiFeaturesEnabled(features, isEnabled);
  await clearServerAiSettingsCache();
}

/** Only here. The backend hears of it with `clearServerAiSettingsCache`, once for several switches. */
export function storeAiFeaturesEnabled(features: readonly AiFeature[], isEnabled: boolean): Promise<void> {
  return UserDataStore.disabledAiFeatures.set((disabled) => {
    const others = disabled.filter((feature) => !features.includes(feature as AiFeature));
    return isEnabled ? others : [...others, ...new Set(features)];
  });
}

export async function reEnableAiFeature(feature: AiFeature): Promise<void> {
  await UserDataStore.enableAIFeatures.set(true);
  await setAiFeaturesEnabled([feature], true);
}

/** The backend remembers the switches of an account. It reads them anew once it has them. */
export async function clearServerAiSettingsCache(): Promise<void> {
  if (!backendBaseUrl) return;
  await getDatabaseCache().syncAll(true, "clearServerAiSettingsCache");
  await callServerApi("/ai/clear_disabled_ai_features_cache", { method: "POST", data: {} });
}
