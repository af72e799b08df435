import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { readEventStream, type StreamEvent } from "#client/storage/backend/event_stream.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { formatContextSnapshotForModel, wrapUserMessageWithInjectedContext } from "../contexts/context_text.ts";
import { captureAIAgentContextSnapshot } from "../contexts/page_contexts.ts";
import type { AgentCard } from "../drafts/agent_card.ts";
import { keepCard, keptCards, lockOfCard, readCard } from "../drafts/kept_cards.ts";
import type { WrittenCard } from "../drafts/write_card.ts";
import { executeTool, sourceTextsOf } from "../tools/tool_registry.ts";
import { AgentZibIds } from "./agent_zib_ids.ts";
import { type AIAgentCitation, Citations, findCitation } from "./citations.ts";
import {
  type AIAgentEvent,
  type AIAgentServerToolResult,
  type AIAgentToolCall,
  hasAnsweredSubmissionInEvents,
  LOCAL_TOOL_CALL,
  readStoredEvents,
  splitQuote,
  type ToolEvent,
  type UserEvent,
  withAnswer,
  withCompaction,
  withoutPendingCalls,
  withQuote,
  withToolCalls,
  withToolResult,
} from "./events.ts";
import { notifyFinishedResponseIfHidden } from "./finished_notice.ts";
import { noteTurn, SessionLock, turnsSeen } from "./session_lock.ts";
import { normalizeToolCallArguments } from "./tool_arguments.ts";
import { UrlSources } from "./url_sources.ts";

export interface AgentConversationState {
  /** Given by the backend with the first answer. */
  sessionId?: string;
  title?: string;
  events: readonly AIAgentEvent[];
  /** Of the answer that is being written. It is neither kept nor sent. */
  reasoning: string;
  /** From the message until the model has answered without calling a tool. */
  isStreaming: boolean;
  errorText?: string;
  /** The last message has no answer, and can be sent again. */
  canRetry: boolean;
  /** Their buttons were pressed, and the notes are being written. */
  savingToolCallIds: readonly string[];
}

interface Submission {
  text: string;
  /** Words of a note or source that the user has selected and asks about. */
  quote?: string;
  /** Notes that it is about, beside what is on screen. */
  attachedZibIds?: readonly string[];
}

const MOST_ROUNDS = 25;
/** Pieces of an answer come together into one change of the page. */
const FOLDED_EVERY_MS = 40;

/**
 * One conversation with the agent. It goes on by itself when the user leaves it for another one: whatever arrives late belongs to
 * this object, and the page shows another.
 */
export class AgentConversation {
  /** For views. It gets its `sessionId` only with the first answer. */
  readonly key = crypto.randomUUID();
  readonly state: ReactiveVar<AgentConversationState>;
  private zibIds = new AgentZibIds();
  private citations = new Citations();
  private readonly urlSources = new UrlSources(sourceTextsOf);
  private readonly lock = new SessionLock();
  private stopping = new AbortController();
  private turnsSeen = 0;
  /** What is sent for this session goes one after the other: between a tool's call and its result nothing may stand. */
  private queue: Promise<unknown> = Promise.resolve();

  constructor(private readonly modelOf: () => string) {
    this.state = new ReactiveVar<AgentConversationState>(
      { events: [], reasoning: "", isStreaming: false, canRetry: false, savingToolCallIds: [] },
      Object.is,
      "agentConversation",
    );
  }

  /** A stored one. */
  static async load(sessionId: string, modelOf: () => string): Promise<AgentConversation> {
    const conversation = new AgentConversation(modelOf);
    await conversation.loadSession(sessionId);
    return conversation;
  }

  get current(): AgentConversationState {
    return this.state.getNonReactive();
  }

  private change(changes: Partial<AgentConversationState>): void {
    this.state.set({ ...this.current, ...changes });
  }

  /** A text of the model in which each note that it names is an element with the note's number. */
  markReferences(text: string): string {
    return this.zibIds.readReferences(text, (zibId) => {
      return `<zib>${this.zibIds.getOrCreateAiAgentZibId(zibId)}</zib>`;
    });
  }

  findCitation(number: string): AIAgentCitation | undefined {
    return findCitation(this.current.events, number);
  }

  zibIdOf(number: string): string | undefined {
    return this.zibIds.zibIdOf(number);
  }

