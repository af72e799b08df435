import type { AgentCard } from "../drafts/agent_card.ts";
import { keepCard, lockOfCard, readCard } from "../drafts/kept_cards.ts";
import type { WrittenCard } from "../drafts/write_card.ts";
import type { AgentConversation } from "./agent_conversation.ts";
import type { ToolEvent } from "./events.ts";

/**
 * The one road of every press on a card. It is read anew under a lock that all windows share, so two presses write once. Answers
 * nothing when it was written already.
 */
export async function pressCard(
  conversation: AgentConversation,
  event: ToolEvent,
  write: (card: AgentCard) => Promise<WrittenCard>,
  choice: Partial<AgentCard> = {},
): Promise<WrittenCard | undefined> {
  const { toolCallId, toolName } = event;
  const { sessionId, savingToolCallIds } = conversation.current;
  if (!event.card || savingToolCallIds.includes(toolCallId)) return undefined;
  conversation.change({ savingToolCallIds: [...savingToolCallIds, toolCallId] });
  try {
    const written = await navigator.locks.request(lockOfCard(sessionId, toolCallId), async () => {
      const stored = (await readCard(sessionId, toolCallId)) ?? event.card!;
      if (stored.state !== "pending") {
        showCard(conversation, toolCallId, stored);
        return undefined;
      }
      const card = { ...stored, ...choice } as AgentCard;
      const result = await write(card);
      const { madeZibIds, tagZibId } = result;
      await changeCard(conversation, toolCallId, { ...card, state: "saved", madeZibIds, tagZibId });
      return result;
    });
    if (written) {
      // The notes are written, whether the model hears of it or not.
      conversation
        .sendLocalAction({ kind: "completed_tool_result", toolName, modelResult: written.result })
        .catch((error) => console.warn("The agent was not told of a saved draft", error));
    }
    return written;
  } finally {
    const others = conversation.current.savingToolCallIds.filter((id) => id !== toolCallId);
    conversation.change({ savingToolCallIds: others });
  }
}

/** Of a draft. The notes that are made of it have the picture, too. */
export async function allowPicture(conversation: AgentConversation, event: ToolEvent, url: string): Promise<void> {
  const { toolCallId } = event;
  const { sessionId } = conversation.current;
  conversation.allowUrl(url);
  await navigator.locks.request(lockOfCard(sessionId, toolCallId), async () => {
    const card = (await readCard(sessionId, toolCallId)) ?? event.card;
    if (card?.state !== "pending" || !("images" in card) || card.images.includes(url)) return;
    await changeCard(conversation, toolCallId, { ...card, images: [...card.images, url] });
  });
}

/** Shows it and keeps it. */
export async function changeCard(conversation: AgentConversation, toolCallId: string, card: AgentCard): Promise<void> {
  showCard(conversation, toolCallId, card);
  await keepCard(conversation.current.sessionId, toolCallId, card);
}

function showCard(conversation: AgentConversation, toolCallId: string, card: AgentCard): void {
  const events = conversation.current.events.map((event) =>
    event.type === "tool" && event.toolCallId === toolCallId ? { ...event, card } : event,
  );
  conversation.change({ events });
}
