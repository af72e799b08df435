/*
 * Sends a batch of cards with their source text to a model and turns its JSON list into problems
 * keyed by card position. Entries that can't be matched to a card or a known kind of problem are
 * dropped one by one, while a reply that is no list fails the whole check.
 */
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { silentAiErrors } from "../calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "../calls/language_spec.ts";
import type { AboutNotes } from "../calls/may_use_ai.ts";
import { type PromptCall, runAIPromptCallAsync } from "../calls/prompt_runner.ts";
import { jsonOfReply } from "../replies/partial_json.ts";

/** What is wrong with a card, as another model sees it. */
export interface CardProblem {
  isError: boolean;
  /** Such as "Misleading". */
  label: string;
  /** Why, in words of the model. */
  reason: string;
}

/** Looks for mistakes, and answers them by the place of the card in the list. Fails when nobody has looked. */
export async function checkCardsCorrectness(
  cards: readonly ({ question: string; answer: string } | undefined)[],
  sourceText: string,
  about: AboutNotes,
  options: Pick<PromptCall, "aiArea" | "signal"> = {},
): Promise<Map<number, CardProblem>> {
  // An undefined card still takes its place, as an entry with only an index. Of three cards with
  // the second missing, the third keeps index 2, which the caller's list needs.
  const flashcards = cards.map((card, index) => ({ index, ...card }));
  const { output } = await runAIPromptCallAsync({
    promptName: "back_of_card_check_card_correctness_bulk",
    promptVersion: 1,
    args: {
      flashcards: JSON.stringify(flashcards),
      source_text: sourceText,
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    aiArea: "BulkGenerateCards",
    ...options,
    about,
    errorHandlers: silentAiErrors,
  });
  const problems: unknown = jsonOfReply(output);
  // An empty list means that no problem was found, so a reply without a list must not pass for
  // one.
  if (!Array.isArray(problems)) throw new Error("The check of cards has no list");
  return new Map(problems.flatMap((each) => readProblem(each, cards.length)));
}

/**
 * Gives no entry or one, for `flatMap`. With 3 cards, index 3 is dropped, as is any classification
 * but the two known ones.
 */
function readProblem(given: Record<string, unknown> | null, count: number): [number, CardProblem][] {
  const { index, classification, text } = given ?? {};
  const isError = classification === "FACTUAL_ERROR";
  if (typeof index !== "number" || index < 0 || index >= count) return [];
  if (!isError && classification !== "MISLEADING") return [];
  const label = isError ? translate("Factual Error") : translate("Misleading");
  return [[index, { isError, label, reason: typeof text === "string" ? text : "" }]];
}
