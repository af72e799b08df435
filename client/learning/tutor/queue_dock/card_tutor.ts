/*
 * Runs the tutor for one card of the queue. Text gets into input by typing or by voice and goes on
 * from there to the card, to a grade or to the conversation. Before the answer is revealed, submit
 * has an AI tell answers from questions; afterwards speech goes through classifySpokenAnswer,
 * which also knows grades. Once the AI has decided, card and text are checked again, because the
 * student or the queue may have moved on meanwhile. After dispose the tutor can't be used again.
 */
import {
  getQueueTutorCard,
  type PublishedCard,
  type SpokenGrade,
  setQueueTutorVoiceOn,
} from "#client/ai/queue_tutor/queue_tutor.ts";
import { buildQueueTutorMessageContext, routeQueueReply } from "#client/ai/queue_tutor/tutor_message.ts";
import { selectedAgentModel } from "#client/ai_agent/controller/agent_controller.ts";
import { AgentConversation } from "#client/ai_agent/controller/agent_conversation.ts";
import { ConversationVoice } from "#client/ai_agent/voice/conversation_voice.ts";
import {
  buildGradingPayload,
  classifyBackOfCardSpeech,
  decideQueueAnswerOrQuestion,
} from "#client/ai_calls/grading/grading.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { runSpeechRateCommand } from "../voice/speech_rate_command.ts";
import { TranscriptRouting } from "../voice/transcript_routing.ts";
import { TutorLines } from "../voice/tutor_lines.ts";
import { SpokenAnswerCountdown } from "./spoken_answer_countdown.ts";
import { SpokenGrading } from "./spoken_grading.ts";

