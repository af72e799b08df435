/*
 * Checks the three answers of checkSectionSizes with made-up limits for two models.
 */
import { expect, test } from "vitest";
import type { AiModelId } from "#client/ai_calls/models/model_choice.ts";
import { checkSectionSizes } from "./section_sizes.ts";

const part = (title: string, sentences: number) => ({ title, text: "A cell has a wall.\n".repeat(sentences) });
const limits = [
  { value: "small", maxOutputTokens: 1200 },
  { value: "large", maxOutputTokens: 12_000 },
];

// At 120 tokens a card, 1200 hold 10 cards and 12,000 hold 100. So 10, 11 and 101 sentences lie on
// or just past a limit.
test.each([
  ["ok", [part("a", 10)], []],
  ["switch-model", [part("a", 10), part("b", 11), part("c", 101)], ["c", "b"]],
  ["section-too-long", [part("c", 101)], ["c"]],
])("%s", (status, sections, tooLongSections) => {
  const check = checkSectionSizes(sections, "exhaustive", "small" as AiModelId, limits);
  expect(check).toEqual({ status, tooLongSections, alternativeModels: status === "switch-model" ? ["large"] : [] });
});
