import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { isSpokenTextMatch } from "#client/ai_agent/voice/spoken_match.ts";
import { voiceOutputEnabled } from "#client/ai_agent/voice/tutor_voice.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { TutorConversation } from "../tutor/conversation/tutor_conversation.ts";
import type { SectionTutor } from "./guided_walk.ts";

/** Its voice goes on for a while after the answer is written, and what a microphone has heard comes late. */
const SPEECH_MS = 5000;
const WORD_MS = 400;

/**
 * For questions on the way. Its answers stand where they were asked, and in the conversation of the lesson where there is one. They are
 * spoken where somebody wants that, and so are its lines.
 */
export class AgentSectionTutor implements SectionTutor {
  private readonly conversation: TutorConversation;
  private firstEvent = 0;
  private answersUntil = 0;
  private line = { text: "", until: 0 };
  private asking: Promise<unknown> = Promise.resolve();
  private stops = 0;

  constructor(
    lessonKey: string,
    private readonly ofLesson?: TutorConversation,
  ) {
    this.conversation =
      ofLesson ??
      new TutorConversation({
        id: lessonKey,
        captureContext: () => captureAIAgentContextSnapshot(),
        requestState: { fastTutor: true },
      });
  }

  ask(question: string, modelContext: string): Promise<string> {
    const { stops } = this;
    // One that was stopped takes a moment to end. By then this one may be stopped too.
    const answer = this.asking.then(() => (this.stops === stops ? this.answer(question, modelContext) : ""));
    this.asking = answer.catch(() => {});
    return answer;
  }

  private async answer(question: string, modelContext: string): Promise<string> {
    const { chat } = this.conversation;
    this.firstEvent = chat.current.events.length;
    this.answersUntil = Number.POSITIVE_INFINITY;
    const wasTaken = await this.conversation.ask({ text: question, modelContext }).finally(() => {
      this.answersUntil = currentTimeMs() + SPEECH_MS + WORD_MS * this.latestReply.split(/\s+/).length;
    });
    const { errorText } = chat.current;
    if (!wasTaken || errorText) throw new Error(errorText ?? translate("The tutor is still answering."));
    return this.conversation.readable(this.latestReply);
  }

  sayLine(text: string): void {
    if (!Tracker.nonreactive(() => voiceOutputEnabled.get())) return;
    const line = { text, until: Number.POSITIVE_INFINITY };
    this.line = line;
    void this.conversation.say(text, "markdown").then((end) => {
      line.until = end === "silent" ? 0 : currentTimeMs() + SPEECH_MS;
    });
  }

  /** As far as it is written. */
  private get latestReply(): string {
    const events = this.conversation.chat.current.events.slice(this.firstEvent);
    return events.flatMap((event) => (event.type === "assistant" ? event.text : [])).join("\n\n");
  }

  hasJustSaid(words: string): boolean {
    if (!voiceOutputEnabled.get()) return false;
    const spoken = [{ text: this.latestReply, until: this.answersUntil }, this.line];
    return spoken.some(({ text, until }) => currentTimeMs() < until && isSpokenTextMatch(words, text));
  }

  dispose(): void {
    if (this.ofLesson) this.conversation.silence();
    else this.conversation.dispose();
  }

  stopSpeaking(): void {
    this.stops++;
    this.conversation.silence();
    this.conversation.chat.stopStreaming();
  }
}
