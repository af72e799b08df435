/*
 * Puts an implementation behind lineAi: a check of the AI setting, and a prompt run that first
 * turns a zib id into the record the prompt is about.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { lineAi } from "./needs.ts";

/** Lets lines ask prompts of the backend. */
export function provideLineAi(): void {
  provide(lineAi, {
    enableAIFeatures: () => enableAIFeatures(),
    async runPrompt({ zibId, tellsOfOutage, ...call }) {
      // Loaded with the first prompt, so the prompt code does not load together with this module.
      const [{ runAIPromptCallAsync }, { silentAiErrors }] = await Promise.all([
        import("#client/ai_calls/calls/prompt_runner.ts"),
        import("#client/ai_calls/calls/ai_call_error.ts"),
      ]);
      const zib = getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false });
      if (!zib) return undefined;
      // Stands after the spread, so it wins over an entry of that name in silentAiErrors.
      const errorHandlers = { ...silentAiErrors, "provider-unavailable": tellsOfOutage ? ("message" as const) : null };
      // A failed call ends like an unknown zib, in undefined; a failed import above still rejects.
      return runAIPromptCallAsync({ ...call, about: [zib], errorHandlers }).catch(() => undefined);
    },
  });
}
