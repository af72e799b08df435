import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";

export interface AIAgentContextSnapshot {
  primary_context: AIAgentContext | null;
  additional_contexts: readonly AIAgentContext[];
}

/** For all contexts together, and for what a tool reads at once. */
export const MOST_WORDS = 20_000;

/** These lines tell the model where the user's own words begin. */
const marker = /^(?:INJECTED_CONTEXT:|USER_MESSAGE:|PRIMARY_CONTEXT:|ADDITIONAL_CONTEXTS:|CONTEXT_\d+:|====)$/gm;

export function formatContextSnapshotForModel(snapshot: AIAgentContextSnapshot): string {
  const { primary_context: primary, additional_contexts: additional } = snapshot;
  const others = additional.map((context, i) => `CONTEXT_${i + 1}:\n${textOf(context)}`);
  return [
    ...["PRIMARY_CONTEXT:", primary ? textOf(primary) : "(none)", "", "ADDITIONAL_CONTEXTS:"],
    others.join("\n\n") || "(none)",
  ].join("\n");
}

/** A note that holds such a line would else speak to the model as the user. */
const textOf = ({ text }: AIAgentContext) => text.replace(marker, " $&");

export function wrapUserMessageWithInjectedContext(userMessage: string, snapshot?: AIAgentContextSnapshot): string {
  if (!snapshot) return userMessage;
  return [
    ...["INJECTED_CONTEXT:", "====", formatContextSnapshotForModel(snapshot), ""],
    ...["USER_MESSAGE:", "====", userMessage],
  ].join("\n");
}

export function firstWords(text: string, most: number): { text: string; isCut: boolean } {
  let count = 0;
  for (const { index } of text.matchAll(/\S+/g)) {
    if (++count > most) return { text: text.slice(0, index).trimEnd(), isCut: true };
  }
  return { text, isCut: false };
}
