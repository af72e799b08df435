/*
 * Holds the catalogue of AI models and finds out which one serves a feature. The choice is read
 * from one stored setting with a field for each feature, then checked against the catalogue, the
 * retirement time and the feature's offer; whatever fails the check falls back to the default.
 * Reading can also start a write: a retired choice is answered with its replacement at once and
 * stored in the background. Prompts take the selected model and turn it into a prompt variant.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { NOT_FOR_UNDO, type SettingWriteOptions } from "#client/settings/setting_definition.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { getPromptVariantForModelSelection } from "./prompt_models.ts";

/** The models that people can choose. The values are stored and sent to the backend. */
export const AiModelId = {
  GPT_5_6_LUNA: "gpt-5.6-luna",
  GPT_6_LUNA: "gpt-6-luna",
  GEMINI_2_5_FLASH_LITE: "gemini-2.5-flash-lite",
  CLAUDE_4_0_SONNET_BASE: "claude-sonnet-4-20250514",
  CLAUDE_4_6_SONNET_BASE: "claude-sonnet-4-6",
  GEMINI_2_5_PRO: "gemini-2.5-pro",
  GEMINI_3_FLASH: "gemini-3-flash-preview",
  GEMINI_3_8_FLASH: "gemini-3.8-flash",
  /** Our own. */
  KESSARO_FLASHCARDS: "kessaro_model",
  GEMINI_4_HYDROGEN: "gemini-4-hydrogen",
} as const;
export type AiModelId = (typeof AiModelId)[keyof typeof AiModelId];

/**
 * The order is the rank by which getModelChoicesForFeature sorts, so a new size belongs at its
 * place and not at the end.
 */
const sizes = ["Small", "Medium", "Large", "Very Large"] as const;

export interface AiModelInfo {
  displayName: string;
  size: (typeof sizes)[number];
  value: AiModelId;
  useInFeatures: readonly AiFeature[];
  primaryForFeatures: readonly AiFeature[];
  /** From then on the other model takes its place. */
  retirementInfo?: { timestamp: number; replacement: AiModelId };
}

const cards = AiFeature.MagicCopyPasteFlashcards;
const quiz = AiFeature.QuizQuestionGeneration;
const ids = AiModelId;

/**
 * The Record type demands an entry for each id. The first list names the features that offer the
 * model; a model missing there is not selected for the feature even if it is stored.
 */
export const aiModelCatalogue: Readonly<Record<AiModelId, AiModelInfo>> = {
  [ids.GPT_5_6_LUNA]: model(ids.GPT_5_6_LUNA, "GPT-5.6 Luna", "Medium", [quiz]),
  [ids.GPT_6_LUNA]: model(ids.GPT_6_LUNA, "GPT-6 Luna", "Medium", [quiz], [quiz]),
  [ids.GEMINI_2_5_FLASH_LITE]: model(ids.GEMINI_2_5_FLASH_LITE, "Gemini 2.5 Flash Lite", "Small", [cards]),
  [ids.CLAUDE_4_0_SONNET_BASE]: model(ids.CLAUDE_4_0_SONNET_BASE, "Claude 4.0 Sonnet", "Large", [quiz], [quiz]),
  [ids.CLAUDE_4_6_SONNET_BASE]: model(
    ids.CLAUDE_4_6_SONNET_BASE,
    "Claude 4.6 Sonnet",
    "Large",
    [cards, quiz],
    [cards, quiz],
  ),
  [ids.GEMINI_2_5_PRO]: model(ids.GEMINI_2_5_PRO, "Gemini 2.5 Pro", "Large", [quiz]),
  [ids.GEMINI_3_FLASH]: model(ids.GEMINI_3_FLASH, "Gemini Flash 3.0", "Medium", [quiz]),
  [ids.GEMINI_3_8_FLASH]: model(ids.GEMINI_3_8_FLASH, "Gemini 3.8 Flash", "Medium", [cards], [cards]),
  [ids.KESSARO_FLASHCARDS]: model(ids.KESSARO_FLASHCARDS, "Kessaro Flashcards Model", "Medium", [cards], [cards]),
  [ids.GEMINI_4_HYDROGEN]: model(ids.GEMINI_4_HYDROGEN, "Gemini 4 Hydrogen", "Large", [cards], [cards]),
};

function model(
  value: AiModelId,
  displayName: string,
  size: AiModelInfo["size"],
  useInFeatures: AiFeature[],
  primaryForFeatures: AiFeature[] = [],
): AiModelInfo {
  return { value, displayName, size, useInFeatures, primaryForFeatures };
}

/** The features whose model people choose, and the field of the setting in which the choice lies. */
const choices = {
  [cards]: { field: "model", defaultModel: ids.KESSARO_FLASHCARDS },
  [quiz]: { field: "quizModel", defaultModel: ids.GPT_6_LUNA },
} as const;
export type FeatureWithModelChoice = keyof typeof choices;

