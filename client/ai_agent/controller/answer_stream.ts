/*
 * Sends one request to the model and writes the answer into a conversation while it is still
 * arriving. Events of the stream fill two buffers, text and reasoning, which a short timer folds
 * into the timeline together. Tool calls and compactions force a fold first, so the timeline keeps
 * the order of arrival. The calls are also collected and handed back once the stream has ended; a
 * failure is measured, logged and thrown on.
 */
import { isCutOff } from "#client/ai_calls/calls/ai_call.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { translate } from "#client/runtime/translate.ts";
import { readEventStream, type StreamEvent } from "#client/storage/backend/event_stream.ts";
import type { AgentConversationState } from "./conversation_state.ts";
import { type AIAgentToolCall, withAnswer, withCompaction, withThought, withToolCalls } from "./events.ts";
import { readToolCalls } from "./tool_arguments.ts";

/** What an answer is written into. */
interface Timeline {
  /**
   * Has to reflect a change at once: `fold` adds reasoning through `change`, and `endThought`
   * reads it back from here in the next step.
   */
  readonly current: AgentConversationState;
  change(changes: Partial<AgentConversationState>): void;
  nameSession(sessionId: string): void;
}

/** How a stream broke off, for the report to support. */
export interface AIAgentTransportFailure {
  operation: "stream" | "history-list" | "history-open" | "retry-resync";
  httpStatus: number | null;
  errorClass: string;
  elapsedMs: number;
  /**
   * `failureOf` leaves out this and the flags below; `streamAnswer` adds them.
   */
  requestPhase?: "prompt" | "tool-results";
  receivedSession?: boolean;
  receivedContent?: boolean;
  receivedReasoning?: boolean;
  receivedToolCalls?: boolean;
}

/** Pieces of an answer come together into one change of the page. */
const FOLDED_EVERY_MS = 40;

/** Asks once. Resolves with the tools that the model calls, when all of its answer has come. */
export async function streamAnswer(
  timeline: Timeline,
  data: Record<string, unknown>,
  signal: AbortSignal,
  onFailure: (failure: AIAgentTransportFailure) => void,
): Promise<AIAgentToolCall[]> {
  // Thought and answer share this id for the whole request, so each fold extends the same message.
  const messageId = `assistant-${crypto.randomUUID()}`;
  const startedAt = performance.now();
  const calls: AIAgentToolCall[] = [];
  const received = new Set<string>();
  let text = "";
  let reasoning = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  const fold = () => {
    clearTimeout(timer);
    timer = undefined;
    timeline.change({ reasoning: timeline.current.reasoning + reasoning });
    // Blank text doesn't end a thought: a lone line break may come between two pieces of
    // reasoning.
    if (text.trim() !== "") endThought();
    if (text !== "") timeline.change({ events: withAnswer(timeline.current.events, messageId, text) });
    text = reasoning = "";
  };
  const endThought = () => {
    const { events, reasoning } = timeline.current;
    if (reasoning !== "") timeline.change({ events: withThought(events, messageId, reasoning), reasoning: "" });
  };
  const onEvent = (event: StreamEvent) => {
    received.add(event.t);
    if (event.t === "text" && typeof event.text === "string") text += event.text;
    else if (event.t === "reasoning" && typeof event.text === "string") reasoning += event.text;
    else if (event.t === "session" && typeof event.sessionId === "string") timeline.nameSession(event.sessionId);
    else if (event.t === "cost") timeline.change({ totalCostInMillicents: costOf(event) });
    else if (event.t === "toolCalls" && Array.isArray(event.toolCalls)) {
      // Text that came before the calls has to stand before them, and a thought ends here even if
      // no text followed it.
      fold();
      endThought();
      const normalized = readToolCalls(event.toolCalls);
      // A call that a former event has brought already isn't returned twice.
      calls.push(...normalized.filter(({ id }) => !calls.some((call) => call.id === id)));
      timeline.change({ events: withToolCalls(timeline.current.events, normalized) });
    } else if (event.t === "compaction") {
      fold();
      timeline.change({ events: withCompaction(timeline.current.events, event.event) });
    }
    // The first event starts the timer and later ones don't postpone it, so a steady stream still
    // shows up every 40 ms.
    timer ??= setTimeout(fold, FOLDED_EVERY_MS);
  };
  try {
    const { usage } = await readEventStream("/ai_agent/run_turn", { data, signal, onEvent });
    if (isCutOff(usage)) timeline.change({ errorText: translate("The answer was too long and ends early.") });
  } catch (error) {
    // Stopping on purpose is no failure to report, but the caller still gets the error.
    if (!signal.aborted) {
      onFailure({
        ...failureOf("stream", error, startedAt),
        requestPhase: "toolResults" in data ? "tool-results" : "prompt",
        receivedSession: received.has("session"),
        receivedContent: received.has("text"),
        receivedReasoning: received.has("reasoning"),
        receivedToolCalls: received.has("toolCalls"),
      });
    }
    throw error;
  } finally {
    // Keeps what had arrived before an error or a stop, and clears the timer so that nothing is
    // written after the end.
    fold();
  }
  return calls;
}

/** Also kept in the log of the application. */
export function failureOf(
  operation: AIAgentTransportFailure["operation"],
  error: unknown,
  startedAt: number,
): AIAgentTransportFailure {
  // Anything can be thrown, even undefined. A status of 503 gives the class "http"; without a
  // status it is the error's code, or else "response".
  const { transportStatusCode, code } = (error ?? {}) as { transportStatusCode?: number; code?: string };
  const failure = {
    operation,
    httpStatus: transportStatusCode ?? null,
    errorClass: transportStatusCode ? "http" : (code ?? "response"),
    elapsedMs: Math.max(0, Math.round(performance.now() - startedAt)),
  };
  // The log gets these four fields only, as the caller adds its flags to a copy.
  addPersistedLog("ai_agent", "transport_failure", failure);
  return failure;
}

/** Of the whole conversation. */
export const costOf = ({ totalCostInMillicents: cost }: Record<string, unknown>) =>
  typeof cost === "number" && Number.isFinite(cost) ? Math.max(0, cost) : undefined;
