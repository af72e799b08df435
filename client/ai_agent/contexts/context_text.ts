import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";
import type { AgentToolSetName } from "../skills/tool_sets.ts";

export interface AIAgentContextSnapshot {
  primary_context: AIAgentContext | null;
  additional_contexts: readonly AIAgentContext[];
  /** Sets of tools that work where the user is now. */
  tool_sets?: readonly AgentToolSetName[];
  /** No others than those of the lesson. */
  lesson_tools_only?: boolean;
}

interface InjectedBlocks {
  before?: readonly string[];
  after?: readonly string[];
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
const withoutMarkers = (text: string) => text.replace(marker, " $&");
const textOf = ({ text }: AIAgentContext) => withoutMarkers(text);

export function wrapUserMessageWithInjectedContext(
  userMessage: string,
  snapshot?: AIAgentContextSnapshot,
  { before = [], after = [] }: InjectedBlocks = {},
): string {
  const filled = (texts: readonly string[]) => texts.map((text) => withoutMarkers(text.trim())).filter(Boolean);
  const blocks = [...filled(before), ...(snapshot ? [formatContextSnapshotForModel(snapshot)] : []), ...filled(after)];
  if (blocks.length === 0) return userMessage;
  return ["INJECTED_CONTEXT:", "====", blocks.join("\n\n"), "", "USER_MESSAGE:", "====", userMessage].join("\n");
}

export function firstWords(text: string, most: number): { text: string; isCut: boolean } {
  let count = 0;
  for (const { index } of text.matchAll(/\S+/g)) {
    if (++count > most) return { text: text.slice(0, index).trimEnd(), isCut: true };
  }
  return { text, isCut: false };
}
