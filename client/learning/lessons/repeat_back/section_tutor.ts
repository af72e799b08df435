import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { translate } from "#client/runtime/translate.ts";
import { TutorConversation } from "../../tutor/conversation/tutor_conversation.ts";
import type { SectionTutor } from "./guided_walk.ts";

/** For questions on the way. Its answers stand where they were asked, and are spoken where somebody wants that. */
export class AgentSectionTutor implements SectionTutor {
  private readonly conversation: TutorConversation;

  constructor(lessonKey: string) {
    this.conversation = new TutorConversation({
      id: lessonKey,
      captureContext: () => captureAIAgentContextSnapshot(),
      requestState: { fastTutor: true },
    });
  }

  async ask(question: string, modelContext: string): Promise<string> {
    const { chat } = this.conversation;
    const before = chat.current.events.length;
    const wasTaken = await this.conversation.ask({ text: question, modelContext });
    const { errorText, events } = chat.current;
    if (!wasTaken || errorText) throw new Error(errorText ?? translate("The tutor is still answering."));
    const answers = events.slice(before).flatMap((event) => (event.type === "assistant" ? event.text : []));
    return this.conversation.readable(answers.join("\n\n"));
  }

  dispose(): void {
    this.conversation.dispose();
  }

  stopSpeaking(): void {
    this.conversation.silence();
    this.conversation.chat.stopStreaming();
  }
}
