import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { captureAIAgentContextSnapshot } from "./contexts/page_contexts.ts";
import { agentWindow } from "./needs.ts";

const MOST_CONTEXTS = 8;
const PRIORITY = 100;
const slotId = (i: number) => `phone-chat-source-${i}`;

/** On a phone the chat takes the place of the screen from which it is opened. What is on it goes along with the messages, as it was. */
export async function openAIChatFullScreenFromPhoneSource(): Promise<void> {
  const { primary_context, additional_contexts } = await captureAIAgentContextSnapshot();
  const contexts = [primary_context, ...additional_contexts].flatMap((context) => context ?? []);
  for (let i = 0; i < MOST_CONTEXTS; i++) {
    const context = contexts[i];
    if (context) registerAIAgentContextProvider(slotId(i), () => context, PRIORITY);
    else unregisterAIAgentContextProvider(slotId(i));
  }
  agentWindow().showChatFullScreen();
}

export function leavePhoneChatSource(): void {
  for (let i = 0; i < MOST_CONTEXTS; i++) unregisterAIAgentContextProvider(slotId(i));
}
