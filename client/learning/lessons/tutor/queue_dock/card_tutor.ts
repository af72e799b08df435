/*
 * Takes what is typed or said about one queue card and turns it into an answer, a grade or a
 * question. Before the answer is shown, submit decides between answering the card and asking the
 * conversation; afterwards, speech is classified as a grade, a wish to go on, a question or
 * something unclear. Both ways share the conversation's input, which doubles as a check: after
 * each wait, text that has changed means the decision is stale and is dropped. The card is looked
 * up anew at each step, so nothing reaches a card the queue has left. Call dispose when done with
 * the card.
 */
import { getQueueTutorCard, noteQueueTutorListening, type PublishedCard } from "#client/ai/queue_tutor/queue_tutor.ts";
import { buildQueueTutorMessageContext, routeQueueReply } from "#client/ai/queue_tutor/tutor_message.ts";
import { beforeRest } from "#client/ai_agent/controller/agent_conversation.ts";
import { privateNotesRefusal } from "#client/ai_calls/calls/may_use_ai.ts";
import {
  buildGradingPayload,
  classifyBackOfCardSpeech,
  decideQueueAnswerOrQuestion,
} from "#client/ai_calls/grading/grading.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { grades } from "#client/records/grades.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { TutorConversation } from "../conversation/tutor_conversation.ts";
import { SpokenAnswerCountdown } from "./spoken_answer_countdown.ts";
import { SpokenGrading } from "./spoken_grading.ts";
import { gradingOf } from "./told_grading.ts";