export const queueVoiceAutoAdvance = createSetting<boolean>({
  key: "queueVoiceAutoAdvance",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/**
 * Typed as plain strings so that includes takes any intent, while satisfies still checks each word
 * against SpokenGrade.
 */
const grades: readonly string[] = ["forgot", "hard", "good", "easy"] satisfies SpokenGrade[];

/**
 * The tutor of one card. What the student writes or says is an answer, a grade or a question: the first two go to the card, the last to a
 * conversation that knows the card.
 */
export class CardTutor {
  readonly conversation: AgentConversation;
  readonly input = new ReactiveVar<string>("", Object.is, "queueTutorInput");
  /** Somebody finds out what was meant. */
  readonly isDeciding = new ReactiveVar<boolean>(false, Object.is, "queueTutorDeciding");
  readonly notice = new ReactiveVar<string | undefined>(undefined, Object.is, "queueTutorNotice");
  readonly voice = new ReactiveVar<ConversationVoice | undefined>(undefined, Object.is, "queueTutorConversationVoice");
  /**
   * Handed over as a function, because the voice comes and goes after construction.
   */
  readonly countdown = new SpokenAnswerCountdown(() => this.isListening);
  private readonly lines = new TutorLines();
  private readonly grading: SpokenGrading;
  private readonly routing: TranscriptRouting;
  /**
   * The spoken help is given at most once per tutor.
   */
  private hasGivenHelp = false;
  private isOver = false;

  /** `goOn` is what the queue does for whoever only wants to see the next thing. */
  constructor(
    private readonly cardId: string,
    goOn: () => void,
  ) {
    this.conversation = new AgentConversation(() => selectedAgentModel.get(), {
      // The card goes along with each message, as it is then.
      captureContext: async () => ({ primary_context: null, additional_contexts: [] }),
      requestState: { fastTutor: true },
    });
    this.grading = new SpokenGrading({
      card: () => this.card,
      say: (text) => this.say(text),
      goOn,
      clearInput: () => this.input.set(""),
      advancesByItself: () => queueVoiceAutoAdvance.getNonReactive(),
    });
    // Both are functions, so that the routing gets the field's text and the tutor's own speech as
    // they are when it asks.
    this.routing = new TranscriptRouting({
      dictation: () => ({
        value: this.input.getNonReactive(),
        change: (text, { final }) => this.hear(text, final),
      }),
      ownSpeech: () => ({ text: this.lines.spokenText, stop: () => this.lines.stop() }),
    });
  }

  /** Nothing once the queue shows another one. */
  private get card(): PublishedCard | undefined {
    // Read without tracking, so that a computation that happens to call this doesn't rerun with
    // each card. The id is compared on each read, which is why methods read card again after a
    // wait.
    const card = Tracker.nonreactive(getQueueTutorCard);
    return card?.cardId === this.cardId && !this.isOver ? card : undefined;
  }

  private get isListening(): boolean {
    return Tracker.nonreactive(() => this.voice.get()?.isActive === true);
  }

  dispose(): void {
    // This has to come first: a state that the voice reports while it is disposed of must not
    // switch off the queue's voice, which is to go on with the next card.
    this.isOver = true;
    this.grading.cancel();
    this.countdown.reset();
    this.lines.stop();
    this.conversation.stopStreaming();
    this.voice.getNonReactive()?.dispose();
  }

  // Written

  setInput(text: string): void {
    this.input.set(text);
    this.countdown.reset();
  }

  /** Before the answer is shown it may be one. */
  async submit(): Promise<void> {
    const text = this.input.getNonReactive().trim();
    const { card } = this;
    // While one decision is running, another submit is ignored and the text stays in the field.
    if (!card || text === "" || this.isDeciding.getNonReactive()) return;
    this.countdown.reset();
    // The AI is asked only while the answer is hidden and the card can be compared; otherwise the
    // text is a message to the tutor.
    const isAnswer = !card.revealed && card.isComparable && (await this.isAnswer(card, text));
    // If the field was edited or the card has gone during the decision, that decision is about
    // something else. The field is left alone.
    if (this.input.getNonReactive().trim() !== text || !this.card) return;
    // The card is read anew here: if the answer was revealed during the wait, the text can no
    // longer be graded and goes to the conversation.
    if (!isAnswer || this.card.revealed) return this.ask(text);
    this.input.set("");
    // One entry for each line: "a" and "b" on two lines arrive as two answers.
    card.submit(text.split("\n"));
    void recordUsage("QueueTutorAnswerGraded");
  }

  private async isAnswer(card: PublishedCard, text: string): Promise<boolean> {
    this.isDeciding.set(true);
    try {
      const { payload } = await buildGradingPayload({
        correctAnswer: card.answer,
        studentAnswer: text,
        hint: card.hint,
        questionText: [card.question],
        knowledgeBaseId: card.zib.owner,
        contextZib: card.zib,
      });
      const reply = await decideQueueAnswerOrQuestion(
        { ...payload, spoken: this.isListening },
        { contextZib: card.zib },
      );
      // Whoever doesn't know gets help, and whoever speaks of something else is not graded for it.
      const { questionProbability, gaveUpProbability, wantsHintProbability, offCardProbability = 0 } = reply;
      // The strongest sign decides: 0.1, 0.8 and 0.2 with no offCardProbability give 0.8, and
      // routeQueueReply makes the route of that.
      const probability = Math.max(questionProbability, gaveUpProbability, wantsHintProbability, offCardProbability);
      return routeQueueReply(probability) === "grade";
    } catch {
      // Without an AI that tells, the texts are compared.
      return !text.endsWith("?");
    } finally {
      // Runs after success and failure alike; if it stayed true, submit would refuse whatever
      // comes next.
      this.isDeciding.set(false);
    }
  }

  async ask(text: string): Promise<void> {
    const { card } = this;
    if (!card) return;
    // A new message ends the grading under way and whatever the tutor is saying.
    this.grading.cancel();
    this.lines.stop();
    const modelContext = buildQueueTutorMessageContext(card);
    this.input.set("");
    void recordUsage("InteractiveLearnTutorMessageSent");
    // A voice session that takes the text answers it itself. Without a voice, or when it doesn't
    // take the text, the message goes the written way.
    if (this.voice.getNonReactive()?.session.sendText(text, modelContext)) return;
    const wasTaken = await this.conversation.handleSubmit({ text, modelContext });
    // A message that was not taken returns to the field, unless the student has written something
    // new there.
    if (!wasTaken && this.input.getNonReactive() === "") this.input.set(text);
  }

  // Spoken

  async startVoice(): Promise<void> {
    if (this.isListening || this.isOver) return;
    // A voice that is no longer active may still be there; it is let go before another takes its
    // place.
    this.voice.getNonReactive()?.dispose();
    const voice = new ConversationVoice(this.conversation, {
      onState: (state, _, error) => {
        if (state === "connecting") this.routing.begin();
        if (state === "idle") this.routing.end();
        if (state === "error") reportErrorToSentry("Live tutor voice failed", { extra: { error: String(error) } });
        // It goes on with the next card.
        if (!this.isOver) setQueueTutorVoiceOn(state !== "idle" && state !== "error");
      },
      onInputTranscript: (words) => this.routing.routeVoiceInputTranscript(words),
      routeTurn: async ({ text }) => runSpeechRateCommand(text),
      onInputSpeaking: (isSpeaking) => isSpeaking && this.countdown.hide(),
      // What is said stands in the field first: it may be an answer.
      context: () => ({ deferTranscriptResponse: true }),
    });
    // Set before the start, so that isListening and the views can follow this voice while it
    // connects.
    this.voice.set(voice);
    await voice.start();
    // The start takes time and may fail, so all is checked again before the question is read out.
    if (this.isListening && this.card && !this.card.revealed) await this.say(this.card.question);
  }

  stopVoice(): void {
    this.lines.stop();
    this.voice.getNonReactive()?.session.stop();
  }

  /** The answer has come on screen. */
  readAnswer(): void {
    if (this.isListening) void this.grading.readAnswerAndSuggestGrade();
  }

  /** The side that is shown. */
  readCard(): void {
    const { card } = this;
    if (card) void this.say(card.revealed ? card.answer : card.question);
  }

  /**
   * Answers whether the text was heard. Silence sets the notice; any other outcome clears it,
   * whoever had set it.
   */
  private async say(text: string): Promise<boolean> {
    if (text.trim() === "") return false;
    const how = await this.lines.say(text);
    this.notice.set(how === "silent" ? translate("The tutor's voice can't be heard now.") : undefined);
    return how === "heard";
  }

  /**
   * Unfinished words only show in the field. Finished ones are classified at once when the answer
   * is revealed; before that they are submitted after a quiet moment, since the student may still
   * add to them.
   */
  private hear(text: string, final: boolean): void {
    this.input.set(text);
    if (!final || text.trim() === "") return;
    if (this.card?.revealed) void this.classifySpokenAnswer(text.trim(), false);
    else this.countdown.checkAfterQuiet(() => void this.submit());
  }

  /**
   * Speech that is neither "next" nor a grade is classified a second time after a quiet moment,
   * with isLastTry set. Only then does a question go to the conversation, and anything else gets
   * the spoken help.
   */
  private async classifySpokenAnswer(speech: string, isLastTry: boolean): Promise<void> {
    const { card } = this;
    // New words in the field make the classification of the old ones void.
    const isStillThere = () => this.card !== undefined && this.input.getNonReactive().trim() === speech;
    if (!card || this.isDeciding.getNonReactive()) {
      // Another decision is running. This looks again every 300 ms for as long as the same speech
      // stands in the field, and isLastTry is carried along.
      if (card) setTimeout(() => isStillThere() && void this.classifySpokenAnswer(speech, isLastTry), 300);
      return;
    }
    this.isDeciding.set(true);
    let intent: string;
    try {
      const { question, answer: referenceAnswer, zib: contextZib } = card;
      intent = await classifyBackOfCardSpeech({ question, referenceAnswer, speech }, { contextZib });
    } catch (error) {
      reportErrorToSentry("Spoken answer intent failed", { extra: { error: String(error) } });
      this.notice.set(translate("What you said could not be understood. Please try again."));
      return;
    } finally {
      this.isDeciding.set(false);
    }
    if (!isStillThere()) return;
    // "next" accepts the suggested grade rather than naming one.
    if (intent === "next") return this.grading.rateCardBySpeech("suggested");
    if (grades.includes(intent)) return this.grading.rateCardBySpeech(intent as SpokenGrade);
    // They may go on speaking.
    if (!isLastTry)
      this.countdown.checkAfterQuiet(() => isStillThere() && void this.classifySpokenAnswer(speech, true));
    else if (intent === "question") await this.ask(speech);
    else await this.giveHelp(card);
  }

  private async giveHelp(card: PublishedCard): Promise<void> {
    // The field is emptied even when the help has been given before, so the speech that wasn't
    // understood doesn't stay.
    this.input.set("");
    if (this.hasGivenHelp) return;
    this.hasGivenHelp = true;
    await this.say(
      card.forgotScreen
        ? translate('Say "next" to go on.')
        : translate('Say forgot, hard, good or easy, or "next" to go on.'),
    );
  }
}
