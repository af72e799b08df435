import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import type { AIAgentController } from "./controller/agent_controller.ts";
import { agentWindow } from "./needs.ts";

/*
 * How the rest of the application hands something to the chat. This is small and loads early. What is asked for waits until the
 * chat is on screen, which the same call brings about.
 */

type AgentRequest = (controller: AIAgentController) => unknown;
const waiting = new ReactiveVar<readonly AgentRequest[]>([], Object.is, "agentRequests");

export function openAIChat(): void {
  if (!isAiTutorEnabled()) return;
  agentWindow().showChat();
  void recordUsage("OpenAiChat");
}

export function toggleAIChatInRightSidebar(): void {
  if (isAiTutorEnabled()) agentWindow().toggleChat();
}

export function openAIChatFullScreen(): void {
  if (!isAiTutorEnabled()) return;
  agentWindow().showChatFullScreen();
  void recordUsage("OpenAiChat");
}

export function openNewAIChat(): void {
  openWith((controller) => controller.startNewChat());
}

export function openAIChatWithPrompt({
  prompt,
  submitImmediately,
}: {
  prompt: string;
  submitImmediately?: boolean;
}): void {
  openWith((controller) =>
    submitImmediately ? controller.handleSubmit({ text: prompt }) : controller.setInput(prompt),
  );
}

export function openAIChatWithQuotedSelection(text: string): void {
  openWith((controller) => controller.quotedSelection.set(text));
}

export function openAIChatWithSession(sessionId: string): void {
  openWith((controller) => controller.openSessionFromHistory(sessionId));
}

function openWith(request: AgentRequest): void {
  if (!isAiTutorEnabled()) return;
  waiting.set([...waiting.getNonReactive(), request]);
  openAIChat();
}

/** For the chat, while it is on screen. */
export function takeRequests(take: (request: AgentRequest) => void): () => void {
  const taking = Tracker.autorun(() => {
    const requests = waiting.get();
    if (requests.length === 0) return;
    waiting.set([]);
    Tracker.nonreactive(() => requests.forEach(take));
  }, "takeAgentRequests");
  return () => taking.stop();
}