  /** The user, a note or a source has brought it along. */
  isKnownUrl(url: string): boolean {
    return this.urlSources.isKnown(url, this.current.events);
  }

  /** Answers whether it was taken: while an answer comes, or in another window, it is not. */
  async handleSubmit({ text, quote, attachedZibIds }: Submission): Promise<boolean> {
    if (text.trim() === "" || this.current.isStreaming) return false;
    const turnId = `user-${crypto.randomUUID()}`;
    return this.inTurn(async () => {
      const displayText = quote ? withQuote(quote, text) : text;
      const shown: UserEvent = { id: turnId, turnId, type: "user", displayText, modelText: displayText };
      this.change({ events: [...this.current.events, shown] });
      const snapshot = await captureAIAgentContextSnapshot(attachedZibIds, (pages) =>
        this.citations.numberSentences(pages),
      );
      const modelText = this.zibIds.mapZibIdsToAgentIds(wrapUserMessageWithInjectedContext(displayText, snapshot));
      this.contextText = this.zibIds.mapZibIdsToAgentIds(formatContextSnapshotForModel(snapshot));
      const sent = { ...shown, modelText };
      this.change({ events: this.current.events.map((event) => (event === shown ? sent : event)) });
      await this.runAgentTurn(sent);
    });
  }

  private contextText = "";

  /** Sends the last message again, unless its answer has only been lost on the way. */
  async retryLastSubmittedMessage(): Promise<void> {
    const asked = this.current.events.findLast((event) => event.type === "user");
    if (!asked || this.current.isStreaming) return;
    await this.inTurn(async () => {
      const { sessionId } = this.current;
      const turnId = asked.turnId ?? asked.id;
      if (sessionId) await this.loadSession(sessionId).catch(() => {});
      if (hasAnsweredSubmissionInEvents(this.current.events, turnId)) return;
      const before = this.current.events.findIndex(
        (event) => event.type === "user" && (event.turnId ?? event.id) === turnId,
      );
      const kept = before < 0 ? this.current.events : this.current.events.slice(0, before);
      this.change({ events: [...kept, asked], canRetry: false });
      await this.runAgentTurn(asked);
    });
  }

  stopStreaming(): void {
    this.stopping.abort(new DOMException("Stopped by the user", "AbortError"));
  }

  private async inTurn(run: () => Promise<void>): Promise<boolean> {
    this.stopping = new AbortController();
    this.change({ isStreaming: true, errorText: undefined, canRetry: false });
    try {
      return await this.inOrder(async () => {
        const { sessionId } = this.current;
        if (sessionId && !(await this.lock.take(sessionId))) {
          this.change({ errorText: translate("Please wait for the current response to finish.") });
          return false;
        }
        // Another window has gone on with it.
        if (sessionId && turnsSeen(sessionId) > this.turnsSeen) await this.loadSession(sessionId);
        await run();
        return true;
      });
    } catch (error) {
      if (!this.stopping.signal.aborted) this.fail(error);
      return true;
    } finally {
      this.endTurn();
    }
  }

  private fail(error: unknown): void {
    const failure = toAiCallError(error);
    const errorText = isGone(error)
      ? translate("This chat was deleted. Please start a new one.")
      : getStandardAiErrorMessage(failure);
    this.change({ errorText, canRetry: !isGone(error) });
  }

  private endTurn(): void {
    const { sessionId, events, errorText } = this.current;
    const isAnswered = events.at(-1)?.type === "assistant" && !errorText;
    if (isAnswered && !this.stopping.signal.aborted) notifyFinishedResponseIfHidden(titleOfChat(this.current));
    this.change({ events: withoutPendingCalls(events), isStreaming: false, reasoning: "" });
    if (sessionId && this.lock.isHeld) this.turnsSeen = noteTurn(sessionId);
    this.lock.release();
  }

