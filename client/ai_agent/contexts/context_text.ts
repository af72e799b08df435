import { fairShares } from "#client/runtime/values/shares.ts";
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

/** Stands between the words of a source, whose sentences have numbers, and the notes on it. */
export const NOTES_ON_SOURCE = "NOTES ON IT:";

/** Contexts that have so many words together. What a short one leaves goes to the others. */
export function shareWords(texts: readonly string[], most: number): string[] {
  const shares = fairShares(texts.map(countWords), most);
  return texts.map((text, i) => cutContext(text, shares[i]!));
}

/** Notes on a source go first. The line that names it stays, and the one by which its sentences are found again. */
function cutContext(text: string, most: number): string {
  const at = text.search(new RegExp(`^${NOTES_ON_SOURCE}$`, "m"));
  if (at < 0) return cutBelowFirstLine(text, most);
  const [source, notes] = [text.slice(0, at), text.slice(at + NOTES_ON_SOURCE.length)];
  const leftForNotes = most - countWords(source + NOTES_ON_SOURCE);
  if (leftForNotes >= 0) return source + NOTES_ON_SOURCE + firstWords(notes, leftForNotes).text;
  return `${cutBelowFirstLine(source, most - countWords(NOTES_ON_SOURCE))}\n${NOTES_ON_SOURCE}`;
}

function cutBelowFirstLine(text: string, most: number): string {
  const [line = ""] = text.split("\n", 1);
  return line + firstWords(text.slice(line.length), Math.max(0, most - countWords(line))).text;
}

export const countWords = (text: string): number => text.match(/\S+/g)?.length ?? 0;

export function firstWords(text: string, most: number): { text: string; isCut: boolean } {
  let count = 0;
  for (const { index } of text.matchAll(/\S+/g)) {
    if (++count > most) return { text: text.slice(0, index).trimEnd(), isCut: true };
  }
  return { text, isCut: false };
}
