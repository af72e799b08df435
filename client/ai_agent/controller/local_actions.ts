import { translate } from "#client/runtime/translate.ts";
import type { AgentConversation } from "./agent_conversation.ts";
import { parseCustomRenderer } from "./custom_renderers.ts";
import {
  type AIAgentEvent,
  type AIAgentServerToolResult,
  type AIAgentToolCall,
  type CustomRenderer,
  STOPPED,
  withToolCalls,
} from "./events.ts";
import { normalizeToolCallArguments } from "./tool_arguments.ts";

/** A turn that did not come from the model of the chat. It is stored with the others, so that the model knows of it later. */
export type AIAgentLocalAction =
  | { kind: "renderer_turn"; userMessage: string; assistantCustomRenderer: CustomRenderer }
  | ({ kind: "plain_text_turn" | "voice_turn" } & PlainTextTurn)
  | { kind: "completed_tool_result"; toolName: string; modelResult: unknown }
  | { kind: "voice_tool_result"; toolCall: AIAgentToolCall; toolResult: AIAgentServerToolResult };

export interface PlainTextTurn {
  userMessage: string;
  assistantMessage: string;
  /** Where the answer comes from. */
  sourceUrls?: readonly string[];
  userCustomRenderer?: CustomRenderer;
  /** Of the answer, which the caller has asked for itself. */
  additionalCostInMillicents?: number;
}

/** An answer that is drawn by a view of its own. */
export async function appendLocalRendererTurn(
  conversation: AgentConversation,
  userMessage: string,
  assistantCustomRenderer: CustomRenderer,
): Promise<void> {
  if (conversation.current.isStreaming) return;
  const action = { kind: "renderer_turn", userMessage, assistantCustomRenderer } as const;
  await append(conversation, action, translate("Failed to append local renderer turn."));
}

/** A question with an answer that this chat has not given. `isShown`: both are on screen already. */
export async function appendLocalPlainTextTurn(
  conversation: AgentConversation,
  turn: PlainTextTurn,
  { voice = false, isShown = false }: { voice?: boolean; isShown?: boolean } = {},
): Promise<void> {
  const action = { kind: voice ? "voice_turn" : "plain_text_turn", ...turn } as const;
  await append(conversation, action, translate("Failed to append local text turn."), isShown);
}

/** For a voice session, which speaks with a model of its own. Fails when the chat could not keep it. */
export async function runLiveToolCall(
  conversation: AgentConversation,
  given: AIAgentToolCall,
  signal: AbortSignal,
): Promise<unknown> {
  if (signal.aborted) return STOPPED;
  const [call = given] = normalizeToolCallArguments([given]);
  const events = withToolCalls(conversation.current.events, [call]);
  const isCall = (event: AIAgentEvent) => event.type === "tool" && event.toolCallId === call.id;
  conversation.change({ events: events.map((event) => (isCall(event) ? { ...event, fromLiveVoice: true } : event)) });
  const toolResult = await conversation.runTool(call, signal);
  const action = { kind: "voice_tool_result", toolCall: call, toolResult } as const;
  const errorText = translate("Failed to save voice tool result.");
  if (!(await append(conversation, action, errorText))) throw new Error(errorText);
  await conversation.keepCardOf(call.id);
  return toolResult.modelResult;
}

/** The chat shows it once it is stored. Answers whether it is. */
async function append(
  conversation: AgentConversation,
  action: AIAgentLocalAction,
  errorText: string,
  isShown = false,
): Promise<boolean> {
  conversation.change({ errorText: undefined, errorType: undefined });
  try {
    await conversation.sendLocalAction(action);
    if (!isShown) conversation.change({ events: [...conversation.current.events, ...eventsOfLocalAction(action)] });
    return true;
  } catch (error) {
    console.warn("Something could not be added to a chat", error);
    conversation.change({ errorText });
    return false;
  }
}

const readByModel = ["userMessage", "assistantMessage", "modelResult"];

/** `forModel` puts numbers in place of ids. A result of a voice tool has them already. */
export function toModel(action: AIAgentLocalAction, forModel: (value: unknown) => unknown): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(action).map(([name, value]) => [name, readByModel.includes(name) ? forModel(value) : value]),
  );
}

function eventsOfLocalAction(action: AIAgentLocalAction): AIAgentEvent[] {
  const newId = (kind: string) => `${kind}-${crypto.randomUUID()}`;
  const said = (text: string, customRenderer?: CustomRenderer): AIAgentEvent => {
    return { id: newId("assistant"), type: "assistant", text, ...(customRenderer && { customRenderer }) };
  };
  switch (action.kind) {
    case "renderer_turn": {
      const { userMessage: text, assistantCustomRenderer } = action;
      const asked: AIAgentEvent = { id: newId("user"), type: "user", displayText: text, modelText: text };
      return [asked, said("", parseCustomRenderer(assistantCustomRenderer, "assistant"))];
    }
    case "plain_text_turn":
    case "voice_turn": {
      const { userMessage, assistantMessage, sourceUrls = [], userCustomRenderer } = action;
      const customRenderer = parseCustomRenderer(userCustomRenderer, "user");
      const asked: AIAgentEvent = {
        id: newId("user"),
        type: "user",
        displayText: userMessage,
        modelText: [userMessage, ...sourceUrls].join("\n"),
        ...(customRenderer && { customRenderer }),
      };
      return [...(userMessage.trim() ? [asked] : []), ...(assistantMessage.trim() ? [said(assistantMessage)] : [])];
    }
    // They show on the card, and on the call.
    default:
      return [];
  }
}
