/*
 * Maps a prompt and a variant to a model name and its reasoning settings, and maps a user's choice
 * of model to the variant that stands for it. The tables are plain constants. Summary lookups take
 * their variant from a synced setting at call time, then read the model table. Choices go through
 * the second table, whose flashcard part is built from the keys of the first, so a variant added
 * there can be chosen without another edit.
 */
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** How much a model may think, in the words of its provider. */
export type ReasoningModelConfig =
  | { provider: "openai"; reasoning_effort: "none" | "low" | "medium" }
  | { provider: "google"; thinkingBudget: number }
  | { provider: "google"; thinkingLevel: "minimal" | "low" }
  | { provider: "anthropic"; type: "enabled"; budget_tokens: number }
  | { provider: "anthropic"; type: "adaptive"; effort: string };

export interface PromptModelConfig {
  /** As the backend names it. What stands before "/" hosts it. */
  model: string;
  /**
   * Null means that no reasoning setting is recorded for this model. That differs from a Google
   * budget of 0, which is a setting of its own.
   */
  reasoningModelConfig: ReasoningModelConfig | null;
}

/**
 * Without "as const" the provider would widen to string, and the result would no longer fit
 * ReasoningModelConfig.
 */
const openai = (reasoning_effort: "none" | "low" | "medium") => ({ provider: "openai", reasoning_effort }) as const;
const googleLevel = (thinkingLevel: "minimal" | "low") => ({ provider: "google", thinkingLevel }) as const;
/**
 * Google models take either a level or a budget, never both in one config. In the table the 2.5
 * models that have a config use a budget, the later ones a level.
 */
const googleBudget = (thinkingBudget: number) => ({ provider: "google", thinkingBudget }) as const;
const on = (model: string, reasoningModelConfig: ReasoningModelConfig | null = null): PromptModelConfig => ({
  model,
  reasoningModelConfig,
});

/**
 * One object serves all three variants of the summary outline and two card prompts, so a change
 * here reaches them all.
 */
const summary = on("gemini-2.5-flash-lite", googleBudget(0));
/**
 * Shared by five study plan prompts. The prompt that infers a class name has its own record,
 * because its variants are called "gemini" and "sonnet" without "legacy_".
 */
const studyPlanStep = {
  default: on("cerebras/gpt-oss-120b", openai("low")),
  gpt_oss: on("cerebras/gpt-oss-120b", openai("low")),
  legacy_fireworks: on("crusoe/gpt-oss-120b", openai("low")),
  legacy_gemini: on("gemini-3-flash-preview", googleLevel("low")),
  legacy_sonnet: on("claude-sonnet-4-6"),
};

/**
 * The backend decides which model serves a prompt. This is what it decides for the prompts whose model has to be known here: to
 * count tokens, or to name it. By prompt, then by variant.
 */
export const modelsByPrompt = {
  fill_out_table_cell: { default: on("cerebras/gpt-oss-120b", openai("low")) },
  get_relevant_part_of_text_with_summary: {
    default: on("gpt-5.6-luna", openai("none")),
    legacy_fireworks: on("crusoe/gpt-oss-120b", openai("low")),
    legacy_gemini: on("gemini-2.5-flash-lite", googleBudget(0)),
  },
  cleanup_pdf_transcription_errors: { default: on("deepinfra/gpt-oss-120b", openai("low")) },
  generate_markdown_outline_3_cheap: { default: on("gemini-3.5-flash-lite", googleLevel("low")) },
  make_practice_exam: {
    default: on("gpt-6-luna", openai("medium")),
    legacy_fireworks: on("crusoe/gpt-oss-120b", openai("low")),
    legacy_haiku: on("claude-haiku-4-5-20251001-reasoning", {
      provider: "anthropic",
      type: "enabled",
      budget_tokens: 1024,
    }),
  },
  learn_pdf_classify_sections_as_general_or_specific_example: studyPlanStep,
  learn_pdf_only_include_important_info_for_exam: studyPlanStep,
  learn_pdf_importance_to_main_point_of_video: studyPlanStep,
  learn_pdf_generalize_content: studyPlanStep,
  learn_pdf_make_bullets_ready_for_flashcards: studyPlanStep,
  learn_pdf_infer_class_name_from_text_sample: {
    default: on("cerebras/gpt-oss-120b", openai("low")),
    gpt_oss: on("cerebras/gpt-oss-120b", openai("low")),
    gemini: on("gemini-3-flash-preview", googleLevel("low")),
    sonnet: on("claude-sonnet-4-6"),
    legacy_fireworks: on("crusoe/gpt-oss-120b", openai("low")),
  },
  generate_full_pdf_summary_outline: { default: summary, standard: summary, advanced: summary },
  generate_flashcards: {
    default: on("claude-sonnet-4-6"),
    "gemini-2.5-flash-lite": on("gemini-2.5-flash-lite"),
    "claude-sonnet-4-6": on("claude-sonnet-4-6"),
    "gemini-2.5-pro": on("gemini-2.5-pro", googleBudget(3000)),
    "gemini-3-flash-preview": on("gemini-3-flash-preview", googleLevel("low")),
    "gemini-3.8-flash": on("gemini-3.8-flash", googleLevel("low")),
    "gemini-4-hydrogen": on("gemini-4-hydrogen", googleLevel("low")),
  },
  learn_pdf_add_context_to_question: {
    default: on("gemini-3-flash-preview", googleLevel("minimal")),
    evaluation: on("crusoe/gpt-oss-120b", openai("low")),
  },
  ai_assistant: { default: on("claude-sonnet-4-6") },
  generate_full_pdf_summary_outline_long_video_source: { default: on("gemini-2.5-flash-lite", googleBudget(512)) },
  quick_cards: { default: summary },
  pdf_paragraph_to_question_answer: { default: summary },
  convert_existing_mcq_to_kessaro_cards: { default: on("gemini-3.5-flash-lite", googleLevel("low")) },
  flashcard_insight_explanation: { default: on("openrouter/gpt-oss-120b-coreweave", openai("low")) },
} satisfies Record<string, { default: PromptModelConfig; [variant: string]: PromptModelConfig }>;