  /** The message, and then the results of tools, until the model answers without calling any. */
  private async runAgentTurn({ id, turnId = id, modelText, displayText }: UserEvent): Promise<void> {
    let request: Record<string, unknown> = { turnId, userMessage: modelText, userMessageDisplayText: displayText };
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const calls = await this.streamAnswer(request);
      if (calls.length === 0) return;
      request = { toolResults: await this.runToolRound(calls) };
      this.stopping.signal.throwIfAborted();
      if (calls.some(({ invalid }) => invalid)) {
        this.change({
          errorText: translate(
            "The AI's response was cut off or invalid. Please start a new chat and try again. If this continues, contact support for further assistance.",
          ),
        });
        return;
      }
    }
    this.change({ errorText: translate("This took too many steps. Please ask for less at once."), canRetry: true });
  }

  private async streamAnswer(request: Record<string, unknown>): Promise<AIAgentToolCall[]> {
    const messageId = `assistant-${crypto.randomUUID()}`;
    const calls: AIAgentToolCall[] = [];
    let text = "";
    let reasoning = "";
    let timer: ReturnType<typeof setTimeout> | undefined;
    const fold = () => {
      clearTimeout(timer);
      timer = undefined;
      const events = text === "" ? this.current.events : withAnswer(this.current.events, messageId, text);
      this.change({ events, reasoning: text.trim() === "" ? this.current.reasoning + reasoning : "" });
      text = reasoning = "";
    };
    const onEvent = (event: StreamEvent) => {
      if (event.t === "text" && typeof event.text === "string") text += event.text;
      else if (event.t === "reasoning" && typeof event.text === "string") reasoning += event.text;
      else if (event.t === "session" && typeof event.sessionId === "string") this.nameSession(event.sessionId);
      else if (event.t === "toolCalls" && Array.isArray(event.toolCalls)) {
        fold();
        const normalized = normalizeToolCallArguments(event.toolCalls.filter(isToolCall));
        calls.push(...normalized.filter(({ id }) => !calls.some((call) => call.id === id)));
        this.change({ events: withToolCalls(this.current.events, normalized) });
      } else if (event.t === "compaction") {
        fold();
        this.change({ events: withCompaction(this.current.events, event.event) });
      }
      timer ??= setTimeout(fold, FOLDED_EVERY_MS);
    };
    try {
      const { signal } = this.stopping;
      await readEventStream("/ai_agent/run_turn", { data: this.withRequestState(request), signal, onEvent });
    } finally {
      fold();
    }
    return calls;
  }

  private nameSession(sessionId: string): void {
    if (this.current.sessionId === sessionId) return;
    this.change({ sessionId });
    void this.lock.take(sessionId);
  }

  private withRequestState(body: Record<string, unknown>): Record<string, unknown> {
    const { sessionId } = this.current;
    const languageIso = document.documentElement.lang || undefined;
    const state = { loadedSkillNames: [], ...this.zibIds.getRequestZibIdStateSnapshot() };
    return { sessionId, model: this.modelOf(), languageIso, ...body, ...state };
  }

  /** One after another, in their order. */
  private async runToolRound(calls: readonly AIAgentToolCall[]): Promise<AIAgentServerToolResult[]> {
    const results: AIAgentServerToolResult[] = [];
    for (const call of calls) {
      this.stopping.signal.throwIfAborted();
      const { result, proposal } = await executeTool(call, {
        zibIds: this.zibIds,
        contextText: this.contextText,
        isKnownUrl: (url) => this.isKnownUrl(url),
        signal: this.stopping.signal,
      });
      const { pdf_text: pages } = result;
      const cited = typeof pages === "string" ? { ...result, pdf_text: this.citations.numberSentences(pages) } : result;
      const modelResult = this.zibIds.mapZibIdsToAgentIds(cited);
      const card: AgentCard | undefined = proposal && {
        ...proposal,
        knowledgeBaseId: resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE),
        newZibId: generateId(),
        state: "pending",
      };
      if (card) await keepCard(this.current.sessionId, call.id, card);
      this.change({ events: withToolResult(this.current.events, call.id, { modelResult, card }) });
      results.push({ toolCallId: call.id, toolName: call.name, modelResult });
    }
    return results;
  }

  /**
   * The one road of every press on a card. It is read anew under a lock that all windows share, so two presses write once. Answers
   * nothing when it was written already.
   */
  async pressCard(
    event: ToolEvent,
    write: (card: AgentCard) => Promise<WrittenCard>,
    choice: Partial<AgentCard> = {},
  ): Promise<WrittenCard | undefined> {
    const { toolCallId } = event;
    if (!event.card || this.current.savingToolCallIds.includes(toolCallId)) return undefined;
    this.change({ savingToolCallIds: [...this.current.savingToolCallIds, toolCallId] });
    try {
      const { sessionId } = this.current;
      const written = await navigator.locks.request(lockOfCard(sessionId, toolCallId), async () => {
        const stored = (await readCard(sessionId, toolCallId)) ?? event.card!;
        if (stored.state !== "pending") {
          this.showCard(toolCallId, stored);
          return undefined;
        }
        const card = { ...stored, ...choice } as AgentCard;
        const result = await write(card);
        const { madeZibIds, tagZibId } = result;
        await this.changeCard(toolCallId, { ...card, state: "saved", madeZibIds, tagZibId });
        return result;
      });
      if (written) void this.appendLocalCompletedToolResult(event.toolName, written.result);
      return written;
    } finally {
      this.change({ savingToolCallIds: this.current.savingToolCallIds.filter((id) => id !== toolCallId) });
    }
  }

  /** Shows it and keeps it. */
  async changeCard(toolCallId: string, card: AgentCard): Promise<void> {
    this.showCard(toolCallId, card);
    await keepCard(this.current.sessionId, toolCallId, card);
  }

  private showCard(toolCallId: string, card: AgentCard): void {
    const events = this.current.events.map((event) =>
      event.type === "tool" && event.toolCallId === toolCallId ? { ...event, card } : event,
    );
    this.change({ events });
  }

  /** Tells the model what the user has made of a proposal. The notes are written, whether it hears of it or not. */
  private async appendLocalCompletedToolResult(toolName: string, result: Record<string, unknown>): Promise<void> {
    const body = { kind: "completed_tool_result", toolName, modelResult: this.zibIds.mapZibIdsToAgentIds(result) };
    await this.inOrder(() =>
      callServerApi("/ai_agent/append_local_action", { method: "POST", data: this.withRequestState(body) }),
    ).catch((error) => console.warn("The agent was not told of a saved draft", error));
  }

  private inOrder<T>(work: () => Promise<T>): Promise<T> {
    const done = this.queue.then(work);
    this.queue = done.catch(() => {});
    return done;
  }

  private async loadSession(sessionId: string): Promise<void> {
    const seen = turnsSeen(sessionId);
    const reply = await callServerApi("/ai_agent/load_session", { method: "POST", data: { sessionId } });
    if (typeof reply?.sessionId !== "string") throw new Error("The answer holds no session.");
    const cards = await keptCards(sessionId);
    const events = readStoredEvents(reply.events)
      // What a press has made shows on its card.
      .filter((event) => event.type !== "tool" || !event.toolCallId.startsWith(LOCAL_TOOL_CALL))
      .map((event) => {
        const card = event.type === "tool" ? cards.get(event.toolCallId) : undefined;
        return card ? { ...event, card } : event;
      });
    this.zibIds = new AgentZibIds(reply.aiAgentZibIdToZibId);
    this.citations = new Citations(events);
    this.turnsSeen = seen;
    const asked = events.findLast((event) => event.type === "user");
    const isAnswered = !asked || hasAnsweredSubmissionInEvents(events, asked.turnId ?? asked.id);
    const title = typeof reply.title === "string" ? reply.title : undefined;
    this.change({ sessionId, title, events, canRetry: !isAnswered });
  }

  /** For notices and for the head of the chat. */
  getNotificationChatTitle(): string {
    return titleOfChat(this.state.get());
  }
}

/** The chat was deleted, perhaps on another device. */
export const isGone = (error: unknown) => (error as { transportStatusCode?: number }).transportStatusCode === 404;

const isToolCall = (call: unknown): call is AIAgentToolCall => {
  const { id, name, arguments: args } = (call ?? {}) as Partial<AIAgentToolCall>;
  return typeof id === "string" && typeof name === "string" && typeof args === "string";
};

export function titleOfChat({ title, events }: Pick<AgentConversationState, "title" | "events">): string {
  if (title?.trim()) return title.trim();
  const first = events.find((event) => event.type === "user");
  if (!first) return translate("Untitled");
  const text = splitQuote(first.displayText).text.replace(/\s+/g, " ").trim();
  return text.length <= 80 ? text : `${text.slice(0, 77).trimEnd()}...`;
}
