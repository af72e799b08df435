import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { type AiModelInfo, aiModelCatalogue } from "./model_choice.ts";
import { modelsByPrompt, type PromptModelConfig, type ReasoningModelConfig } from "./prompt_models.ts";

/** For one token, in thousandths of a cent. */
export interface TokenPrices {
  inputTokenCostInMillicents: number;
  outputTokenCostInMillicents: number;
  cacheReadInputTokenCostInMillicents: number;
  cacheWriteInputTokenCostInMillicents: number;
}

/** What one request to a model may take in and give out, and what it costs where that is known here. */
export interface LLMCompletionModelInformation extends Partial<TokenPrices> {
  maxInputTokens: number;
  maxOutputTokens: number;
  defaultReasoningModelConfig: ReasoningModelConfig | null;
  retirementInfo?: AiModelInfo["retirementInfo"];
  /** In force until the end of that day, UTC, written "2026-12-31". */
  introductoryPricing?: TokenPrices & { lastDay: string };
}

/** The same for all of them: what features ask for fits into each. What a call has cost, the backend says. */
const limits = { maxInputTokens: 200_000, maxOutputTokens: 64_000 };

/** As much as they think when they make flashcards. */
const reasoning: Readonly<Record<string, PromptModelConfig | undefined>> = modelsByPrompt.generate_flashcards;

export const aiModelInformation: Record<string, LLMCompletionModelInformation> = Object.fromEntries(
  Object.values(aiModelCatalogue).map(({ value, retirementInfo }) => {
    const defaultReasoningModelConfig = reasoning[value]?.reasoningModelConfig ?? null;
    return [value, { ...limits, defaultReasoningModelConfig, retirementInfo }];
  }),
);

/** How much a model thinks, in a word or two. Nothing where its provider has no such setting. */
export function getReasoningLabel(config: ReasoningModelConfig | null | undefined): string | undefined {
  if (!config) return undefined;
  if (config.provider === "openai") return config.reasoning_effort;
  if (config.provider === "google") {
    return "thinkingLevel" in config ? config.thinkingLevel : `budget ${config.thinkingBudget}`;
  }
  return config.type === "adaptive" ? config.effort : `budget ${config.budget_tokens}`;
}

export function isLLMCompletionModelInformation(value: unknown): value is LLMCompletionModelInformation {
  const { maxInputTokens, maxOutputTokens } = (value ?? {}) as Partial<LLMCompletionModelInformation>;
  return Boolean(maxInputTokens && maxOutputTokens);
}

/** With the prices of today. */
export function getLLMCompletionModelInformation(modelId: string): LLMCompletionModelInformation {
  if (!Object.hasOwn(aiModelInformation, modelId)) {
    reportErrorToSentry(`Called getLLMCompletionModelInformation with unknown model ${modelId}`);
    const advice = translate(
      "Please try choosing a different model if applicable, and contact support if problems continue.",
    );
    throw new Error(`Unknown model: ${modelId}. ${advice}`);
  }
  const information = aiModelInformation[modelId];
  const { lastDay, ...prices } = information.introductoryPricing ?? {};
  const isIntroductory = lastDay !== undefined && currentTimeMs() <= Date.parse(`${lastDay}T23:59:59.999Z`);
  return isIntroductory ? { ...information, ...prices } : information;
}