/**
 * The table is checked with "satisfies" and not annotated, so its keys stay exact names and a
 * misspelt prompt does not compile.
 */
type ModelledPrompt = keyof typeof modelsByPrompt;

/**
 * The type of the variant depends on the prompt: "evaluation" compiles for
 * learn_pdf_add_context_to_question, but not for ai_assistant.
 */
function getClientPromptModelConfig<Prompt extends ModelledPrompt>(
  promptName: Prompt,
  variant?: keyof (typeof modelsByPrompt)[Prompt],
): PromptModelConfig {
  // The cast gives up the exact keys so that a plain string can index the record. The signature
  // has already checked them.
  const variants = modelsByPrompt[promptName] as Record<PropertyKey, PromptModelConfig>;
  // Each prompt must have a "default", which "satisfies" enforces, so leaving out the variant
  // still finds an entry.
  return variants[variant ?? "default"];
}

/**
 * Maps each name to itself: "a", "b" gives { a: "a", b: "b" }.
 */
const sameName = (...variants: string[]) => Object.fromEntries(variants.map((variant) => [variant, variant]));

/** For the prompts whose model the user chooses: the variant that stands for the choice. */
const variantsBySelection: Record<string, Record<string, string>> = {
  generate_mcq_unified: {
    ...sameName("default", "legacy_free", "legacy_pro", "gpt-5.6-luna", "gpt-6-luna", "claude-sonnet-4-20250514"),
    ...sameName("claude-sonnet-4-6", "gemini-2.5-pro", "gemini-3-flash-preview"),
    "gemini-2.5-flash-lite": "legacy_free",
  },
  generate_flashcards: sameName(...Object.keys(modelsByPrompt.generate_flashcards)),
};

/**
 * The same choice can lead to different variants: "gemini-2.5-flash-lite" gives "legacy_free" for
 * generate_mcq_unified, but itself for generate_flashcards.
 */
export function getPromptVariantForModelSelection(promptName: string, selection: string): string {
  const variant = variantsBySelection[promptName]?.[selection];
  // An unknown prompt ends here too, as the optional access yields undefined. Failing keeps an
  // unsupported choice from silently running on the default model.
  if (!variant) throw new Error(`Model selection ${selection} is unavailable for ${promptName}`);
  return variant;
}

const useExpensiveDocumentSummaryModel = createSetting<boolean>({
  key: "useExpensiveDocumentSummaryModel",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/**
 * Both names must stay variants of the summary prompt, or the two lookups below no longer compile.
 * At present they share one config.
 */
function getSummaryModelType(): "advanced" | "standard" {
  return useExpensiveDocumentSummaryModel.getNonReactive() ? "advanced" : "standard";
}

export function getModelForSummary(): string {
  return getClientPromptModelConfig("generate_full_pdf_summary_outline", getSummaryModelType()).model;
}

/**
 * Picks its variant just as getModelForSummary does, so the two results belong together as long as
 * the setting does not change between the calls.
 */
export function getReasoningConfigForSummary(): ReasoningModelConfig | null {
  return getClientPromptModelConfig("generate_full_pdf_summary_outline", getSummaryModelType()).reasoningModelConfig;
}
