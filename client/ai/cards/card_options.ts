/*
 * Turns the stored settings into the options that a card run works with, and writes changes back.
 * Reading also repairs: an unknown level of detail or a quiz that is not allowed is replaced by a
 * usable value, while the store stays as it was. The model is looked up for the feature that
 * belongs to the mode. Labels come from functions, so they are translated at each call and not
 * once at loading.
 */
import { type AiModelId, getSelectedAiModelForFeature } from "#client/ai_calls/models/model_choice.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { LevelOfDetail } from "./generated_cards.ts";

/**
 * These names are also the keys of the switches in CardOptions, so options[kind] tells whether a
 * kind is on.
 */
export type CardKind =
  "enableQuestionAnswer" | "enableMultilineCard" | "enableCloze" | "enableConcept" | "enableDescriptor";

/** What people choose before cards are written. It is kept for the next time. */
export interface CardOptions extends Record<CardKind, boolean> {
  /** "quiz": questions with several answers to choose from. */
  genMode: "flashcards" | "quiz";
  /**
   * For the whole choice of parts; a run shares it out by the length of their texts. Flashcards
   * don't use it for that.
   */
  numberOfCardsToGenerateForQuiz: number;
  levelOfDetail: LevelOfDetail;
  customInstructions: string;
  /** What belongs to a concept that people have a note about goes there. */
  mergeWithExistingCDFAndPutInPortal: boolean;
  /** In a PDF, the sentences that cards were made of are marked, and a pin on each card leads there. */
  includeCitations: boolean;
  /**
   * Derived from genMode at each reading, which is why changeCardOptions does not accept it.
   */
  model: AiModelId;
}

export const cardKinds = (): { kind: CardKind; label: string; hint: string }[] => [
  {
    kind: "enableQuestionAnswer",
    label: translate("Questions and answers"),
    hint: translate("What moves ions? → The pump"),
  },
  {
    kind: "enableMultilineCard",
    label: translate("Lists"),
    hint: translate("A question whose answer has several points"),
  },
  { kind: "enableCloze", label: translate("Clozes"), hint: translate("Sentences with a gap") },
  { kind: "enableConcept", label: translate("Concepts"), hint: translate("A term and what it means") },
  { kind: "enableDescriptor", label: translate("Properties"), hint: translate("What belongs to a concept") },
];

/**
 * Also the list of valid levels: getCardOptions replaces a stored level that is not in it.
 */
export const levelsOfDetail = (): { value: LevelOfDetail; label: string }[] => [
  { value: "summary", label: translate("The essentials") },
  { value: "balanced", label: translate("Balanced") },
  { value: "exhaustive", label: translate("Exhaustive") },
];

/** Reactive. */
export function getCardOptions(): CardOptions {
  const { levelOfDetail, customInstructions, numberOfCardsToGenerateForQuiz, ...stored } =
    UserDataStore.magicCopyPasteUserOptions.get();
  // A stored level such as "detailed", which the list lacks, comes out as "balanced".
  const isLevel = levelsOfDetail().some(({ value }) => value === levelOfDetail);
  // The stored "quiz" is not overwritten, so it counts again as soon as quizzes are allowed. Any
  // other stored value means flashcards.
  const genMode = stored.genMode === "quiz" && mayMakeQuiz() ? "quiz" : "flashcards";
  // Named one by one, so that no other stored field slips into the options.
  return {
    genMode,
    numberOfCardsToGenerateForQuiz,
    enableQuestionAnswer: stored.enableQuestionAnswer,
    enableMultilineCard: stored.enableMultilineCard,
    enableCloze: stored.enableCloze,
    enableConcept: stored.enableConcept,
    enableDescriptor: stored.enableDescriptor,
    levelOfDetail: isLevel ? (levelOfDetail as LevelOfDetail) : "balanced",
    customInstructions,
    mergeWithExistingCDFAndPutInPortal: stored.mergeWithExistingCDFAndPutInPortal,
    includeCitations: stored.includeCitations,
    model: getSelectedAiModelForFeature(featureOf(genMode)),
  };
}

/** Reactive. */
export const mayMakeQuiz = (): boolean => enableAIFeatures(AiFeature.QuizQuestionGeneration);

export const featureOf = (genMode: CardOptions["genMode"]) =>
  genMode === "quiz" ? AiFeature.QuizQuestionGeneration : AiFeature.MagicCopyPasteFlashcards;

/**
 * Merges into the current value, so fields that are not in the changes keep what they had.
 */
export const changeCardOptions = (changes: Partial<Omit<CardOptions, "model">>): Promise<void> =>
  UserDataStore.magicCopyPasteUserOptions.set((current) => ({ ...current, ...changes }), NOT_FOR_UNDO);
