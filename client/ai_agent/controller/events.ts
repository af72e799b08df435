import type { z } from "zod";
import type { customRendererArguments } from "#client/ai_calls/calls/custom_renderers.ts";
import type { AgentCard } from "../drafts/agent_card.ts";
import { parseCustomRenderer } from "./custom_renderers.ts";

/** One thing that happened in a conversation. The backend keeps them in this form, but for `card` and thoughts, which stay here. */
export type AIAgentEvent = UserEvent | AssistantEvent | ToolEvent | ThoughtEvent | CompactionEvent | SystemEvent;

export interface UserEvent {
  id: string;
  type: "user";
  /** What the page shows. */
  displayText: string;
  /** What the model was given: the same with the notes around it. */
  modelText: string;
  /** Of the request that carried it. */
  turnId?: string;
  images?: readonly MessageImage[];
  customRenderer?: CustomRenderer;
}

/** It stands on the backend. */
export interface MessageImage {
  url: string;
}

type RendererArguments = typeof customRendererArguments;
/** Shows a message as something else than its text. */
export type CustomRenderer = {
  [Type in keyof RendererArguments]: { type: Type; args: z.infer<RendererArguments[Type]> };
}[keyof RendererArguments];

export interface AssistantEvent {
  id: string;
  type: "assistant";
  text: string;
  customRenderer?: CustomRenderer;
}

export interface ToolEvent {
  id: string;
  type: "tool";
  toolCallId: string;
  toolName: string;
  /** JSON, as the model wrote it. */
  argsText: string;
  status: "pending" | "completed" | "failed";
  modelResult?: unknown;
  card?: AgentCard;
  fromLiveVoice?: boolean;
}

/** What the model said to itself before it did something or answered. It is there for as long as the chat is open. */
interface ThoughtEvent {
  id: string;
  type: "thought";
  text: string;
}

interface CompactionEvent {
  id: string;
  type: "compaction";
  /** Their results are no longer given to the model. The user still sees them. */
  compactedTools: readonly { toolCallId: string }[];
}

interface SystemEvent {
  id: string;
  type: "system";
}

export interface AIAgentToolCall {
  id: string;
  name: string;
  /** JSON. */
  arguments: string;
  /** It came cut off, or cannot be read. */
  invalid?: boolean;
}

export interface AIAgentServerToolResult {
  toolCallId: string;
  toolName: string;
  modelResult: unknown;
}

const kinds = ["user", "assistant", "tool", "compaction", "system"];
export const STOPPED = { ok: false, error: "Stopped by the user before it ran." };

/** What the backend has stored. Whatever has no id or no known kind is left out, and what ran when a page closed has stopped. */
export function readStoredEvents(events: unknown): AIAgentEvent[] {
  if (!Array.isArray(events)) return [];
  return events.flatMap((event): AIAgentEvent[] => {
    if (typeof event?.id !== "string" || !kinds.includes(event.type)) return [];
    const texts = { user: ["displayText", "modelText"], assistant: ["text"], tool: ["toolCallId", "toolName"] };
    const needed: readonly string[] = texts[event.type as keyof typeof texts] ?? [];
    if (needed.some((field) => typeof event[field] !== "string")) return [];
    if (event.type === "compaction" && !Array.isArray(event.compactedTools)) return [];
    if (event.type === "user" || event.type === "assistant") {
      const { customRenderer: stored, ...message } = event;
      const customRenderer = parseCustomRenderer(stored, event.type);
      return [{ ...message, ...(customRenderer && { customRenderer }) }];
    }
    if (event.type !== "tool") return [event];
    const { card: _, uiResult: __, ...tool } = event;
    const argsText = typeof tool.argsText === "string" ? tool.argsText : "{}";
    return [{ ...tool, argsText, ...(tool.status === "pending" && { status: "failed", modelResult: STOPPED }) }];
  });
}

/** Adds to the answer that is being written, or begins one. */
export function withAnswer(events: readonly AIAgentEvent[], id: string, more: string): AIAgentEvent[] {
  const last = events.at(-1);
  if (last?.type === "assistant" && last.id === id)
    return [...events.slice(0, -1), { ...last, text: last.text + more }];
  return more.trim() === "" ? [...events] : [...events, { id, type: "assistant", text: more }];
}

