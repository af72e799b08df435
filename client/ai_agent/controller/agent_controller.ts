import { agentModelChoices } from "#client/ai/model_looks.tsx";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { forgetCards } from "../drafts/kept_cards.ts";
import { isFieldAwaited } from "../open_chat.ts";
import type { ConversationVoice } from "../voice/conversation_voice.ts";
import { voiceOutputEnabled } from "../voice/tutor_voice.ts";
import { AddedImages, releaseImages } from "./added_images.ts";
import { AgentConversation, beforeRest, type Submission } from "./agent_conversation.ts";
import { failureOf } from "./answer_stream.ts";
import { isGone } from "./conversation_state.ts";
import type { AIAgentEvent } from "./events.ts";
import { isAIAgentPageVisible } from "./finished_notice.ts";
import { withQuote } from "./quotes.ts";
import { readableText } from "./readable_text.ts";
import { confirmSupportReviewNoticeIfNeeded } from "./support.ts";

/** One entry of the history, as the backend lists it. */
export interface AIAgentSessionSummary {
  sessionId: string;
  title: string;
  updatedAtMs?: number;
}

interface History {
  isOpen: boolean;
  isLoading: boolean;
  sessions: readonly AIAgentSessionSummary[];
  errorText?: string;
}

const MOST_SESSIONS = 200;
/** What was sent and has no answer yet belongs to its own chat. */
const unansweredIn = (sessionId?: string) => keptDraft("aiAgentUnanswered", sessionId);
/** A reload shows the same chat. Another knowledge base begins with an empty one. */
const OPEN_SESSION = "aiAgentSession";

export const selectedAgentModel = new DeviceStoredValue<string>({
  key: "aiAgentModel",
  defaultValue: "smart-fast",
  isValid: (stored) => agentModelChoices().some(({ value }) => value === stored),
});

/** The chat of this window: the conversation that it shows, what is being written in it, and the earlier ones. */
export class AIAgentController {
  readonly conversation: ReactiveVar<AgentConversation>;
  readonly input: ReactiveVar<string>;
  /** Goes with the next message. */
  readonly quotedSelection = new ReactiveVar<string | undefined>(undefined, Object.is, "agentQuotedSelection");
  readonly attachedZibIds = new ReactiveVar<readonly string[]>([], Object.is, "agentAttachedZibIds");
  readonly history = new ReactiveVar<History>(
    { isOpen: false, isLoading: false, sessions: [] },
    Object.is,
    "agentHistory",
  );
  readonly images = new AddedImages();
  /** The spoken side of the conversation, from the first press on the microphone. */
  readonly voice = new ReactiveVar<ConversationVoice | undefined>(undefined, Object.is, "agentVoice");
  /** Of the attached notes, those that came by being selected. */
  private selectedZibIds: readonly string[] = [];
  /** A message waits for its images. */
  private isPreparing = false;
  /** The last request from elsewhere. */
  private asked: Promise<void> = Promise.resolve();
  /** What was sent last from the field. */
  private typed = "";
  /** Of several that the user has clicked, the last one counts. */
  private opening?: object;

  constructor() {
    this.conversation = new ReactiveVar(this.newConversation(), Object.is, "agentConversation");
    const draft = keptDraft("aiAgentComposer");
    const sessionId = sessionStorage.getItem(OPEN_SESSION);
    this.typed = sessionId ? "" : unansweredIn().get();
    this.input = new ReactiveVar(beforeRest(this.typed, draft.get()), Object.is, "agentInput");
    Tracker.autorun(() => this.rememberOpenSession(), "openAgentSession");
    Tracker.autorun(() => draft.set(this.input.get()), "keptAgentDraft");
    Tracker.autorun(() => this.keepUnanswered(), "keptUnansweredMessage");
    if (sessionId) {
      void this.openSession(sessionId).catch((error) => {
        // Without a connection it is there again after the next reload.
        if (isGone(error)) this.forgetOpenSession();
      });
    }
  }

  get selectedModel(): string {
    return selectedAgentModel.get();
  }

  setSelectedModel(modelId: string): void {
    if (this.isStreaming || modelId === this.selectedModel) return;
    selectedAgentModel.set(modelId);
    void recordUsage("AIAgentV2SelectedModel", { model: modelId });
  }

  get isStreaming(): boolean {
    return this.conversation.getNonReactive().current.isStreaming;
  }

  setInput(text: string): void {
    this.input.set(text);
  }

  /** The user writes the rest. */
  beginInput(text: string): void {
    this.setInput(text + this.input.getNonReactive());
    isFieldAwaited.set(true);
  }

