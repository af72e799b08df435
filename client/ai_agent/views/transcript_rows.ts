import type { AIAgentEvent, AssistantEvent, UserEvent } from "../controller/events.ts";

/** All but messages. */
export type StepEvent = Exclude<AIAgentEvent, UserEvent | AssistantEvent>;

type TranscriptRow =
  | { type: "message"; key: string; item: UserEvent | AssistantEvent }
  | { type: "step_group"; key: string; stepItems: StepEvent[] };

/** What was done between two messages stands together. What was only thought is no row of its own. */
export function groupTimelineItems(events: readonly AIAgentEvent[]): TranscriptRow[] {
  const rows: TranscriptRow[] = [];
  for (const event of events) {
    const last = rows.at(-1);
    if (event.type === "user" || event.type === "assistant") {
      rows.push({ type: "message", key: `message-${event.id}`, item: event });
    } else if (last?.type === "step_group") last.stepItems.push(event);
    else rows.push({ type: "step_group", key: `step-group-${event.id}`, stepItems: [event] });
  }
  return rows.filter((row) => row.type === "message" || row.stepItems.some(({ type }) => type === "tool"));
}
