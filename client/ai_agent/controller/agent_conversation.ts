import { imageAlone } from "#client/ai/cards/section_images.ts";
import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { callServerApi, isUserFileUrl } from "#client/storage/backend/backend_request.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import {
  type AIAgentContextSnapshot,
  formatContextSnapshotForModel,
  wrapUserMessageWithInjectedContext,
} from "../contexts/context_text.ts";
import { InteractiveLessonStateTracker, lessonIn } from "../contexts/lesson_state.ts";
import { captureAIAgentContextSnapshot } from "../contexts/page_contexts.ts";
import type { AgentCard } from "../drafts/agent_card.ts";
import { keepCard, keptCards } from "../drafts/kept_cards.ts";
import { findShownPictures } from "../drafts/shown_pictures.ts";
import { agentWindow } from "../needs.ts";
import { loadSkills, skillOfContext } from "../skills/agent_skills.ts";
import type { AIAgentToolHandler, AIAgentToolOutcome } from "../tools/tool_handler.ts";
import { executeTool, isOwnText, sourceTextsOf } from "../tools/tool_registry.ts";
import { AgentZibIds } from "./agent_zib_ids.ts";
import { getLanguageIso } from "./answer_language.ts";
import { type AIAgentTransportFailure, costOf, failureOf, streamAnswer } from "./answer_stream.ts";
import { type AIAgentCitation, Citations, findCitation } from "./citations.ts";
import { type AgentConversationState, isGone, titleOfChat } from "./conversation_state.ts";
import {
  type AIAgentServerToolResult,
  type AIAgentToolCall,
  type CustomRenderer,
  hasAnsweredSubmissionInEvents,
  LOCAL_TOOL_CALL,
  type MessageImage,
  readStoredEvents,
  type UserEvent,
  withMessageChunk,
  withoutPendingCalls,
  withToolResult,
} from "./events.ts";
import { notifyFinishedResponseIfHidden } from "./finished_notice.ts";
import { type AIAgentLocalAction, toModel } from "./local_actions.ts";
import { withQuote } from "./quotes.ts";
import { noteTurn, SessionLock, turnsSeen } from "./session_lock.ts";
import { UrlSources } from "./url_sources.ts";

export interface Submission {
  text: string;
  /** What the chat shows in its place. */
  displayText?: string;
  customRenderer?: CustomRenderer;
  images?: readonly MessageImage[];
  /** Words of a note or source that the user has selected and asks about. */
  quote?: string;
  /** Notes that it is about, beside what is on screen. */
  attachedZibIds?: readonly string[];
  /** Only for the model. */
  modelContext?: string;
}

/** Of a tutor that stands in another view than the chat. */
export interface ConversationPlace {
  /** In place of what the window shows. */
  captureContext?(): Promise<AIAgentContextSnapshot>;
  /** Beside those of the chat, by name. */
  tools?: Readonly<Record<string, AIAgentToolHandler>>;
  /** Goes along with each request. */
  requestState?: {
    interactiveLessonId?: string;
    autoCompactConversation?: boolean;
    fastTutor?: boolean;
    promptVariant?: string;
  };
}

/** A message that was not taken goes back in front of what was written since. */
export const beforeRest = (text: string, rest: string): string => [text, rest].filter(Boolean).join("\n");

const MOST_ROUNDS = 25;
const MOST_FAILURES = 8;
const MOST_REQUESTS = 8;

/**
 * One conversation with the agent. It goes on by itself when the user leaves it for another one: whatever arrives late belongs to
 * this object, and the page shows another.
 */