  /** Sends what stands in the composer, or something that was not typed there. */
  async handleSubmit(given?: Submission): Promise<void> {
    const conversation = this.conversation.getNonReactive();
    if (this.isStreaming || this.isPreparing) return;
    const text = given ? given.text : this.input.getNonReactive();
    const quote = this.quotedSelection.getNonReactive();
    const attachedZibIds = this.attachedZibIds.getNonReactive();
    this.isPreparing = true;
    const images = await this.prepare(text).finally(() => {
      this.isPreparing = false;
    });
    // It stays in the field, and so does what somebody writes in another chat meanwhile.
    if (!images || this.conversation.getNonReactive() !== conversation) return;
    if (text.trim() === "" && images.length === 0) return;
    if (!given) this.typed = quote ? withQuote(quote, text) : text;
    const added = this.images.take(images);
    const written = this.input.getNonReactive();
    if (!given && written.startsWith(text)) this.setInput(written.slice(text.length).trimStart());
    if (this.quotedSelection.getNonReactive() === quote) this.quotedSelection.set(undefined);
    this.attachedZibIds.set(this.attachedZibIds.getNonReactive().filter((id) => !attachedZibIds.includes(id)));
    const voice = given || images.length > 0 ? undefined : this.voice.getNonReactive();
    if (await voice?.sendText(quote ? withQuote(quote, text) : text, attachedZibIds)) return;
    const wasTaken = await conversation.handleSubmit({
      ...{ quote, attachedZibIds, images: images.map(({ url }) => ({ url })) },
      ...{ ...given, text },
    });
    if (wasTaken) {
      releaseImages(added);
      return void speakAnswer(conversation);
    }
    if (!given) this.setInput(beforeRest(text, this.input.getNonReactive()));
    this.quotedSelection.set(this.quotedSelection.getNonReactive() ?? quote);
    this.attachedZibIds.set([...new Set([...attachedZibIds, ...this.attachedZibIds.getNonReactive()])]);
    this.images.putBack(added);
  }

  private async prepare(text: string) {
    if (text.trim() !== "" && !(await confirmSupportReviewNoticeIfNeeded())) return undefined;
    return this.images.waitForUploads();
  }

  /** From elsewhere in the application. It waits for the answer that is coming, and leaves the field as it is. */
  ask(submission: Submission): Promise<void> {
    const conversation = this.conversation.getNonReactive();
    const asked = this.asked.then(async () => {
      await untilAnswered(conversation);
      // A new chat is about something else.
      if (this.conversation.getNonReactive() !== conversation) return;
      if (!(await confirmSupportReviewNoticeIfNeeded())) return;
      if (await conversation.handleSubmit(submission)) void speakAnswer(conversation);
    });
    // Whoever asked hears of it, not the next question.
    this.asked = asked.catch(() => {});
    return asked;
  }

  /** Notes that the next message is about. */
  attach(zibIds: readonly string[]): void {
    this.attachedZibIds.set([...new Set([...this.attachedZibIds.getNonReactive(), ...zibIds])]);
    isFieldAwaited.set(true);
  }

  /** Those that are selected now. They take the place of those that were, and what was added in another way stays. */
  attachSelected(zibIds: readonly string[]): void {
    const others = this.attachedZibIds.getNonReactive().filter((id) => !this.selectedZibIds.includes(id));
    this.selectedZibIds = zibIds.filter((id) => !others.includes(id));
    this.attachedZibIds.set([...others, ...this.selectedZibIds]);
  }

  async toggleVoice(): Promise<void> {
    const voice = this.voice.getNonReactive();
    if (voice?.isActive) return voice.toggleMicrophone();
    const { ConversationVoice } = await import("../voice/conversation_voice.ts");
    // Also one that another press has begun meanwhile.
    this.finishLiveVoice();
    const started = new ConversationVoice(this.conversation.getNonReactive());
    this.voice.set(started);
    await started.start();
  }

  /** The chat has left the screen, and with it all that shows that somebody listens. What was said is still answered. */
  stopListeningIfHidden(): void {
    const voice = this.voice.getNonReactive();
    if (voice?.isActive && !voice.state.getNonReactive().isFinishing && !isAIAgentPageVisible())
      voice.toggleMicrophone();
  }

  private finishLiveVoice(): void {
    this.voice.getNonReactive()?.dispose();
    this.voice.set(undefined);
  }

  startNewChat(): void {
    this.opening = undefined;
    this.finishLiveVoice();
    this.conversation.getNonReactive().stopStreaming();
    this.conversation.set(this.newConversation());
    // A question that is being written goes along, and so does what it is about.
    if (this.input.getNonReactive().trim() === "") {
      this.images.clear();
      this.quotedSelection.set(undefined);
      this.attachedZibIds.set([]);
    }
    this.forgetOpenSession();
    this.closeHistoryPanel();
  }

  async toggleHistoryPanel(): Promise<void> {
    if (this.history.getNonReactive().isOpen) return this.closeHistoryPanel();
    this.changeHistory({ isOpen: true });
    await this.refreshHistorySessions();
  }

  closeHistoryPanel(): void {
    this.changeHistory({ isOpen: false });
    isFieldAwaited.set(true);
  }