/** Before the answer, if that has begun: its next words follow those that are there. */
export function withThought(events: readonly AIAgentEvent[], answerId: string, text: string): AIAgentEvent[] {
  if (text.trim() === "") return [...events];
  const answer = events.findIndex(({ id }) => id === answerId);
  const thought: ThoughtEvent = { id: `thought-${crypto.randomUUID()}`, type: "thought", text: text.trim() };
  return events.toSpliced(answer < 0 ? events.length : answer, 0, thought);
}

/** Adds to the message with this id, or begins one. */
export function withMessageChunk(
  events: readonly AIAgentEvent[],
  type: "user" | "assistant",
  id: string,
  more: string,
): AIAgentEvent[] {
  const message = events.find((event) => event.id === id);
  const text = message?.type === "user" ? message.displayText : message?.type === "assistant" ? message.text : "";
  const whole = text + more;
  const written: AIAgentEvent =
    type === "user" ? { id, type, displayText: whole, modelText: whole } : { id, type, text: whole };
  if (whole === "") return events.filter((event) => event !== message);
  return message ? events.map((event) => (event === message ? written : event)) : [...events, written];
}

export function withToolCalls(events: readonly AIAgentEvent[], calls: readonly AIAgentToolCall[]): AIAgentEvent[] {
  const known = new Set(events.flatMap((event) => (event.type === "tool" ? event.toolCallId : [])));
  const added = calls.filter(({ id }) => !known.has(id) && known.add(id));
  return [
    ...events,
    ...added.map(
      (call): ToolEvent => ({
        id: `tool-call-${crypto.randomUUID()}`,
        type: "tool",
        toolCallId: call.id,
        toolName: call.name,
        argsText: call.arguments,
        status: "pending",
      }),
    ),
  ];
}

export function withToolResult(
  events: readonly AIAgentEvent[],
  toolCallId: string,
  { modelResult, card }: { modelResult: unknown; card?: AgentCard },
): AIAgentEvent[] {
  const status = isFailure(modelResult) ? "failed" : "completed";
  return events.map((event) =>
    event.type === "tool" && event.toolCallId === toolCallId
      ? { ...event, status, modelResult, ...(card && { card }) }
      : event,
  );
}

/** Calls that nobody will answer any more. */
export function withoutPendingCalls(events: readonly AIAgentEvent[]): AIAgentEvent[] {
  return events.map((event) =>
    event.type === "tool" && event.status === "pending"
      ? { ...event, status: "failed" as const, modelResult: STOPPED }
      : event,
  );
}

export function withCompaction(events: readonly AIAgentEvent[], event: unknown): AIAgentEvent[] {
  const [compaction] = readStoredEvents([event]);
  if (compaction?.type !== "compaction" || events.some(({ id }) => id === compaction.id)) return [...events];
  return [...events, compaction];
}

export function isFailure(modelResult: unknown): boolean {
  return (modelResult as { ok?: unknown } | null | undefined)?.ok === false;
}

/** Whether the backend has answered a message already, though the answer did not come through. */
export function hasAnsweredSubmissionInEvents(events: readonly AIAgentEvent[], turnId: string): boolean {
  const asked = events.findLastIndex((event) => event.type === "user" && (event.turnId ?? event.id) === turnId);
  if (asked < 0) return false;
  const later = events.slice(asked + 1);
  const next = later.findIndex(({ type }) => type === "user");
  const answers = (next < 0 ? later : later.slice(0, next)).filter(
    (event) => event.type !== "system" && event.type !== "thought" && !(event.type === "tool" && isMadeHere(event)),
  );
  const last = answers.at(-1);
  if (last?.type === "assistant") return last.text.trim() !== "" || !!last.customRenderer;
  return last?.type === "compaction" || (last?.type === "tool" && !!last.card);
}

export const LOCAL_TOOL_CALL = "local-tool-call-";
const isMadeHere = ({ fromLiveVoice, toolCallId }: ToolEvent) =>
  fromLiveVoice === true || toolCallId.startsWith(LOCAL_TOOL_CALL);
