import type { AIAgentEvent, ToolEvent } from "./events.ts";

/** From so many on, the backend gives the model a summary in place of what its tools have answered. */
const THRESHOLD = 10_000;
const TAIL = 8;
const LONGEST_ARGUMENTS = 160;
const LETTERS_OF_TOKEN = 4;

/** How near a chat is to being compacted, for reports to support. */
export function summarizeCompactionTrace(events: readonly AIAgentEvent[]) {
  const kept = events.filter(({ type }) => type === "tool" || type === "compaction");
  const last = kept.findLastIndex(({ type }) => type === "compaction");
  const compactable = kept
    .slice(last + 1)
    .filter((event): event is ToolEvent => event.type === "tool" && event.status !== "pending")
    .map((event) => ({ event, tokenCount: tokensOf(event) }));
  const compactableTokenCount = compactable.reduce((sum, { tokenCount }) => sum + tokenCount, 0);
  return {
    storedEventCount: kept.length,
    compactionCount: kept.filter(({ type }) => type === "compaction").length,
    lastCompactionIndex: last < 0 ? null : last,
    compactableToolEventCount: compactable.length,
    compactableTokenCount,
    exceedsThreshold: compactableTokenCount >= THRESHOLD,
    compactableToolTail: compactable.slice(-TAIL).map(({ event, tokenCount }) => ({
      ...{ id: event.id, toolCallId: event.toolCallId, toolName: event.toolName, status: event.status, tokenCount },
      argsPreview: event.argsText.slice(0, LONGEST_ARGUMENTS),
    })),
  };
}

/** About: the backend counts them exactly. */
function tokensOf({ argsText, modelResult }: ToolEvent): number {
  return Math.ceil((argsText.length + (JSON.stringify(modelResult)?.length ?? 0)) / LETTERS_OF_TOKEN);
}