  async refreshHistorySessions(): Promise<void> {
    const startedAt = performance.now();
    this.changeHistory({ isLoading: true, errorText: undefined });
    try {
      const reply = await post("list_sessions", { limit: MOST_SESSIONS });
      const sessions = Array.isArray(reply?.sessions) ? reply.sessions.filter(isSummary) : [];
      this.changeHistory({ sessions });
    } catch (error) {
      failureOf("history-list", error, startedAt);
      this.changeHistory({ errorText: translate("Failed to load chat history.") });
    } finally {
      this.changeHistory({ isLoading: false });
    }
  }

  async openSessionFromHistory(sessionId: string): Promise<void> {
    if (this.isRefusedWhileStreaming()) return;
    const startedAt = performance.now();
    try {
      if (await this.openSession(sessionId)) this.closeHistoryPanel();
    } catch (error) {
      failureOf("history-open", error, startedAt);
      toast.error(translate("Failed to open chat history session."));
    }
  }

  async deleteSessionFromHistory(sessionId: string): Promise<void> {
    const isShown = () => this.conversation.getNonReactive().current.sessionId === sessionId;
    if (isShown() && this.isRefusedWhileStreaming()) return;
    try {
      await post("delete_session", { sessionId });
    } catch (error) {
      if (!isGone(error)) {
        toast.error(translate("Failed to delete chat."));
        return;
      }
    }
    await forgetCards(sessionId);
    const { sessions, isOpen } = this.history.getNonReactive();
    if (isShown()) this.startNewChat();
    this.changeHistory({ isOpen, sessions: sessions.filter((session) => session.sessionId !== sessionId) });
  }

  private isRefusedWhileStreaming(): boolean {
    if (this.isStreaming) toast.error(translate("Please wait for the current response to finish."));
    return this.isStreaming;
  }

  /** Answers whether it is on screen: meanwhile the user may have chosen another one, or a new chat. */
  private async openSession(sessionId: string): Promise<boolean> {
    const opening = {};
    this.opening = opening;
    const shown = this.conversation.getNonReactive();
    const conversation = await AgentConversation.load(sessionId, () => this.selectedModel);
    if (this.opening !== opening || this.conversation.getNonReactive() !== shown || this.isStreaming) return false;
    this.finishLiveVoice();
    const unanswered = unansweredIn(sessionId).get();
    this.conversation.set(conversation);
    // It may have reached the server.
    if (unanswered !== lastMessage(conversation.current.events))
      this.setInput(beforeRest(unanswered, this.input.getNonReactive()));
    return true;
  }

  private newConversation(): AgentConversation {
    return new AgentConversation(() => this.selectedModel);
  }

  private rememberOpenSession(): void {
    const { sessionId } = this.conversation.get().state.get();
    if (sessionId) sessionStorage.setItem(OPEN_SESSION, sessionId);
  }

  /** One that may not have reached the server would be lost with the page. What a press has asked is asked again by another one. */
  private keepUnanswered(): void {
    const { canRetry, events, isStreaming, sessionId } = this.conversation.get().state.get();
    const isOnItsWay = isStreaming && events.at(-1)?.type === "user";
    const message = ((canRetry || isOnItsWay) && lastMessage(events)) || "";
    unansweredIn(sessionId).set(message === this.typed ? message : "");
    // Its chat had no name yet when it was sent.
    if (sessionId && unansweredIn().get() === this.typed) unansweredIn().set("");
  }

  private forgetOpenSession(): void {
    sessionStorage.removeItem(OPEN_SESSION);
  }

  private changeHistory(changes: Partial<History>): void {
    this.history.set({ ...this.history.getNonReactive(), ...changes });
  }
}

const untilAnswered = (conversation: AgentConversation): Promise<void> =>
  new Promise((resolve) => {
    Tracker.autorun((computation) => {
      if (conversation.state.get().isStreaming) return;
      computation.stop();
      resolve();
    }, "untilAnswered");
  });

/** Where the user has switched the voice on. */
async function speakAnswer(conversation: AgentConversation): Promise<void> {
  const { events, errorText } = conversation.current;
  const answer = events.at(-1);
  if (!voiceOutputEnabled.get() || errorText || answer?.type !== "assistant" || !(await readingAloud().canRead()))
    return;
  const { spokenTextOf } = await import("#client/ui/markdown/spoken_text.tsx");
  const text = spokenTextOf(await readableText(conversation, answer.text));
  readingAloud().read({
    key: answer.id,
    label: translate("AI Tutor"),
    texts: [text],
    // It comes from the server.
    about: "no note",
    isTutor: true,
    needsSpeechSource: true,
  });
}

const lastMessage = (events: readonly AIAgentEvent[]) => events.findLast((event) => event.type === "user")?.displayText;

let controller: AIAgentController | undefined;

/** The sidebar and the full screen show the same chat. */
export function getAIAgentControllerSingleton(): AIAgentController {
  controller ??= new AIAgentController();
  return controller;
}

const post = (route: string, data: object) => callServerApi(`/ai_agent/${route}`, { method: "POST", data });

const isSummary = (session: unknown): session is AIAgentSessionSummary => {
  const { sessionId, title } = (session ?? {}) as Partial<AIAgentSessionSummary>;
  return typeof sessionId === "string" && typeof title === "string";
};