export class AgentConversation {
  /** For views. It gets its `sessionId` only with the first answer. */
  readonly key = crypto.randomUUID();
  readonly state: ReactiveVar<AgentConversationState>;
  /** How its latest streams broke off, and what was sent, for reports to support. */
  readonly transportFailures: AIAgentTransportFailure[] = [];
  readonly requests: Record<string, unknown>[] = [];
  private zibIds = new AgentZibIds();
  private citations = new Citations();
  private readonly urlSources = new UrlSources(sourceTextsOf, isOwnText);
  private readonly lock = new SessionLock();
  private readonly lessonTracker = new InteractiveLessonStateTracker();
  private readonly loadedSkillNames = new Set<string>();
  /** What the last message was about. */
  snapshot?: AIAgentContextSnapshot;
  private stopping = new AbortController();
  private turnsSeen = 0;
  /** What is sent for this session goes one after the other: between a tool's call and its result nothing may stand. */
  private queue: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly modelOf: () => string,
    private readonly place: ConversationPlace = {},
  ) {
    this.state = new ReactiveVar<AgentConversationState>(
      {
        events: [],
        reasoning: "",
        isStreaming: false,
        canRetry: false,
        savingToolCallIds: [],
        isSharedWithSupport: false,
      },
      Object.is,
      "agentConversation",
    );
  }

  /** A stored one. */
  static async load(sessionId: string, modelOf: () => string, place?: ConversationPlace): Promise<AgentConversation> {
    const conversation = new AgentConversation(modelOf, place);
    await conversation.loadSession(sessionId);
    return conversation;
  }

  /** One of another account, for support. */
  static async loadShared(sessionId: string): Promise<AgentConversation> {
    const conversation = new AgentConversation(() => "");
    await conversation.loadSession(sessionId, "load_support_session");
    return conversation;
  }

  get current(): AgentConversationState {
    return this.state.getNonReactive();
  }

  change(changes: Partial<AgentConversationState>): void {
    this.state.set({ ...this.current, ...changes });
  }

  /** A text of the model in which each note that it names is an element with the note's number. */
  markReferences(text: string): string {
    return this.zibIds.readReferences(text, (zibId, _, tag) => {
      return `<${tag}>${this.zibIds.getOrCreateAiAgentZibId(zibId)}</${tag}>`;
    });
  }

  findCitation(number: string): AIAgentCitation | undefined {
    return findCitation(this.current.events, number);
  }

  zibIdOf(number: string): string | undefined {
    return this.zibIds.zibIdOf(number);
  }

  /** The user has written it or allowed it, or it is one of their files. */
  isKnownUrl(url: string): boolean {
    return isUserFileUrl(url) || this.urlSources.isKnown(url, this.current.events);
  }

  /** The user, a note or a source has brought it along. */
  isNamedUrl(url: string): boolean {
    return this.urlSources.isNamed(url, this.current.events);
  }

  allowUrl(url: string): void {
    this.urlSources.allow(url);
  }

  /** Answers whether it was taken: while an answer comes, or in another window, it is not. */
  async handleSubmit(submission: Submission): Promise<boolean> {
    const { text, quote, images = [], customRenderer } = submission;
    if ((text.trim() === "" && images.length === 0) || this.current.isStreaming) return false;
    if (isSignedOut()) {
      await agentWindow().askToSignUp();
      return false;
    }
    const turnId = `user-${crypto.randomUUID()}`;
    return this.inTurn(async () => {
      const displayText = quote ? withQuote(quote, text) : (submission.displayText ?? text);
      const shown: UserEvent = {
        ...{ id: turnId, turnId, type: "user", displayText, modelText: quote ? displayText : text },
        ...(images.length > 0 && { images }),
        ...(customRenderer && { customRenderer }),
      };
      this.change({ events: [...this.current.events, shown] });
      const modelText = await this.withContext(shown.modelText, submission);
      const sent = { ...shown, modelText };
      this.change({ events: this.current.events.map((event) => (event === shown ? sent : event)) });
      await this.runAgentTurn(sent);
    });
  }

  /** What the message would be sent with. */
  async buildNextDebugStreamPayload(text: string): Promise<Record<string, unknown>> {
    const userMessage = await this.withContext(text, { text });
    this.lessonTracker.reset();
    return this.withRequestState({ userMessage, userMessageDisplayText: text });
  }

  private async withContext(text: string, { attachedZibIds, modelContext = "" }: Submission): Promise<string> {
    const snapshot = await this.captureTutorContext({ attachedZibIds });
    const lesson = lessonIn([snapshot.primary_context, ...snapshot.additional_contexts]);
    const before = lesson ? [this.lessonTracker.update(lesson)] : [];
    const whole = wrapUserMessageWithInjectedContext(text, snapshot, { before, after: [modelContext] });
    return this.zibIds.mapZibIdsToAgentIds(whole);
  }

  /** What the user looks at, with the skill that belongs to it. `voice`: that has its own instructions. */
  async captureTutorContext({
    attachedZibIds,
    voice = false,
  }: {
    attachedZibIds?: readonly string[];
    voice?: boolean;
  } = {}): Promise<AIAgentContextSnapshot> {
    const captured = this.place.captureContext
      ? await this.place.captureContext()
      : await captureAIAgentContextSnapshot(attachedZibIds, (pages) => this.citations.numberSentences(pages));
    const skill = skillOfContext(captured);
    const { primary_context: primary } = captured;
    this.snapshot = captured;
    if (!skill || !primary) return captured;
    const loaded = loadSkills([skill], this.loadedSkillNames);
    if (voice) return captured;
    // Whoever gave the context may give the same one again.
    const text = `${primary.text}\nLoaded skill: ${JSON.stringify(loaded)}`;
    this.snapshot = { ...captured, primary_context: { ...primary, text } };
    return this.snapshot;
  }

  /** As the model reads it: with the numbers of this conversation in place of ids. */
  forModel<T>(value: T): T {
    return this.zibIds.mapZibIdsToAgentIds(value);
  }

  /** Sends the last message again, unless its answer has only been lost on the way. */
  async retryLastSubmittedMessage(): Promise<void> {
    const asked = this.current.events.findLast((event) => event.type === "user");
    if (!asked || this.current.isStreaming) return;
    // A session that is loaded anew may have other numbers for the same notes.
    const modelText = this.zibIds.withZibIds(asked.modelText);
    await this.inTurn(async () => {
      const { sessionId } = this.current;
      const turnId = asked.turnId ?? asked.id;
      const startedAt = performance.now();
      if (sessionId) {
        await this.loadSession(sessionId).catch((error) => void failureOf("retry-resync", error, startedAt));
      }
      if (hasAnsweredSubmissionInEvents(this.current.events, turnId)) return;
      const before = this.current.events.findIndex(
        (event) => event.type === "user" && (event.turnId ?? event.id) === turnId,
      );
      const kept = before < 0 ? this.current.events : this.current.events.slice(0, before);
      const again = { ...asked, modelText: this.forModel(modelText) };
      const events = [...kept, again];
      this.citations = new Citations(events);
      this.change({ events, canRetry: false });
      await this.runAgentTurn(again);
    });
  }

  stopStreaming(): void {
    this.stopping.abort(new DOMException("Stopped by the user", "AbortError"));
  }

  /** Answers whether `run` has begun. */
  private async inTurn(run: () => Promise<void>): Promise<boolean> {
    const { canRetry } = this.current;
    let hasBegun = false;
    this.stopping = new AbortController();
    this.change({ isStreaming: true, errorText: undefined, errorType: undefined, canRetry: false });
    try {
      return await this.inOrder(async () => {
        const { sessionId } = this.current;
        if (sessionId && !(await this.lock.take(sessionId))) {
          this.change({ errorText: translate("Please wait for the current response to finish."), canRetry });
          return false;
        }
        // Another window has gone on with it.
        if (sessionId && turnsSeen(sessionId) > this.turnsSeen) await this.loadSession(sessionId);
        hasBegun = true;
        await run();
        return true;
      });
    } catch (error) {
      // Nobody knows whether the message came that told of the lesson.
      this.lessonTracker.reset();
      if (!this.stopping.signal.aborted) this.fail(error);
      // There is nothing of it to be asked again.
      if (!hasBegun) this.change({ canRetry: canRetry && !isGone(error) });
      return hasBegun;
    } finally {
      // What another window has written is still to be loaded.
      if (!hasBegun) this.lock.release();
      this.endTurn();
    }
  }

  private fail(error: unknown): void {
    const failure = toAiCallError(error);
    const errorText = isGone(error)
      ? translate("This chat was deleted. Please start a new one.")
      : getStandardAiErrorMessage(failure);
    this.change({ errorText, errorType: failure.type, canRetry: !isGone(error) });
  }

  private endTurn(): void {
    const { sessionId, events, errorText } = this.current;
    const isAnswered = events.at(-1)?.type === "assistant" && !errorText;
    const isInChat = !this.place.captureContext;
    if (isAnswered && isInChat && !this.stopping.signal.aborted)
      notifyFinishedResponseIfHidden(titleOfChat(this.current));
    this.change({ events: withoutPendingCalls(events), isStreaming: false, reasoning: "" });
    this.freeSession(sessionId);
  }

  private freeSession(sessionId: string | undefined): void {
    if (sessionId && this.lock.isHeld) this.turnsSeen = noteTurn(sessionId);
    this.lock.release();
  }

  /** The message, and then the results of tools, until the model answers without calling any. */
  private async runAgentTurn({ id, turnId = id, modelText, displayText, images, ...asked }: UserEvent): Promise<void> {
    let request: Record<string, unknown> = {
      turnId,
      userMessage: modelText,
      userMessageDisplayText: displayText,
      userMessageImages: images,
      userMessageCustomRenderer: asked.customRenderer,
    };
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const calls = await this.streamAnswer(request);
      // Some models end without a word.
      if (calls.length === 0)
        return this.change({ canRetry: !hasAnsweredSubmissionInEvents(this.current.events, turnId) });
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

  private streamAnswer(request: Record<string, unknown>): Promise<AIAgentToolCall[]> {
    const data = this.withRequestState(request);
    this.requests.push(data);
    if (this.requests.length > MOST_REQUESTS) this.requests.shift();
    return streamAnswer(this, data, this.stopping.signal, (failure) => {
      this.transportFailures.push(failure);
      if (this.transportFailures.length > MOST_FAILURES) this.transportFailures.shift();
    });
  }

  nameSession(sessionId: string): void {
    if (this.current.sessionId === sessionId) return;
    this.change({ sessionId });
    void this.lock.take(sessionId);
  }

  withRequestState(body: Record<string, unknown>): Record<string, unknown> {
    const { requestState = {} } = this.place;
    const {
      tool_sets: toolSets,
      lesson_tools_only: lessonToolsOnly,
      primary_context,
      additional_contexts = [],
    } = this.snapshot ?? {};
    const slide = lessonIn([primary_context ?? null, ...additional_contexts])?.currentSlide;
    return {
      sessionId: this.current.sessionId,
      model: this.modelOf(),
      languageIso: getLanguageIso(),
      ...body,
      ...requestState,
      ...(toolSets && { toolSets }),
      ...(slide?.kind === "repeat-back" && { repeatBackTutor: {} }),
      ...(lessonToolsOnly && { lessonToolsOnly }),
      loadedSkillNames: [...this.loadedSkillNames],
      interactiveLearnUi: true,
      ...this.zibIds.getRequestZibIdStateSnapshot(),
    };
  }

  /** One after another, in their order. */
  private async runToolRound(calls: readonly AIAgentToolCall[]): Promise<AIAgentServerToolResult[]> {
    const results: AIAgentServerToolResult[] = [];
    for (const call of calls) {
      this.stopping.signal.throwIfAborted();
      results.push(await this.runTool(call, this.stopping.signal));
    }
    return results;
  }

  /** Its call stands in `events` already. */
  async runTool(call: AIAgentToolCall, signal: AbortSignal): Promise<AIAgentServerToolResult> {
    const { snapshot, loadedSkillNames } = this;
    const { result, proposal }: AIAgentToolOutcome = await executeTool(
      call,
      {
        zibIds: this.zibIds,
        snapshot,
        contextText: snapshot ? this.zibIds.mapZibIdsToAgentIds(formatContextSnapshotForModel(snapshot)) : "",
        loadedSkillNames,
        isKnownUrl: (url) => this.isKnownUrl(url),
        isNamedUrl: (url) => this.isNamedUrl(url),
        toldZibIds: () => this.zibIds.zibIds,
        signal,
      },
      this.place.tools,
    );
    const { pdf_text: pages } = result;
    const cited = typeof pages === "string" ? { ...result, pdf_text: this.citations.numberSentences(pages) } : result;
    const modelResult = this.zibIds.mapZibIdsToAgentIds(cited);
    const text = proposal && "markdownText" in proposal ? proposal.markdownText : "";
    const shown = text.includes("![") ? await findShownPictures(text, this.zibIds.zibIds) : [];
    const card: AgentCard | undefined = proposal && {
      ...proposal,
      ...(shown.length > 0 && { pictures: shown.map(({ image }) => imageAlone(image)) }),
      knowledgeBaseId: currentKnowledgeBaseId(),
      newZibId: generateId(),
      state: "pending",
    };
    if (card) await keepCard(this.current.sessionId, call.id, card);
    this.change({ events: withToolResult(this.current.events, call.id, { modelResult, card }) });
    return { toolCallId: call.id, toolName: call.name, modelResult };
  }

  /** Once more, for a chat that had no session yet when its tool ran: the next reload looks for it there. */
  async keepCardOf(toolCallId: string): Promise<void> {
    const { events, sessionId } = this.current;
    const event = events.find((each) => each.type === "tool" && each.toolCallId === toolCallId);
    if (event?.type === "tool" && event.card) await keepCard(sessionId, toolCallId, event.card);
  }

  /** Adds what did not come from the model of this chat. */
  sendLocalAction(action: AIAgentLocalAction): Promise<void> {
    return this.inOrder(async () => {
      const { sessionId } = this.current;
      if (sessionId) await this.lock.take(sessionId, { waits: true });
      try {
        const data = this.withRequestState(toModel(action, (value) => this.forModel(value)));
        const reply = await callServerApi("/ai_agent/append_local_action", { method: "POST", data });
        if (typeof reply?.sessionId !== "string" || reply.sessionId === "")
          throw new Error("The answer holds no session.");
        const totalCostInMillicents = costOf(reply) ?? this.current.totalCostInMillicents;
        this.change({ sessionId: reply.sessionId, totalCostInMillicents });
      } finally {
        this.freeSession(sessionId);
      }
    });
  }

  /** For a tutor that streams an answer of its own. Answers the id of the message, or nothing while that has no text. */
  appendMessageChunk(type: "user" | "assistant", id: string | undefined, text: string): string | undefined {
    const messageId = id ?? `${type}-${crypto.randomUUID()}`;
    const events = withMessageChunk(this.current.events, type, messageId, text);
    this.change({ events });
    return events.some((event) => event.id === messageId) ? messageId : undefined;
  }

  private inOrder<T>(work: () => Promise<T>): Promise<T> {
    const done = this.queue.then(work);
    // Whoever asked for it hears of it, not the next one.
    this.queue = done.catch(() => {});
    return done;
  }

  private async loadSession(sessionId: string, route = "load_session"): Promise<void> {
    const seen = turnsSeen(sessionId);
    const reply = await callServerApi(`/ai_agent/${route}`, { method: "POST", data: { sessionId } });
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
    this.lessonTracker.reset();
    this.change({
      ...{ sessionId, title, events, canRetry: !isAnswered },
      totalCostInMillicents: costOf(reply),
      isSharedWithSupport: reply.allowAdminSupportAccess === true,
    });
  }
}
