import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import {
  type AIAgentContext,
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { captureAIAgentContextSnapshot } from "./contexts/page_contexts.ts";
import { agentWindow } from "./needs.ts";

/** The screen from which the chat was opened. On a phone the chat takes its place. */
interface PhoneChatSource {
  label: string;
  path: string;
}

const MOST_CONTEXTS = 8;
const PRIORITY = 100;
const slotId = (i: number) => `phone-chat-source-${i}`;

const source = new ReactiveVar<PhoneChatSource | undefined>(undefined, Object.is, "phoneChatSource");

/** Reactive. */
export const getPhoneChatSource = (): PhoneChatSource | undefined => source.get();

/** What was on screen goes along with the messages, as it was. */
export async function openAIChatFullScreenFromPhoneSource({
  label,
  getContext,
}: {
  label: string;
  getContext?(): AIAgentContext | null;
}): Promise<void> {
  const path = location.pathname + location.search;
  const snapshot = getContext ? undefined : await captureAIAgentContextSnapshot();
  const frozen = snapshot ? [snapshot.primary_context, ...snapshot.additional_contexts] : [];
  const captures = getContext ? [getContext] : frozen.flatMap((context) => (context ? () => context : []));
  for (let i = 0; i < MOST_CONTEXTS; i++) {
    const capture = captures[i];
    if (capture) registerAIAgentContextProvider(slotId(i), capture, PRIORITY);
    else unregisterAIAgentContextProvider(slotId(i));
  }
  source.set({ label, path });
  agentWindow().showChatFullScreen();
}

export function leavePhoneChatSource({ goBack }: { goBack: boolean }): void {
  const left = source.getNonReactive();
  if (!left) return;
  source.set(undefined);
  for (let i = 0; i < MOST_CONTEXTS; i++) unregisterAIAgentContextProvider(slotId(i));
  if (goBack) agentWindow().goTo(left.path);
}
