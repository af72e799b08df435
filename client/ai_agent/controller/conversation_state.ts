import type { AiCallErrorType } from "#client/ai_calls/calls/ai_call_error.ts";
import { translate } from "#client/runtime/translate.ts";
import type { AIAgentEvent } from "./events.ts";
import { splitQuote } from "./quotes.ts";

export interface AgentConversationState {
  /** Given by the backend with the first answer. */
  sessionId?: string;
  title?: string;
  events: readonly AIAgentEvent[];
  /** What the model thinks now. */
  reasoning: string;
  /** From the message until the model has answered without calling a tool. */
  isStreaming: boolean;
  errorText?: string;
  errorType?: AiCallErrorType;
  /** The last message has no answer, and can be sent again. */
  canRetry: boolean;
  /** Their buttons were pressed, and the notes are being written. */
  savingToolCallIds: readonly string[];
  totalCostInMillicents?: number;
  /** Support may read it. */
  isSharedWithSupport: boolean;
}

/** The chat was deleted, perhaps on another device. */
export const isGone = (error: unknown) => (error as { transportStatusCode?: number }).transportStatusCode === 404;

export function titleOfChat({ title, events }: Pick<AgentConversationState, "title" | "events">): string {
  if (title?.trim()) return title.trim();
  const first = events.find((event) => event.type === "user");
  if (!first) return translate("Untitled");
  const text = splitQuote(first.displayText).text.replace(/\s+/g, " ").trim();
  return text.length <= 80 ? text : `${text.slice(0, 77).trimEnd()}...`;
}
