import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { selectedAgentModel } from "#client/ai_agent/controller/agent_controller.ts";
import { AgentConversation } from "#client/ai_agent/controller/agent_conversation.ts";
import { readableText } from "#client/ai_agent/controller/readable_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { SectionTutor } from "./guided_walk.ts";

/** The tutor of the chat, for questions on the way. Its answers stand where they were asked. */
export class AgentSectionTutor implements SectionTutor {
  private readonly chat = new AgentConversation(() => selectedAgentModel.get(), {
    captureContext: () => captureAIAgentContextSnapshot(),
    requestState: { fastTutor: true },
  });

  async ask(question: string, modelContext: string): Promise<string> {
    const before = this.chat.current.events.length;
    const wasTaken = await this.chat.handleSubmit({ text: question, modelContext });
    const { errorText, events } = this.chat.current;
    if (!wasTaken || errorText) throw new Error(errorText ?? translate("The tutor is still answering."));
    const answers = events.slice(before).flatMap((event) => (event.type === "assistant" ? event.text : []));
    return readableText(this.chat, answers.join("\n\n"));
  }

  stopSpeaking(): void {
    this.chat.stopStreaming();
  }
}
