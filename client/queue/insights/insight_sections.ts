/*
 * Decides which insights a card gets, builds the prompt for each and cleans the reply.
 * chooseInsightSections has an AI rate the sections and keeps the best, promptOfInsight turns one
 * section into a request, and textOfInsight prepares its output for display, also while that still
 * grows. The requests describe the card through the same helpers, so a change to ancestorsOf
 * reaches them all.
 */
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { PromptCall } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";

/** What an AI is told of the card. */
export interface InsightTexts {
  question: string;
  answer: string;
  /** The lines above it, from the top down. */
  ancestors: readonly string[];
}

/**
 * Sent to the AI as they stand and used as keys to look up its ratings, so they are not
 * translated. titleOfInsight has the words for the user.
 */
export const insightSections = ["Explanation", "Why True", "Broader Context", "Near Misses"] as const;
export type InsightSection = (typeof insightSections)[number];

export function titleOfInsight(section: InsightSection): string {
  return {
    Explanation: translate("Explanation"),
    "Why True": translate("Why True"),
    "Broader Context": translate("Broader Context"),
    "Near Misses": translate("Near Misses"),
  }[section];
}

type Prompt = Pick<PromptCall, "args" | "modelType" | "promptName" | "promptVersion">;

export function promptOfInsight(section: InsightSection, texts: InsightTexts): Prompt {
  const { answer, question } = texts;
  const languageSpec = getLanguageSpecForConfiguredUserDataStoreLanguage();
  // This prompt takes question and answer as one text, the others take them apart.
  if (section === "Explanation") {
    const args = { flashcard: flashcardOf(texts), languageSpec, ancestors: ancestorsOf(texts) };
    return { promptName: "flashcard_insight_explanation", promptVersion: 1, args };
  }
  const args = { context: ancestorsOf(texts), question, answer, languageSpec };
  if (section === "Why True") return { promptName: "back_of_card_explain_why_true", promptVersion: 1, args };
  if (section === "Near Misses") {
    return { promptName: "back_of_card_near_misses", promptVersion: 1, args, modelType: "advanced" };
  }
  return { promptName: "back_of_card_explain_broader_context", promptVersion: 1, args };
}

/** Without what only marks places in it. Nothing when there is nothing to say. */
export function textOfInsight(output: string): string {
  // A key concept whose closing tag hasn't arrived is cut up to the end, so its inside doesn't
  // show while the reply grows.
  const text = output.replace(/<key_concept>[\s\S]*?(<\/key_concept>|$)/g, "").trim();
  // Only a reply that is this one word, in upper or lower case, becomes empty. A sentence that
  // contains it stays.
  return text.toUpperCase() === "NONE" ? "" : text;
}

const MOST_CHOSEN = 2;

/** The two that an AI finds most useful for this card. */
export async function chooseInsightSections(
  texts: InsightTexts,
  about: ZibObject,
  signal: AbortSignal,
): Promise<InsightSection[]> {
  const { answers } = await runAIDecisionCallAsync({
    promptName: "flashcard_insight_sections",
    feature: AiFeature.FlashcardInsightsCore,
    args: {
      flashcardHierarchy: [ancestorsOf(texts), flashcardOf(texts)].filter(Boolean).join("\n\n"),
      isListCard: false,
      availableSections: insightSections,
    },
    about: [about],
    signal,
  });
  // A section without a rating is left out instead of counting as 0, so fewer than two can come
  // back, or none.
  const rated = insightSections.flatMap((section) => {
    const probability = answers[section]?.noul;
    return probability === undefined ? [] : { section, probability };
  });
  // Ratings of 0.4, 0.9, 0.1 and 0.7, in the order of insightSections, give Why True and then Near
  // Misses. Equal ones keep that order.
  return rated
    .sort((a, b) => b.probability - a.probability)
    .slice(0, MOST_CHOSEN)
    .map(({ section }) => section);
}

const flashcardOf = ({ answer, question }: InsightTexts) => `Question: ${question}\nAnswer: ${answer}`;

const LONGEST_ANCESTOR = 800;
const LONGEST_ANCESTORS = 8000;

/** Those that are nearest count most. */
function ancestorsOf({ ancestors }: InsightTexts): string {
  const lines: string[] = [];
  let length = 0;
  // Goes from the nearest line upwards, and unshift restores the order from the top down. With
  // eleven ancestors of 800 characters, the ten nearest make exactly 8000 and stay; the topmost is
  // dropped.
  for (const ancestor of ancestors.toReversed()) {
    const line = ancestor.slice(0, LONGEST_ANCESTOR);
    length += line.length;
    if (length > LONGEST_ANCESTORS) break;
    lines.unshift(line);
  }
  // Empty without ancestors, which lets chooseInsightSections filter it out instead of sending a
  // bare heading.
  return lines.length > 0 ? `ANCESTORS:\n${lines.join("\n")}` : "";
}