export const queueVoiceAutoAdvance = createSetting<boolean>({
  key: "queueVoiceAutoAdvance",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/**
 * The tutor of one card. What the student writes or says is an answer, a grade or a question: the first two go to the card, the last to a
 * conversation that knows the card.
 */
export class CardTutor {
  readonly conversation: TutorConversation;
  /** Somebody finds out what was meant. */
  readonly isDeciding = new ReactiveVar<boolean>(false, Object.is, "queueTutorDeciding");
  /** To its end. */
  readonly wasQuestionRead = new ReactiveVar<boolean>(false, Object.is, "queueTutorQuestionRead");
  /**
   * Field initialisers run before the constructor's body, so the conversation does not exist yet.
   * The function reads it later, when the countdown asks.
   */
  readonly countdown = new SpokenAnswerCountdown(() => this.conversation.isListening);
  private readonly grading: SpokenGrading;
  /**
   * Spoken help is given once per card.
   */
  private hasGivenHelp = false;
  private isOver = false;

  constructor(private readonly cardId: string) {
    this.conversation = new TutorConversation({
      id: `queue-tutor:${cardId}`,
      // The card goes along with each message, as it is then.
      captureContext: async () => ({ primary_context: null, additional_contexts: [] }),
      requestState: { fastTutor: true },
      spokenWords: {
        dictation: () => ({
          value: this.input.getNonReactive(),
          // Interim words arrive here too, with final false.
          change: (text, { final }) => this.hear(text, final),
        }),
      },
      onInputSpeaking: (isSpeaking) => isSpeaking && this.countdown.hide(),
      // It goes on with the next card.
      onListening: noteQueueTutorListening,
    });
    // Everything is passed as a function, so the grading sees the card and the setting as they are
    // when it acts.
    this.grading = new SpokenGrading({
      card: () => this.card,
      say: (text) => this.say(text),
      goOn: () => this.card?.goOn(),
      clearInput: () => this.input.set(""),
      advancesByItself: () => queueVoiceAutoAdvance.getNonReactive(),
    });
  }

  private get input(): ReactiveVar<string> {
    return this.conversation.input;
  }

  /** Nothing once the queue shows another one. */
  private get card(): PublishedCard | undefined {
    // Read without tracking, so that a reactive caller does not come to depend on the queue's card
    // through this getter.
    const card = Tracker.nonreactive(getQueueTutorCard);
    return card?.cardId === this.cardId && !this.isOver ? card : undefined;
  }

  dispose(): void {
    // Set first: from here on card is undefined, and steps still waiting for a reply stop at their
    // next check.
    this.isOver = true;
    this.grading.cancel();
    this.countdown.reset();
    this.conversation.dispose();
  }

  // Written

  /** Whoever writes is not done with this card, also when it was to go by itself once its answer is read. */
  stay(): void {
    this.countdown.reset();
    this.grading.cancel();
  }

  /** Before the answer is shown it may be one. */
  async submit(): Promise<void> {
    const text = this.input.getNonReactive().trim();
    const { card } = this;
    if (!card || text === "" || this.isDeciding.getNonReactive()) return;
    this.countdown.reset();
    // Once the answer is shown, or where the card can't be compared, the text is a question
    // without asking the model.
    const isAnswer = !card.revealed && card.isComparable && (await this.isAnswer(card, text));
    // Deciding may have taken a while. If the text was changed or the card is gone, the old
    // decision no longer applies and the input is left alone.
    if (this.input.getNonReactive().trim() !== text || !this.card) return;
    // The answer may have been revealed in the meantime, and then the text can no longer count as
    // one.
    if (!isAnswer || this.card.revealed) return this.ask(text);
    this.input.set("");
    // One entry per line: "red" and "blue" on two lines become two entries.
    card.submit(text.split("\n"));
    void recordUsage("QueueTutorAnswerGraded");
  }

  private async isAnswer(card: PublishedCard, text: string): Promise<boolean> {
    // What is private is compared here.
    if (!card.isAnswerShared) return !text.endsWith("?");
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
        { ...payload, spoken: this.conversation.isListening },
        { contextZib: card.zib },
      );
      // Whoever doesn't know gets help, and whoever speaks of something else is not graded for it.
      const { questionProbability, gaveUpProbability, wantsHintProbability, offCardProbability = 0 } = reply;
      // The strongest sign against an answer decides. With 0.1, 0.7, 0.2 and no
      // offCardProbability, 0.7 is what gets routed.
      const probability = Math.max(questionProbability, gaveUpProbability, wantsHintProbability, offCardProbability);
      return routeQueueReply(probability) === "grade";
    } catch {
      // Without an AI that tells, the texts are compared.
      return !text.endsWith("?");
    } finally {
      this.isDeciding.set(false);
    }
  }

  async ask(text: string): Promise<void> {
    const { card } = this;
    if (!card) return;
    // A running reading or grade suggestion must not go on over the question.
    this.grading.cancel();
    this.input.set("");
    const modelContext = buildQueueTutorMessageContext(card, card.result && gradingOf(card.result));
    const wasTaken = await this.conversation.ask({ text, modelContext });
    // A message that was not taken goes back into the input, together with what was typed since.
    if (!wasTaken) this.input.set(beforeRest(text, this.input.getNonReactive()));
  }

  // Spoken

  async startVoice(): Promise<void> {
    const { conversation } = this;
    if (conversation.isListening || this.isOver) return;
    // Compared with false, so that a missing card does not count as a private one.
    if (this.card?.isAnswerShared === false) {
      conversation.notice.set(privateNotesRefusal());
      return;
    }
    await conversation.startVoice();
    // Starting can fail, and the card may have been turned or replaced meanwhile, so all three are
    // checked again before reading aloud.
    if (conversation.isListening && this.card && !this.card.revealed) await this.readQuestion(this.card);
  }

  /** The answer has come on screen. */
  readAnswer(): void {
    if (this.conversation.isListening) void this.grading.readAnswerAndSuggestGrade();
  }

  /** The side that is shown. */
  readCard(): void {
    const { card } = this;
    if (card) void (card.revealed ? this.say(card.answer) : this.readQuestion(card));
  }

  private async readQuestion({ question }: PublishedCard): Promise<void> {
    // A reading that was broken off or silent does not count as read.
    if (await this.say(question)) this.wasQuestionRead.set(true);
  }

  private async say(text: string): Promise<boolean> {
    if (text.trim() === "") return false;
    const how = await this.conversation.say(text);
    // The notice is also cleared here, as soon as speaking works again.
    this.conversation.notice.set(how === "silent" ? translate("The tutor's voice can't be heard now.") : undefined);
    return how === "heard";
  }

  private hear(text: string, final: boolean): void {
    this.input.set(text);
    // Interim words are shown but not acted upon. With the answer on screen, final words are
    // classified at once; before that, the countdown waits for quiet, and submit then takes the
    // whole input.
    if (!final || text.trim() === "") return;
    if (this.card?.revealed) void this.classifySpokenAnswer(text.trim(), false);
    else this.countdown.checkAfterQuiet(() => void this.submit());
  }

  /**
   * Runs up to twice for the same words. If the first try finds neither a grade nor "next", it
   * waits for quiet and tries again, and just the last try leads to a question or to help.
   */
  private async classifySpokenAnswer(speech: string, isLastTry: boolean): Promise<void> {
    const { card } = this;
    const isStillThere = () => this.card !== undefined && this.input.getNonReactive().trim() === speech;
    if (!card || this.isDeciding.getNonReactive()) {
      // Another decision is still running, so the words are tried again after 300 ms instead of
      // being lost, provided they still stand in the input.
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
      this.conversation.notice.set(translate("What you said could not be understood. Please try again."));
      return;
    } finally {
      this.isDeciding.set(false);
    }
    if (!isStillThere()) return;
    // "next" takes the suggested grade, while a grade word takes that grade itself.
    if (intent === "next") return this.grading.rateCardBySpeech("suggested");
    const grade = grades.find(({ word }) => word === intent);
    if (grade) return this.grading.rateCardBySpeech(grade.word);
    // They may go on speaking.
    if (!isLastTry)
      this.countdown.checkAfterQuiet(() => isStillThere() && void this.classifySpokenAnswer(speech, true));
    else if (intent === "question") await this.ask(speech);
    else await this.giveHelp(card);
  }

  private async giveHelp(card: PublishedCard): Promise<void> {
    // Unclear words are cleared every time, even when the help was already spoken.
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
