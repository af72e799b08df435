/*
 * Estimates the longest reply that each part of a text may need and compares it with what the
 * chosen model and the largest one can write. The caller learns whether to go on, to switch to
 * another model or to shorten a part.
 */
import { type AiModelId, getModelChoicesForFeature } from "#client/ai_calls/models/model_choice.ts";
import { getLLMCompletionModelInformation } from "#client/ai_calls/models/model_information.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { CardSection } from "./card_run.ts";
import { countSourceSentences, getCardTargetRange, type LevelOfDetail } from "./generated_cards.ts";

const TOKENS_OF_ONE_CARD = 120;

export interface SectionSizeCheck {
  status: "ok" | "switch-model" | "section-too-long";
  /** Models that write more at once. */
  alternativeModels: readonly string[];
  /** Their titles. */
  tooLongSections: readonly string[];
}

interface ModelLimit {
  value: string;
  maxOutputTokens: number;
}

/** Whether a model can write all cards of each part in one reply. One that was cut would lack the cards of the end. */
export function checkSectionSizes(
  sections: readonly CardSection[],
  level: LevelOfDetail,
  model: AiModelId,
  limits: readonly ModelLimit[] = limitsOfModels(),
): SectionSizeCheck {
  // A model without a known limit counts as 0, so each part that wants a card is too long for it.
  const own = limits.find(({ value }) => value === model)?.maxOutputTokens ?? 0;
  const largest = Math.max(...limits.map(({ maxOutputTokens }) => maxOutputTokens));
  const sized = sections.map(({ title, text }) => {
    const [, mostCards] = getCardTargetRange(level, countSourceSentences(text));
    return { title, needed: mostCards * TOKENS_OF_ONE_CARD };
  });
  const tooLong = sized.filter(({ needed }) => needed > largest);
  // With limits of 1200 and 12,000, 11 cards need 1320 and fit only the larger model. 101 need
  // 12,120 and fit neither, so they are in tooLong instead.
  const forOthers = sized.filter(({ needed }) => needed > own && needed <= largest);
  return {
    status: forOthers.length > 0 ? "switch-model" : tooLong.length > 0 ? "section-too-long" : "ok",
    alternativeModels:
      forOthers.length > 0 ? limits.filter((each) => each.maxOutputTokens > own).map(({ value }) => value) : [],
    tooLongSections: [...tooLong, ...forOthers].map(({ title }) => title),
  };
}

const limitsOfModels = (): ModelLimit[] =>
  getModelChoicesForFeature(AiFeature.MagicCopyPasteFlashcards).map(({ value }) => ({
    value,
    maxOutputTokens: getLLMCompletionModelInformation(value).maxOutputTokens,
  }));
