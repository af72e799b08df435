/*
 * Holds the conversation for a slide and sorts what is said: final words are classified, "next"
 * presses on, and the rest is held by the countdown and then sent as a question. The
 * classification is awaited, so its result counts only if the tutor is still in use and the input
 * still holds the same words.
 */
import { noteQueueTutorListening, type QueueTutorSlide } from "#client/ai/queue_tutor/queue_tutor.ts";
import { classifyBackOfCardSpeech } from "#client/ai_calls/grading/grading.ts";
import { TutorConversation } from "../conversation/tutor_conversation.ts";
import { SpokenAnswerCountdown } from "./spoken_answer_countdown.ts";

/** The tutor where practice shows no card. It answers questions, and who says "next" goes on. */
export class SlideTutor {
  readonly conversation: TutorConversation;
  /**
   * The arrow function matters: the conversation is assigned in the constructor, after this
   * initialiser has run.
   */
  readonly countdown = new SpokenAnswerCountdown(() => this.conversation.isListening);
  private isOver = false;

  /** `goOn` is what the first button of the slide does. */
  constructor(
    private readonly slide: () => QueueTutorSlide,
    private readonly goOn: () => void,
  ) {
    this.conversation = new TutorConversation({
      id: "queue-tutor:slide",
      // Calls slide() anew each time, so the context has the text that is on screen then.
      captureContext: async () => ({
        primary_context: { type: "practice", text: describe(this.slide()) },
        additional_contexts: [],
      }),
      requestState: { fastTutor: true },
      spokenWords: {
        dictation: () => ({
          value: this.conversation.input.getNonReactive(),
          change: (text, { final }) => this.hear(text, final),
        }),
      },
      // New speech stops the timer but keeps the held question, which Enter can still send.
      onInputSpeaking: (isSpeaking) => isSpeaking && this.countdown.hide(),
      onListening: noteQueueTutorListening,
    });
  }

  dispose(): void {
    this.isOver = true;
    this.countdown.reset();
    this.conversation.dispose();
  }

  stay(): void {
    this.countdown.reset();
  }

  async submit(): Promise<void> {
    this.countdown.reset();
    await this.conversation.send();
  }

  async startVoice(): Promise<void> {
    const { conversation } = this;
    if (conversation.isListening || this.isOver) return;
    await conversation.startVoice();
    // Starting may end without a microphone; then the slide is not read.
    if (conversation.isListening) await conversation.say(this.slide().text);
  }

  private hear(text: string, final: boolean): void {
    this.conversation.input.set(text);
    // Interim words only fill the input.
    if (final && text.trim() !== "") void this.take(text.trim());
  }

  private async take(speech: string): Promise<void> {
    const { text: question } = this.slide();
    // Where nobody can tell, it is a question.
    const said = { question, referenceAnswer: "", speech };
    const intent = await classifyBackOfCardSpeech(said, { contextZib: "no note" }).catch(() => "question");
    const { input } = this.conversation;
    // If "next" has become "next week" during the wait, this result is for older words and is
    // dropped.
    if (this.isOver || input.getNonReactive().trim() !== speech) return;
    if (intent !== "next") return this.countdown.checkAfterQuiet(() => void this.submit());
    // Cleared first, so the command does not stay behind as a draft.
    input.set("");
    this.goOn();
  }
}

const describe = ({ text }: QueueTutorSlide) =>
  `The student is practising flashcards in the review queue. In place of a card they see this now:\n${text}`;
