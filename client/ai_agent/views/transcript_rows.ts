import type { AIAgentEvent, AssistantEvent, ToolEvent, UserEvent } from "../controller/events.ts";

type TranscriptRow =
  | { type: "message"; key: string; item: UserEvent | AssistantEvent }
  | { type: "step_group"; key: string; stepItems: ToolEvent[] };

/** What was done between two messages stands together. */
export function groupTimelineItems(events: readonly AIAgentEvent[]): TranscriptRow[] {
  const rows: TranscriptRow[] = [];
  for (const event of events) {
    const last = rows.at(-1);
    if (event.type === "user" || event.type === "assistant") {
      rows.push({ type: "message", key: `message-${event.id}`, item: event });
    } else if (event.type !== "tool") continue;
    else if (last?.type === "step_group") last.stepItems.push(event);
    else rows.push({ type: "step_group", key: `step-group-${event.id}`, stepItems: [event] });
  }
  return rows;
}
