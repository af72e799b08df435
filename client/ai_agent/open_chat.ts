import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import type { AIAgentController } from "./controller/agent_controller.ts";
import type { Submission } from "./controller/agent_conversation.ts";
import type { PlainTextTurn } from "./controller/local_actions.ts";
import { withQuote } from "./controller/quotes.ts";
import { agentWindow } from "./needs.ts";

/*
 * How the rest of the application hands something to the chat. This is small and loads early. What is asked for waits until the
 * chat is on screen, which the same call brings about.
 */

type AgentRequest = (controller: AIAgentController) => unknown;
const waiting = new ReactiveVar<readonly AgentRequest[]>([], Object.is, "agentRequests");

/**
 * Somebody wants to write: the chat's field takes the focus as soon as it is there. It never does so by itself, as the chat also
 * comes up beside a note that somebody is writing.
 */
export const isFieldAwaited = new ReactiveVar<boolean>(false, Object.is, "agentFieldAwaited");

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

interface Prompt extends Partial<Submission> {
  prompt: string;
  submitImmediately?: boolean;
  preferredModel?: string;
}

export function openAIChatWithPrompt({ prompt, submitImmediately, preferredModel, ...submission }: Prompt): void {
  openWith((controller) => {
    if (preferredModel) controller.setSelectedModel(preferredModel);
    return submitImmediately ? controller.ask({ ...submission, text: prompt }) : controller.beginInput(prompt);
  });
}

interface Explanation {
  thingToExplain: string;
  extraQuestion?: string;
  /** The text in which it stands. */
  surroundingContext?: string;
  /** What else the model should know. */
  contextMessage?: string;
}

/** The chat shows what is to be explained, and the model gets all that is around it. */
export function openAIChatWithExplanation({ contextMessage, ...asked }: Explanation): void {
  const { thingToExplain, extraQuestion = translate("Explain this."), surroundingContext } = asked;
  openAIChatWithPrompt({
    prompt: `${withQuote(thingToExplain, "")}${extraQuestion}`,
    submitImmediately: true,
    customRenderer: { type: "explain", args: asked },
    modelContext: [surroundingContext, contextMessage].filter(Boolean).join("\n\n"),
  });
}

export function openAIChatWithExplainMoreWidget(asked: Explanation): void {
  const question = translate("Can you explain this more clearly, including motivation and an example if helpful?");
  openAIChatWithExplanation({ extraQuestion: question, ...asked });
}

/** A new chat with a question and its answer from elsewhere, so that the user can go on from there. */
export function openAIChatWithLocalTurn(turn: PlainTextTurn): void {
  openWith(async (controller) => {
    controller.startNewChat();
    const { appendLocalPlainTextTurn } = await import("./controller/local_actions.ts");
    await appendLocalPlainTextTurn(controller.conversation.getNonReactive(), turn);
  });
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
