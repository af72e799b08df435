import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { isSpokenTextMatch } from "#client/ai_agent/voice/spoken_match.ts";
import { voiceOutputEnabled } from "#client/ai_agent/voice/tutor_voice.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { TutorConversation } from "../../tutor/conversation/tutor_conversation.ts";
import type { SectionTutor } from "./guided_walk.ts";

/** Its voice goes on for a while after the answer is written. */
const SPEECH_MS = 5000;
const WORD_MS = 400;

/** For questions on the way. Its answers stand where they were asked, and are spoken where somebody wants that. */
export class AgentSectionTutor implements SectionTutor {
  private readonly conversation: TutorConversation;
  private firstEvent = 0;
  private speaksUntil = 0;

  constructor(lessonKey: string) {
    this.conversation = new TutorConversation({
      id: lessonKey,
      captureContext: () => captureAIAgentContextSnapshot(),
      requestState: { fastTutor: true },
    });
  }

  async ask(question: string, modelContext: string): Promise<string> {
    const { chat } = this.conversation;
    this.firstEvent = chat.current.events.length;
    this.speaksUntil = Number.POSITIVE_INFINITY;
    const wasTaken = await this.conversation.ask({ text: question, modelContext }).finally(() => {
      this.speaksUntil = currentTimeMs() + SPEECH_MS + WORD_MS * this.latestReply.split(/\s+/).length;
    });
    const { errorText } = chat.current;
    if (!wasTaken || errorText) throw new Error(errorText ?? translate("The tutor is still answering."));
    return this.conversation.readable(this.latestReply);
  }

  /** As far as it is written. */
  private get latestReply(): string {
    const events = this.conversation.chat.current.events.slice(this.firstEvent);
    return events.flatMap((event) => (event.type === "assistant" ? event.text : [])).join("\n\n");
  }

  hasJustSaid(words: string): boolean {
    return voiceOutputEnabled.get() && currentTimeMs() < this.speaksUntil && isSpokenTextMatch(words, this.latestReply);
  }

  dispose(): void {
    this.conversation.dispose();
  }

  stopSpeaking(): void {
    this.conversation.silence();
    this.conversation.chat.stopStreaming();
  }
}
