import { z } from "zod";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";

const step = z.object({ title: z.string().trim().min(1), text: z.string().catch("") });
const explanation = z.object({
  kind: z.string().catch("explanation"),
  steps: z.array(z.unknown()),
  remember: z.string().optional(),
});

export interface ExplanationSteps {
  steps: z.infer<typeof step>[];
  /** Of the step that is still being written. */
  writingTitle?: string;
  /** What to keep in mind of it all. */
  remember?: string;
}

/** A reply that explains in steps, also while it grows. Fails for a whole one that is none. */
export function parseExplanationSteps(text: string, isComplete: boolean): ExplanationSteps {
  const { data } = explanation.safeParse(isComplete ? JSON.parse(text) : parsePartialJson(text));
  if (!data) return { steps: [] };
  const isFinal = isComplete || data.remember !== undefined;
  const whole = isFinal ? data.steps : data.steps.slice(0, -1);
  const writing = isFinal ? undefined : step.safeParse(data.steps.at(-1)).data;
  return {
    steps: whole.flatMap((each) => step.safeParse(each).data ?? []),
    writingTitle: writing?.title,
    remember: isComplete ? data.remember : undefined,
  };
}