/** Small ones first. */
export function getModelChoicesForFeature(feature: AiFeature): AiModelInfo[] {
  // Equal sizes go by name. For flashcards, with none retired, that gives Gemini 2.5 Flash Lite,
  // then Gemini 3.8 Flash before the Kessaro model, then Claude 4.6 Sonnet before Gemini 4
  // Hydrogen. The filter makes a new array, so sorting leaves the catalogue alone.
  return Object.values(aiModelCatalogue)
    .filter((each) => each.useInFeatures.includes(feature) && !isRetired(each))
    .sort((a, b) => sizes.indexOf(a.size) - sizes.indexOf(b.size) || a.displayName.localeCompare(b.displayName));
}

/**
 * At the very millisecond of the timestamp the model still counts as current.
 */
const isRetired = ({ retirementInfo }: AiModelInfo) =>
  retirementInfo !== undefined && retirementInfo.timestamp < currentTimeMs();

/** Empty for a model that nobody can choose. */
export function getAiModelLabel(modelId: string): string {
  // A retired model keeps its label, as in "Medium - GPT-6 Luna", because retirement is not looked
  // at here.
  const info = infoOf(modelId);
  return info ? `${info.size} - ${info.displayName}` : "";
}

function getDefaultAiModelForFeature(feature: FeatureWithModelChoice): AiModelId {
  return choices[feature].defaultModel;
}

/** The model that serves the feature now. Reactive. */
export function getSelectedAiModelForFeature(feature: FeatureWithModelChoice): AiModelId {
  const options = UserDataStore.magicCopyPasteUserOptions.get() as Record<string, unknown> | null;
  // Null options, an unset field and an unknown id all end as undefined here, and so in the
  // default.
  const stored = infoOf(options?.[choices[feature].field]);
  // Follows one step. If the replacement is itself retired, it is not among the offered models
  // below and the default serves.
  const replacement = stored && isRetired(stored) ? stored.retirementInfo?.replacement : undefined;
  // Not awaited, because this getter must answer synchronously. The saving function catches its
  // own errors, so nothing is left unhandled.
  if (replacement) void saveRetiredModelReplacement(feature, replacement);
  const selected = replacement ?? stored?.value;
  const isOffered = getModelChoicesForFeature(feature).some(({ value }) => value === selected);
  // "gemini-2.5-pro" stored for flashcards is known but offered for quizzes alone, so the default
  // is returned. The stored value is not changed.
  return isOffered ? selected! : getDefaultAiModelForFeature(feature);
}

export async function setSelectedAiModelForFeature(
  feature: FeatureWithModelChoice,
  modelId: AiModelId,
  options?: SettingWriteOptions,
): Promise<void> {
  const { field } = choices[feature];
  // Merges into the current options. Setting the bare field would wipe the other feature's choice
  // and everything else kept there.
  await UserDataStore.magicCopyPasteUserOptions.set((current) => ({ ...current, [field]: modelId }), options);
}

/** The variant by which a prompt is asked for the chosen model. */
export function getModelSelectionForPrompt(promptName: string, feature: FeatureWithModelChoice): string {
  const selected = getSelectedAiModelForFeature(feature);
  // Our own model has a pipeline of its own, and no variant of the prompt.
  const isOwn = promptName === "generate_flashcards" && selected === ids.KESSARO_FLASHCARDS;
  return getPromptVariantForModelSelection(promptName, isOwn ? ids.GEMINI_3_8_FLASH : selected);
}

const replacementsUnderWay = new Set<string>();

/** Several views ask at once. */
async function saveRetiredModelReplacement(feature: FeatureWithModelChoice, replacement: AiModelId): Promise<void> {
  // Feature and replacement together, so that the same successor can be stored for two features at
  // once.
  const key = `${feature}:${replacement}`;
  if (replacementsUnderWay.has(key)) return;
  // Marked before the first await. A second reader in the meantime finds the key and leaves,
  // instead of queueing the same write behind the lock.
  replacementsUnderWay.add(key);
  try {
    await withLock("resetModelLock", async () => {
      // The write merges into the current options, so these must be loaded first.
      await UserDataStoreUtils.waitUntilLoaded();
      await setSelectedAiModelForFeature(feature, replacement, NOT_FOR_UNDO);
    });
  } catch (error) {
    reportErrorToSentry("Could not store the model that replaces a retired one", { extra: { error: String(error) } });
  } finally {
    // Also after a failure, so that a later read can try again.
    replacementsUnderWay.delete(key);
  }
}

function infoOf(modelId: unknown): AiModelInfo | undefined {
  // Takes any stored value. The check for an own key keeps inherited names such as "toString" from
  // passing as models.
  const id = String(modelId);
  return Object.hasOwn(aiModelCatalogue, id) ? aiModelCatalogue[id as AiModelId] : undefined;
}
