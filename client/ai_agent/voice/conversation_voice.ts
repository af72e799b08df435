/*
 * Joins a live voice session to a written conversation. The session reports states, transcripts
 * and tool calls through callbacks; these update one reactive state for the views and write the
 * words into the conversation as they arrive. The words of the current turn are also gathered in
 * fields, and are stored as one turn when it completes, goes unanswered, gives way to a new one or
 * the session ends. What is on screen is captured at the start and again when the student begins
 * to speak. The owner must call dispose, which stops both the session and the volume tracking.
 */
import { getStandardAiErrorMessage, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { lessonIn } from "../contexts/lesson_state.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { appendLocalPlainTextTurn, runLiveToolCall } from "../controller/local_actions.ts";
import { tutorVoice } from "../needs.ts";
import { formatLiveVoiceContext, LessonLanguages } from "./lesson_voice.ts";
import {
  type VoiceAgentCallbacks,
  VoiceAgentSession,
  type VoiceContext,
  type VoiceState,
} from "./voice_agent_session.ts";

interface ConversationVoiceState {
  state: VoiceState;
  errorText?: string;
  /** The microphone is off, and what was said is still answered. */
  isFinishing: boolean;
  /** What the student is saying. */
  caption: string;
}

/** Where the student's words mean more than a question to the tutor. */
export interface SpokenPlace
  extends Partial<Pick<VoiceAgentCallbacks, "onState" | "onInputTranscript" | "onInputSpeaking" | "routeTurn">> {
  /** Over what the conversation tells of the screen. */
  context?(): Partial<VoiceContext>;
}

/** A chat that is spoken. What both say stands in the conversation as what was typed does, and is kept with it. */
export class ConversationVoice {
  /**
   * Replaced as a whole by change and never altered in place: Object.is compares identity, so an
   * altered object would pass for the same one.
   */
  readonly state = new ReactiveVar<ConversationVoiceState>(
    { state: "idle", caption: "", isFinishing: false },
    Object.is,
    "tutorVoice",
  );
  readonly session: VoiceAgentSession;
  private readonly languages = new LessonLanguages();
  /**
   * The assistant message that is being written. It is undefined between replies, so that the next
   * piece of text begins a new message.
   */
  private messageId?: string;
  private userMessage = "";
  private assistantMessage = "";
  private readonly volume: ReturnType<typeof Tracker.autorun>;

  constructor(
    private readonly conversation: AgentConversation,
    private readonly place: SpokenPlace = {},
  ) {
    this.session = new VoiceAgentSession({
      onState: (state, message, error) => {
        // An end or a failure can come in the middle of a reply, and what was said up to then is
        // stored too.
        if (state === "idle" || state === "error") this.keepTurn();
        // errorText is written at each state change, so an old error goes away when a new state
        // brings none. The caption is cleared in every state but speaking.
        this.change({
          state,
          errorText: textOfFailure(error) ?? message,
          ...(state !== "speaking" && { caption: "" }),
        });
        // The place hears of it last, when the state here is already up to date.
        place.onState?.(state, message, error);
      },
      onTranscript: (role, text) => this.write(role, text),
      onInputTranscript: (words) => {
        this.change({ caption: words.final ? "" : words.text });
        place.onInputTranscript?.(words);
      },
      onInputSpeaking: (isSpeaking) => {
        // Not awaited, so the place learns at once that the student speaks.
        if (isSpeaking) void this.lookAgain();
        place.onInputSpeaking?.(isSpeaking);
      },
      routeTurn: place.routeTurn,
      onTurnComplete: () => this.keepTurn(),
      onTurnUnanswered: () => this.keepTurn(),
      onToolCall: (call, signal) => runLiveToolCall(conversation, call, signal),
      // Read when the session asks for it, so a speed changed in the meantime counts from the next
      // request.
      requestFields: () => ({ ...conversation.withRequestState({}), speakingRate: tutorVoice().rate() }),
      languageIso: () => this.languages.getLiveVoiceLanguageIso(this.lesson),
    });
    // Runs at once and again when the volume changes, so the session must exist before this line.
    this.volume = Tracker.autorun(() => this.session.setOutputVolume(tutorVoice().volume()), "volumeOfTutor");
  }

  /**
   * The primary context comes first, then the others. Without a snapshot the list is just [null].
   */
  private get lesson() {
    const { primary_context: primary = null, additional_contexts: others = [] } = this.conversation.snapshot ?? {};
    return lessonIn([primary, ...others]);
  }

  /**
   * Connecting, listening and speaking all count as active. The read is reactive, so a view that
   * asks is updated.
   */
  get isActive(): boolean {
    const { state } = this.state.get();
    return state !== "idle" && state !== "error";
  }

  async start(): Promise<void> {
    if (!enableAIFeatures(AiFeature.AiTutor)) {
      this.change({ state: "error", errorText: translate("AI features are disabled.") });
      return;
    }
    this.change({ isFinishing: false });
    // The session gets the promise, not the finished context, so it is called without waiting for
    // the screen to be captured.
    await this.session.start(this.look());
  }

  private async look(): Promise<VoiceContext> {
    const snapshot = await this.conversation.captureTutorContext({ voice: true });
    // The place is spread last, so its fields win over those of the conversation.
    return { ...formatLiveVoiceContext(this.conversation, snapshot), ...this.place.context?.() };
  }

  /** While the student speaks, so that the answer is about what they see now. */
  private async lookAgain(): Promise<void> {
    try {
      this.session.refreshContext(await this.look());
    } catch (error) {
      // Nobody awaits this method, so a failure is caught here and the session keeps the context
      // it had.
      console.warn("The tutor goes by what was on screen before", error);
    }
  }

  /** Typed in place of spoken, with the notes that it is about. Answers whether it was taken. */
  async sendText(text: string, attachedZibIds: readonly string[]): Promise<boolean> {
    // A new capture is made only when notes are attached and the session is ready. Otherwise the
    // text goes alone, and the session decides whether to take it.
    if (attachedZibIds.length === 0 || !this.session.ready) return this.session.sendText(text);
    const seen = await this.conversation.captureTutorContext({ attachedZibIds, voice: true });
    return this.session.sendText(text, formatLiveVoiceContext(this.conversation, seen).context);
  }

  /** What is said is still heard out. Another press before that is done, and the tutor listens again. */
  toggleMicrophone(): void {
    // Finishing does not change the session's state, so isActive stays true while the last words
    // are answered.
    const isFinishing = !this.state.getNonReactive().isFinishing;
    this.change({ isFinishing });
    if (isFinishing) this.session.stopListening();
    else void this.session.resumeListening();
  }

  dispose(): void {
    this.session.stop();
    this.volume.stop();
  }

  private change(changes: Partial<ConversationVoiceState>): void {
    this.state.set({ ...this.state.getNonReactive(), ...changes });
  }

  private write(role: "user" | "model", text: string): void {
    // Text of the user replaces, text of the model adds up. After user "a", model "b" and "c", a
    // user "d" first stores the turn "a" with "bc", then begins its own.
    if (role === "user") {
      this.keepTurn();
      this.userMessage = text;
      this.conversation.appendMessageChunk("user", undefined, text);
    } else {
      this.assistantMessage += text;
      // The first piece passes undefined and gets an id back; later pieces pass that id and join
      // the same message.
      this.messageId = this.conversation.appendMessageChunk("assistant", this.messageId, text);
    }
  }

  private keepTurn(): void {
    // Copied and cleared before storing, so a second call, such as idle right after a completed
    // turn, finds both texts empty and stores nothing twice. One side alone is enough for a turn
    // to be kept.
    const turn = { userMessage: this.userMessage, assistantMessage: this.assistantMessage };
    this.userMessage = this.assistantMessage = "";
    this.messageId = undefined;
    if (!turn.userMessage && !turn.assistantMessage) return;
    void appendLocalPlainTextTurn(this.conversation, turn, { voice: true, isShown: true });
  }
}

/** Nothing for what the session says in words of its own. */
function textOfFailure(error: unknown): string | undefined {
  // Browsers report a refused or missing microphone as a DOMException. Any other error that is not
  // a DomainError gives undefined, and the caller then falls back to the session's message.
  if (error instanceof DOMException)
    return translate("The microphone cannot be used. Allow it in the settings of your system.");
  return error instanceof DomainError ? getStandardAiErrorMessage(toAiCallError(error)) : undefined;
}
