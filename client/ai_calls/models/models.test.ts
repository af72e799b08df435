/*
 * Tests the choice of models and their prices against a real settings store on a test server. One
 * server and one open model serve all tests, and so do the module objects, the stored choices and
 * the mutated catalogue. The order therefore counts: the first test needs Gemini 2.5 Pro on offer,
 * and a later one retires it.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
/**
 * A type alone loads nothing. The module itself is imported in beforeAll, once the model is open.
 */
let choice: typeof import("./model_choice.ts");
let features: typeof import("#client/settings/ai_features.ts").AiFeature;
beforeAll(async () => {
  server = await TestServer.start();
  await openModel(server);
  choice = await import("./model_choice.ts");
  ({ AiFeature: features } = await import("#client/settings/ai_features.ts"));
});
afterAll(async () => {
  await closeModels();
  // The question mark covers a server that failed to start, where the variable is still unset.
  await server?.stop();
});

test("models are offered from small to large, and the default serves until one is chosen", async () => {
  const names = choice.getModelChoicesForFeature(features.QuizQuestionGeneration).map(({ displayName }) => displayName);
  // Three medium models, then three large ones, each group by name.
  expect(names).toEqual([
    ...["Gemini Flash 3.0", "GPT-5.6 Luna", "GPT-6 Luna"],
    ...["Claude 4.0 Sonnet", "Claude 4.6 Sonnet", "Gemini 2.5 Pro"],
  ]);
  const cards = features.MagicCopyPasteFlashcards;
  expect(choice.getSelectedAiModelForFeature(cards)).toBe("kessaro_model");
  // Without a variant of its own, whoever never chose a model would get no cards.
  expect(choice.getModelSelectionForPrompt("generate_flashcards", cards)).toBe("gemini-3.8-flash");
  // A known model, but not one for flashcards: it is stored, and the default still serves.
  await choice.setSelectedAiModelForFeature(cards, "gemini-2.5-pro");
  expect(choice.getSelectedAiModelForFeature(cards)).toBe("kessaro_model");
});

test("each model that can be chosen has its variant of the prompt", async () => {
  const { getPromptVariantForModelSelection } = await import("./prompt_models.ts");
  const prompts = {
    [features.MagicCopyPasteFlashcards]: "generate_flashcards",
    [features.QuizQuestionGeneration]: "generate_mcq_unified",
  };
  for (const [feature, prompt] of Object.entries(prompts)) {
    for (const { value } of choice.getModelChoicesForFeature(feature as keyof typeof prompts)) {
      // Our own model has none: another one's variant is sent for it.
      if (value !== "kessaro_model") expect(getPromptVariantForModelSelection(prompt, value)).toBeTruthy();
    }
  }
});

test("a model that is retired gives way to its successor, for good", async () => {
  const quiz = features.QuizQuestionGeneration;
  await choice.setSelectedAiModelForFeature(quiz, "gemini-2.5-pro");
  // One millisecond ago is enough, since a model is retired as soon as its timestamp lies in the
  // past.
  const retirementInfo = { timestamp: Date.now() - 1, replacement: "claude-sonnet-4-6" };
  // Changes the shared catalogue entry in place and does not restore it.
  Object.assign(choice.aiModelCatalogue["gemini-2.5-pro"], { retirementInfo });
  // The successor is returned by the very first read, before anything is stored.
  expect(choice.getSelectedAiModelForFeature(quiz)).toBe("claude-sonnet-4-6");
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const stored = () => UserDataStore.magicCopyPasteUserOptions.getNonReactive();
  // That read started the write without waiting for it, hence the polling. levelOfDetail shows
  // that the other options survive the merge.
  await expect.poll(stored).toMatchObject({ quizModel: "claude-sonnet-4-6", levelOfDetail: "balanced" });
});

test("introductory prices end with their last day, wherever one is", async () => {
  const { aiModelInformation, getLLMCompletionModelInformation } = await import("./model_information.ts");
  const costs = (cost: number) => ({
    inputTokenCostInMillicents: cost,
    outputTokenCostInMillicents: cost,
    cacheReadInputTokenCostInMillicents: cost,
    cacheWriteInputTokenCostInMillicents: cost,
  });
  const introductoryPricing = { lastDay: "2026-03-31", ...costs(1) };
  const example = { maxInputTokens: 1, maxOutputTokens: 1, defaultReasoningModelConfig: null };
  // Adds a made-up model to the shared record: 1 is the introductory price, 2 the regular one.
  aiModelInformation.example = { ...example, ...costs(2), introductoryPricing };
  const costAt = (time: string) => {
    vi.spyOn(Date, "now").mockReturnValue(Date.parse(time));
    return getLLMCompletionModelInformation("example").inputTokenCostInMillicents;
  };
  // The last millisecond of the last day, in UTC, still costs 1; one millisecond later the price
  // is 2.
  expect([costAt("2026-03-31T23:59:59.999Z"), costAt("2026-04-01T00:00:00.000Z")]).toEqual([1, 2]);
  vi.restoreAllMocks();
  // "toString" is inherited by each plain object, so a lookup without the own-key check would find
  // a function instead of throwing.
  expect(() => getLLMCompletionModelInformation("toString")).toThrow("Unknown model: toString");
});
